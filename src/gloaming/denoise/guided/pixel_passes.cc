#include "gloaming/denoise/guided/pixel_passes.h"

#include <cmath>
#include <functional>

#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

constexpr auto kPlusProduct = [](float sum, float a, float b) { return sum + a * b; };
constexpr auto kMinusProduct = [](float sum, float a, float b) { return sum - a * b; };

constexpr auto kInvertSymmetric = [](float& s00, float& s01, float& s02, float& s11, float& s12,
                                     float& s22) {
  const float t00 = s11 * s22 - s12 * s12;
  const float t01 = s02 * s12 - s01 * s22;
  const float t02 = s01 * s12 - s02 * s11;
  const float t11 = s00 * s22 - s02 * s02;
  const float t12 = s01 * s02 - s00 * s12;
  const float t22 = s00 * s11 - s01 * s01;
  const float determinant = s02 * t02 + (s01 * t01 + s00 * t00);
  const float scale = std::abs(determinant) > 1e-6f ? 1 / determinant : 1;
  s00 = t00 * scale;
  s01 = t01 * scale;
  s02 = t02 * scale;
  s11 = t11 * scale;
  s12 = t12 * scale;
  s22 = t22 * scale;
};

void GuidedFilterInvert3x3(PlaneList<float> s) {
  forBands({0, s[0].height}, [&](Range rows) {
    forEachSample(kInvertSymmetric, s[0].rows(rows), s[1].rows(rows), s[2].rows(rows),
                  s[3].rows(rows), s[4].rows(rows), s[5].rows(rows));
  });
}

// sums[k] = step(sums[k], slope of k and c, guide[c]) for one channel c after another.
template <typename T, typename Step>
void foldChannels(PlaneList<const float> slopes, PlaneList<const T> guide, PlaneList<float> sums,
                  Step step) {
  assert(slopes.size() == sums.size() * guide.size());
  forRows({0, sums[0].height}, [&](int y) {
    for (std::size_t i = 0; i < slopes.size(); ++i) {
      float* const sum = sums[i / guide.size()].row(y);
      mapRow(sum, sums[0].width, step, sum, slopes[i].row(y), guide[i % guide.size()].row(y));
    }
  });
}

}  // namespace

Result GuidedFilterSplitChannels(ConstPlane<u8> pixels, PlaneList<u8> channels) {
  const int count = static_cast<int>(channels.size());
  if (count != 1 && count != 3) return kUnsupported;
  forRows({0, pixels.height}, [channels, pixels, count](int y) {
    for (int c = 0; c < count; ++c) {
      const u8* samples = pixels.row(y) + c;
      u8* alone = channels[c].row(y);
      for (int x = 0, width = channels[c].width; x < width; ++x) alone[x] = samples[x * count];
    }
  });
  return kOk;
}

Result GuidedFilterWriteOutput(PlaneList<const float> channels, Plane<u8> pixels) {
  if (channels.size() == 1) {
    const auto rounded = [](float value) { return truncateTo<u8>(value + 0.5f); };
    mapInBands(pixels, rounded, channels[0]);
    return kOk;
  }
  if (channels.size() != 3) return kUnsupported;
  forRows({0, pixels.height}, [&](int y) {
    for (int x = 0; x < channels[0].width; ++x) {
      for (int c = 0; c < 3; ++c) pixels.at(3 * x + c, y) = truncateTo<u8>(channels[c].at(x, y));
    }
  });
  return kOk;
}

void GuidedFilterMultiplyPlanes(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u16> products) {
  mapInBands(products, std::multiplies<>(), a, b);
}

void GuidedFilterCovariance(ConstPlane<float> meanA, ConstPlane<float> meanB,
                            ConstPlane<float> moment, Plane<float> dst) {
  const auto formula = [](float m, float a, float b) { return covarianceOf(m, a, b); };
  mapInBands(dst, formula, moment, meanA, meanB);
}

void GuidedFilterVarianceEps(ConstPlane<float> mean, ConstPlane<float> moment, Plane<float> dst,
                             float eps) {
  const auto formula = [eps](float m, float a) { return covarianceOf(m, a, a, eps); };
  mapInBands(dst, formula, moment, mean);
}

Result GuidedFilterInvert(PlaneList<const float> entries, PlaneList<float> inverse) {
  if (entries.size() == 1) {
    const auto reciprocal = [](float value) { return 1 / value; };
    mapInBands(inverse[0], reciprocal, entries[0]);
    return kOk;
  }
  if (entries.size() != 6) return kUnsupported;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (inverse[i].data != entries[i].data) copyPlane(entries[i], inverse[i]);
  }
  GuidedFilterInvert3x3(inverse);
  return kOk;
}

void GuidedFilterSolveA(PlaneList<const float> covariances, PlaneList<const float> inverse,
                        PlaneList<float> slopes) {
  const std::size_t guideChannels = inverse.size() == 1 ? 1 : 3;
  const int width = slopes[0].width;
  forRows({0, slopes[0].height}, [&](int y) {
    for (std::size_t i = 0; i < slopes.size(); ++i) {
      const std::size_t c = i % guideChannels;
      float* const slope = slopes[i].row(y);
      std::fill_n(slope, width, 0.f);
      for (std::size_t other = 0; other < guideChannels; ++other) {
        mapRow(slope, width, kPlusProduct, slope, covariances[i - c + other].row(y),
               inverse[kEntryOf[c][other]].row(y));
      }
    }
  });
}

void GuidedFilterSolveB(PlaneList<const float> slopes, PlaneList<const float> guideMeans,
                        PlaneList<float> means) {
  foldChannels(slopes, guideMeans, means, kMinusProduct);
}

void GuidedFilterCombine(PlaneList<const float> slopes, PlaneList<const u8> guide,
                         PlaneList<float> intercepts) {
  foldChannels(slopes, guide, intercepts, kPlusProduct);
}

}  // namespace lowlux::gloaming
