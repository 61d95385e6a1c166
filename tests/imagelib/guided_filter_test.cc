/*
 * Checks the guided filters against slow forms that must match to the last bit. The path is window
 * sums, then a linear fit of source to guide for each window, then averaged coefficients applied
 * to the guide. Running sums are rounded in a fixed order, restarting at each part, and
 * slowWindowSums keeps to it. Further tests cover edges, bounds, extreme samples, worker counts
 * and refused windows.
 */
#include "imagelib/filters/guided_filter.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using namespace test;

// The sums of term(x, y) over every window, one column and one row at a time, in the promised
// order.
template <typename Sum>
OwnedPlane<Sum> slowWindowSums(Size size, int r, int parts, auto term) {
  // Adds the entering sample minus the leaving one as a single difference, since separate
  // additions could round differently. Both ends are clamped, so edge samples repeat.
  const auto slide = [r](Sum sum, int i, int count, auto at) {
    return sum + (at(std::min(i + r, count - 1)) - at(std::max(i - r - 1, 0)));
  };
  OwnedPlane<Sum> columns(nullptr, size, 0), sums(nullptr, size);
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const auto at = [&](int row) -> Sum { return term(x, std::clamp(row, 0, size.height - 1)); };
      // Column sums start afresh at each part and slide in between: 45 rows in 2 parts restart at
      // rows 0 and 23. Restarting elsewhere would change the float bits.
      if (y % ceilDiv(size.height, parts) == 0) {
        for (int d = -r; d <= r; ++d) columns.at(x, y) += at(y + d);
      } else {
        columns.at(x, y) = slide(columns.at(x, y - 1), y, size.height, at);
      }
    }
    const auto at = [&](int x) { return columns.at(x, y); };
    // Sample 0 counts r times for the columns left of the plane and once more in the loop, which
    // reads up to column r and so needs r < width.
    sums.at(0, y) = r * at(0);
    for (int x = 0; x <= r; ++x) sums.at(0, y) += at(x);
    for (int x = 1; x < size.width; ++x)
      sums.at(x, y) = slide(sums.at(x - 1, y), x, size.width, at);
  }
  return sums;
}

template <typename Sum, typename Guide, typename Sample>
GuidedCoefficients slowFits(Plane<Guide> guide, Plane<Sample> src,
                            GuidedFilterParams<Sample> params) {
  const auto sums = [&](auto term) {
    return slowWindowSums<Sum>(src.size(), params.radius, params.parts,
                               [&](int x, int y) { return term(guide.at(x, y), src.at(x, y)); });
  };
  // A filter guided by its own source is recognised by the address, not by equal contents, and
  // takes a shorter formula that rounds differently.
  const bool selfGuided = static_cast<void*>(guide.data) == src.data;
  const double inv = 1.0 / ((2 * params.radius + 1) * (2 * params.radius + 1));
  const auto fit = [&](float& a, float& b, Sum i, Sum ii, Sum p, Sum ip) {
    // Rounding can push the difference just below zero where the guide is flat; the absolute value
    // keeps the divisor below from shrinking under eps.
    const double variance = std::abs(ii - i * i * inv) * inv;
    // With eps 8 a self-guided window of variance 8 gets slope 0.5. Larger variances go towards 1
    // and keep the detail, smaller ones towards 0 and leave the mean.
    const double slope =
        (selfGuided ? variance : (ip - i * p * inv) * inv) / (variance + params.eps);
    a = slope;
    // Makes the fitted line pass through the window's means: b is mean p minus slope times mean i,
    // which for p = i is (1 - slope) times mean i.
    b = (selfGuided ? (1 - slope) * i : p - slope * i) * inv;
  };
  GuidedCoefficients fits{{nullptr, src.size()}, {nullptr, src.size()}};
  forEachSample(fit, fits.a, fits.b, sums([](Sum i, Sum) { return i; }).view(),
                sums([](Sum i, Sum) { return i * i; }).view(),
                sums([](Sum, Sum p) { return p; }).view(),
                sums([](Sum i, Sum p) { return i * p; }).view());
  return fits;
}

