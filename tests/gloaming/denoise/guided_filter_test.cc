/*
 * Checks the guided filter against a slow model in double precision, first as a whole and then
 * pass by pass. The model fits the input to the guide by least squares in the 5 x 5 window around
 * a sample, then averages the predictions of the fits whose windows cover it. A context is
 * created, prepared with a guide and a count of input channels, run on images of the same size,
 * and released. The pass tests use flat planes or tiny rows whose results can be worked out by
 * hand.
 */
#include "gloaming/denoise/guided/guided_filter.h"

#include "denoise_support.h"
#include "gloaming/denoise/guided/guided_passes.h"
#include "gloaming/denoise/guided/pixel_passes.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr Size kSize{26, 21};
constexpr GuidedFilterParams kParams{.radius = 2, .eps = 200, .subsample = 1};

// Plane widths count samples, not pixels, hence the division. The record only points into the
// plane, which has to outlive it.
ImageRecord imageOf(Plane<u8> samples, int channels) {
  return {channels == 1 ? kGray8 : kBgr24,
          samples.width / channels,
          samples.height,
          {samples.data},
          {samples.pitch}};
}

double windowMean(int x, int y, auto valueAt) {
  double sum = 0;
  for (int i = 0; i < 25; ++i) {
    // i % 5 walks the columns and i / 5 the rows of the window. Clamping repeats the border
    // samples, so the divisor stays 25 at the edges.
    sum += valueAt(std::clamp(x - 2 + i % 5, 0, kSize.width - 1),
                   std::clamp(y - 2 + i / 5, 0, kSize.height - 1));
  }
  return sum / 25;
}

// The intercept and then the slopes of one window, by elimination in the normal equations.
std::vector<double> fitWindow(int x, int y, Plane<u8> guide, auto inputAt) {
  // The number of unknowns: one intercept plus one slope per guide channel, so 2 for a grey guide
  // and 4 for a colour one.
  const int n = guide.width / kSize.width + 1;
  // Term 0 is the constant, term n the input, and those between are the guide's channels. Means of
  // products of two terms thus give both the matrix and, in column n, its right side.
  const auto term = [&](int t, int i, int j) {
    return t == 0 ? 1 : t == n ? inputAt(i, j) : guide.at(i * (n - 1) + t - 1, j);
  };
  double m[4][5];
  for (int a = 0; a < n; ++a) {
    for (int b = 0; b <= n; ++b) {
      m[a][b] = windowMean(x, y, [&](int i, int j) { return term(a, i, j) * term(b, i, j); });
    }
    // Only the slopes are damped. With eps on the intercept as well, a flat window would no longer
    // reproduce its own level.
    if (a > 0) m[a][a] += kParams.eps;
  }
  for (int pivot = 0; pivot < n; ++pivot) {
    for (int a = 0; a < n; ++a) {
      // The pivot's own row is left alone and the other rows are cleared in its column, so the
      // matrix ends up diagonal. No rows need swapping, as eps keeps the pivots above zero.
      const double factor = a == pivot ? 0 : m[a][pivot] / m[pivot][pivot];
      for (int b = 0; b <= n; ++b) m[a][b] -= factor * m[pivot][b];
    }
  }
  std::vector<double> fit;
  for (int a = 0; a < n; ++a) fit.push_back(m[a][n] / m[a][a]);
  return fit;
}