template <typename Guide, typename Sample>
OwnedPlane<Sample> slowOutput(Plane<Guide> guide, const GuidedCoefficients& fits,
                              GuidedFilterParams<Sample> params) {
  auto sums = [&](ConstPlane<float> plane) {
    return slowWindowSums<float>(guide.size(), params.radius, params.parts,
                                 [&](int x, int y) { return plane.at(x, y); });
  };
  const float inv = 1.0f / ((2 * params.radius + 1) * (2 * params.radius + 1));
  const auto output = [&](float a, float b, float i) {
    // Clamping comes before rounding, so an integer result cannot leave the bounds.
    const float v = std::clamp<float>((b + a * i) * inv, params.lower, params.upper);
    // Halves are rounded away from zero: 2.5 becomes 3 and -2.5 becomes -3.
    return std::is_integral_v<Sample> ? std::trunc(v + (v > 0 ? 0.5f : -0.5f)) : v;
  };
  return mappedPlane<Sample>(nullptr, output, sums(fits.a).view(), sums(fits.b).view(), guide);
}

template <typename Sum, typename Guide, typename Sample>
void expectSlowFormsBytes(const auto& filter, Plane<Guide> guide, Plane<Sample> src,
                          GuidedFilterParams<Sample> params) {
  // Both slow results must exist before the filter runs, because it writes into src, which may be
  // the guide as well.
  const GuidedCoefficients expectedFits = slowFits<Sum>(guide, src, params);
  const OwnedPlane<Sample> expected = slowOutput(guide, expectedFits, params);
  TestMemory memory;
  const GuidedCoefficients fits = filter.coefficients(&memory, guide, src, params);
  EXPECT_TRUE(samePlanes(fits.a, expectedFits.a));
  EXPECT_TRUE(samePlanes(fits.b, expectedFits.b));
  filter(&memory, guide, src, src, params);
  EXPECT_TRUE(samePlanes(src, expected));
}

template <typename Guide, typename Sample, typename Sum>
void expectMember(const char* name, const auto& filter, int guideTop, int low, int high) {
  // Four parts on four rows restart the sums at every row, and radius 16 needs 33 of 34 columns,
  // the tightest fit.
  const struct {
    Size size;
    int radius, parts;
  } cases[] = {{{4, 4}, 1, 4}, {{37, 13}, 5, 1}, {{34, 45}, 16, 2}, {{70, 41}, 9, 4}};
  for (const auto& [size, radius, parts] : cases) {
    SCOPED_TRACE(testing::Message() << name << ", radius " << radius);
    auto guide = randomPlane<Guide>(size, std::is_signed_v<Guide> ? -99 : 0, guideTop, 2, 5);
    auto src = randomPlane<Sample>(size, low, high);
    const GuidedFilterParams<Sample> params{.radius = radius, .eps = 8, .parts = parts};
    expectSlowFormsBytes<Sum>(filter, guide, src, params);
    // The first run left the guide untouched, so it can now serve as guide and source in one.
    if constexpr (std::is_same_v<Guide, Sample>) {
      expectSlowFormsBytes<Sum>(filter, guide, guide, params);
    }
  }
}