TEST(GuidedFilter, IsTheMeanOfLeastSquaresFits) {
  for (const auto& [guides, inputs] : {std::pair{1, 1}, {3, 1}, {1, 3}}) {
    auto guide = randomPlane<u8>({guides * kSize.width, kSize.height}, 80, 160);
    // The input follows the guide plus a pattern of 0 to 39, so it stays within 199 and fits a
    // byte.
    auto image = drawPlane<u8>({inputs * kSize.width, kSize.height}, [&](int i, int y) {
      return guide.at(i / inputs * guides + y % guides, y) + i * y % 40;
    });
    std::vector<std::vector<double>> fits;
    for (int i = 0; i < image.size().area(); ++i) {
      const int k = i % inputs;
      // There is one fit per sample of the image, in row order with the channels interleaved. The
      // lookup by row, column and channel further down relies on that order.
      fits.push_back(fitWindow(i % image.width / inputs, i / image.width, guide,
                               [&](int x, int y) -> int { return image.at(x * inputs + k, y); }));
    }
    // Three channels truncate, and so lie half a level lower.
    const auto expected = drawPlane<double>(image.size(), [&](int i, int y) {
      // The window moves over the fits while the guide sample stays that of the output. For three
      // inputs the truncated result lies up to one below the exact value, so moving the model down
      // by a half centres the error.
      return windowMean(i / inputs, y, [&](int column, int row) {
        const std::vector<double>& fit = fits[row * image.width + column * inputs + i % inputs];
        double value = fit[0] - (inputs == 3 ? 0.5 : 0);
        for (int c = 0; c < guides; ++c) value += fit[1 + c] * guide.at(i / inputs * guides + c, y);
        return value;
      });
    });

    GuidedFilterContext context;
    ASSERT_EQ(GuidedFilterCreate(nullptr, context, GuidedFilterMode::kFullSize), kOk);
    ASSERT_EQ(GuidedFilterPrepare(context, imageOf(guide, guides), kParams, inputs), kOk);
    ASSERT_EQ(GuidedFilterRun(context, imageOf(image, inputs), imageOf(image, inputs)), kOk);
    // A half covers the rounding, and the last hundredth the single precision of the filter.
    EXPECT_TRUE(samePlanes(image, expected, 0.51)) << guides << " guiding " << inputs;
  }
}

TEST(GuidedFilter, PassesGiveTheCovariancesOfWindows) {
  auto a = randomPlane<u8>(kSize, 0, 255);
  auto b = drawPlane<u8>(kSize, [&](int x, int y) { return a.at(x, y) / 2 + x * y % 100; });
  const auto meanOf = [](const auto& plane) {
    auto mean = flatPlane<float>(kSize, 0);
    GuidedFilterBoxMean(nullptr, plane, mean, kParams.radius);
    return mean;
  };
  const auto momentWith = [&](Plane<u8> other) {
    auto products = flatPlane<u16>(kSize, 0);
    // The largest product is 255 * 255 = 65025, which still fits 16 bits.
    GuidedFilterMultiplyPlanes(a, other, products);
    return meanOf(products);
  };
  const auto expected = [&](Plane<u8> other, double eps) {
    return drawPlane<double>(kSize, [&](int x, int y) {
      const double centre = windowMean(x, y, [&](int i, int j) { return a.at(i, j); });
      // The mean of (a - centre) * other equals the mean of the products less the product of the
      // means, because a - centre averages to zero over the window.
      return eps +
             windowMean(x, y, [&](int i, int j) { return (a.at(i, j) - centre) * other.at(i, j); });
    });
  };

  auto meanA = meanOf(a), meanB = meanOf(b), mixed = momentWith(b), own = momentWith(a);
  // The plane of mean products is input and output at once, here and in the variance below.
  GuidedFilterCovariance(meanA, meanB, mixed, mixed);
  EXPECT_TRUE(samePlanes(mixed, expected(b, 0), 0.02));
  GuidedFilterVarianceEps(meanA, own, own, 7);
  EXPECT_TRUE(samePlanes(own, expected(a, 7), 0.02));
}

TEST(GuidedFilter, PassesFitAllChannelsOfAnInputAtOnce) {
  const auto planesOf = []<typename T>(std::initializer_list<T> values) {
    std::vector<OwnedPlane<T>> planes;
    for (const T value : values) planes.push_back(flatPlane<T>({5, 3}, value));
    return planes;
  };
  // Six planes hold the upper triangle of a symmetric matrix, row by row: 2 1 0, 1 1 0, 0 0 4. Its
  // inverse is 1 -1 0, -1 2 0, 0 0 0.25.
  const auto triangle = planesOf({2.f, 1.f, 0.f, 1.f, 0.f, 4.f});
  auto inverse = planesOf({0.f, 0.f, 0.f, 0.f, 0.f, 0.f});
  ASSERT_EQ(GuidedFilterInvert(triangle, inverse), kOk);
  EXPECT_EQ(triangle[0].at(4, 2), 2);

  // The input's channels are the guide's first, twice its second, and its third.
  const auto covariances = planesOf({2.f, 1.f, 0.f, 2.f, 2.f, 0.f, 0.f, 0.f, 4.f});
  // The nines must be overwritten. The slopes come out as 1 0 0 for the first input, 0 2 0 for the
  // second and 0 0 1 for the third.
  auto slopes = planesOf({9.f, 9.f, 9.f, 9.f, 9.f, 9.f, 9.f, 9.f, 9.f});
  auto sheet = drawPlane<float>({5, 9}, [](int, int y) { return 10 * (y / 3 + 1); });
  // Three views of one sheet, holding the input means 10, 20 and 30 on entry. SolveB turns them
  // into the intercepts 10 - 1 = 9, 20 - 2 * 2 = 16 and 30 - 3 = 27, and Combine adds slope times
  // guide: 9 + 2, 16 + 10, 27 + 10.
  const std::array results{sheet.rows({0, 3}), sheet.rows({3, 6}), sheet.rows({6, 9})};
  GuidedFilterSolveA(covariances, inverse, slopes);
  GuidedFilterSolveB(slopes, planesOf({1.f, 2.f, 3.f}), results);
  GuidedFilterCombine(slopes, planesOf({u8{2}, u8{5}, u8{10}}), results);
  EXPECT_EQ(results[0].at(4, 2), 11);
  EXPECT_EQ(results[1].at(4, 2), 26);
  EXPECT_EQ(results[2].at(4, 2), 37);
}

TEST(GuidedFilter, ResamplesAboutTheCentresOfSamples) {
  const auto bytes = planeFromRows<u8>({{10, 11, 0, 100, 200}, {12, 13, 0, 100, 200}});
  auto reduced = flatPlane<u8>({2, 1}, 0);
  // Output column 0 is centred on 0.5 * 2.5 - 0.5 = 0.75, so the two rows give 10.75 and 12.75,
  // whose mean rounds to 12. Column 1 is centred on 3.25 and gives 125.
  GuidedFilterDownsample(nullptr, bytes, reduced);
  EXPECT_TRUE(samePlanes(reduced, planeFromRows<u8>({{12, 125}})));

  const auto floats = planeFromRows<float>({{0, 4}, {40, 44}});
  auto enlarged = flatPlane<float>({4, 4}, 0);
  // The four columns fall on -0.25, 0.25, 0.75 and 1.25. The outer two are held to the border,
  // which gives 0, 1, 3 and 4.
  GuidedFilterUpsample(nullptr, floats, enlarged);
  EXPECT_TRUE(samePlanes(
      enlarged,
      planeFromRows<float>({{0, 1, 3, 4}, {10, 11, 13, 14}, {30, 31, 33, 34}, {40, 41, 43, 44}})));
}

TEST(GuidedFilter, ChecksItsArguments) {
  auto samples = flatPlane<u8>({12, 4}, 50);
  const ImageRecord grey = imageOf(samples, 1);
  ImageRecord pairs = grey;
  // Only the format changes, and the second plane pointer stays null, so this record must be
  // refused before its chroma is read.
  pairs.u32Format = kNv12;
  GuidedFilterContext context;
  EXPECT_EQ(GuidedFilterCreate(nullptr, context, GuidedFilterMode{3}), kInvalidArgument);
  ASSERT_EQ(GuidedFilterCreate(nullptr, context, GuidedFilterMode::kSubsampled), kOk);
  EXPECT_EQ(GuidedFilterPrepare(context, pairs, {}, 1), kUnsupported);
  EXPECT_EQ(GuidedFilterPrepare(context, grey, {}, 2), kInvalidArgument);
  // The first three sets have a zero radius, eps or subsample factor. The last asks for a factor
  // of 5 on an image four rows high.
  for (const GuidedFilterParams params :
       {GuidedFilterParams{0, 1, 1}, {1, 0, 1}, {1, 1, 0}, {1, 1, 5}}) {
    EXPECT_EQ(GuidedFilterPrepare(context, grey, params, 1), kInvalidArgument);
  }

  ASSERT_EQ(GuidedFilterPrepare(context, grey, GuidedFilterDefaults(), 1), kOk);
  const ImageRecord smaller = withSize(grey, {11, 4});
  EXPECT_EQ(GuidedFilterRun(context, smaller, smaller), kInvalidArgument);
  // Two formats that differ are an invalid argument, while two that agree on NV12 are an
  // unsupported one.
  EXPECT_EQ(GuidedFilterRun(context, grey, pairs), kInvalidArgument);
  EXPECT_EQ(GuidedFilterRun(context, pairs, pairs), kUnsupported);
  EXPECT_EQ(GuidedFilterRun(context, grey, grey), kOk);
  GuidedFilterRelease(context);
  EXPECT_EQ(GuidedFilterRun(context, grey, grey), kInvalidArgument);
}

}  // namespace
}  // namespace lowlux::gloaming