TEST(GuidedFilter, EveryMemberGivesTheBytesOfTheSlowFormInPlace) {
  // The third type is the one the slow form sums in; it has to match the member's own for the bits
  // to agree.
  expectMember<u8, u8, float>("u8", guidedFilterU8, 255, 0, 255);
  expectMember<u8, u8, double>("u8b", guidedFilterU8b, 255, 0, 255);
  expectMember<i16, i16, i64>("s16a", guidedFilterS16a, 32767, -32768, 32767);
  expectMember<i16, i16, double>("s16b", guidedFilterS16b, 32767, -32768, 32767);
  expectMember<u8, i16, float>("s16c", guidedFilterS16c, 255, -32768, 32767);
  expectMember<i16, i32, i64>("s32", guidedFilterS32, 32767, -9'000'000, 9'000'000);
  expectMember<i32, float, float>("f32", guidedFilterF32, 70'000, -5000, 5000);
}

TEST(GuidedFilter, RemovesNoiseButKeepsTheGuidesEdgeWithinTheBounds) {
  const Size size{40, 30};
  const auto guide = drawPlane<u8>(size, [](int x, int) { return x < 20 ? 10 : 200; });
  auto plane = drawPlane<u8>(
      size, [](int x, int y) { return (x < 20 ? 50 : 150) + ((x + y) % 2 ? 9 : -9); });
  // On either side the guide is flat, so the slope is 0 and the checkerboard averages out. The
  // right side would settle near 150 but is held at 140.
  guidedFilterU8(nullptr, guide, plane, plane, {.radius = 4, .eps = 1, .upper = 140});
  EXPECT_TRUE(
      samePlanes(plane, drawPlane<u8>(size, [](int x, int) { return x < 20 ? 50 : 140; }), 1));
}

TEST(GuidedFilter, NotANumberBecomesTheLowerBound) {
  auto plane = flatPlane<u8>({8, 8}, 0);  // with no eps the slope is 0 / 0
  // The expected 7 is written out because std::clamp, as used in slowOutput, passes NaN through:
  // both of its comparisons are false.
  guidedFilterU8(nullptr, plane, plane, plane, {.radius = 1, .eps = 0, .lower = 7});
  EXPECT_TRUE(samePlanes(plane, flatPlane<u8>({8, 8}, 7)));
}

TEST(GuidedFilter, TheLargestSamplesNeitherOverflowNorWrap) {
  const Size size{33, 33};
  constexpr i32 kLargest = std::numeric_limits<i32>::max();
  auto plane = flatPlane<i32>(size, kLargest);
  guidedFilterS32(nullptr, flatPlane<i16>(size, 32767).view(), plane, plane,
                  {.radius = 15, .eps = 4000});
  // The largest i32 turns into 2147483648 as a float, one more than an i32 holds. Floats just
  // below that are 128 apart, hence the tolerance.
  EXPECT_TRUE(samePlanes(plane, flatPlane<i32>(size, kLargest), 1000));
}

TEST(GuidedFilter, TheNumberOfWorkersNeverShows) {
  const Size size{120, 90};
  const auto guide = randomPlane<i32>(size, 0, 70'000);
  const auto src = randomPlane<float>(size, 0, 5000, 2);
  const auto filtered = [&](int workers) {
    // The budget has to stay in scope during the filter call. Float sums would differ if the
    // workers decided where they restart.
    const WorkerBudget budget(workers);
    OwnedPlane<float> dst(nullptr, size);
    guidedFilterF32(nullptr, guide, src, dst, {.radius = 8, .eps = 8});
    return dst;
  };
  for (int workers : {2, 8}) EXPECT_TRUE(samePlanes(filtered(workers), filtered(1)));
}

TEST(GuidedFilter, RefusesWindowsThatDoNotFit) {
  // Radius 0 is refused here. Radius 4 needs 9 samples, as many as the short side has, and for 1
  // << 30 the span exceeds an int. The 5s in dst must survive.
  const std::pair<Size, int> cases[] = {{{9, 9}, 0}, {{9, 9}, -1}, {{9, 20}, 4},     {{20, 9}, 4},
                                        {{9, 1}, 1}, {{0, 0}, 1},  {{9, 9}, 1 << 30}};
  for (const auto& [size, radius] : cases) {
    auto src = randomPlane<u8>(size, 0, 255), dst = flatPlane<u8>(size, 5);
    guidedFilterU8(nullptr, src, src, dst, {.radius = radius, .eps = 1});
    EXPECT_TRUE(samePlanes(dst, flatPlane<u8>(size, 5)));
  }
}

}  // namespace
}  // namespace lowlux::wicken
