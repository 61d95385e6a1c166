/*
 * Carries the guided filter's arithmetic from bytes to bytes. Interleaved samples are split into
 * planes, means and mean products become covariances, and the guide's matrix is inverted and
 * multiplied by these to give slopes. The slopes turn the input's means into intercepts, and
 * intercepts plus slopes times guide give the result, which is written back as bytes. Nothing is
 * remembered between calls: the planes carry everything from one step to a later one, so the data
 * fix the order.
 */
#include "gloaming/denoise/guided/pixel_passes.h"

#include <cmath>
#include <functional>

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

constexpr auto kPlusProduct = [](float sum, float a, float b) { return sum + a * b; };
constexpr auto kMinusProduct = [](float sum, float a, float b) { return sum - a * b; };

// Each x has a matrix {{a, b, c}, {b, d, e}, {c, e, f}}, and each letter a plane.
void invertRow(const PlaneList<float>& entries, int y) {
  float *s00 = entries[0].row(y), *s01 = entries[1].row(y), *s02 = entries[2].row(y);
  float *s11 = entries[3].row(y), *s12 = entries[4].row(y), *s22 = entries[5].row(y);
  const int width = entries[0].width;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    // All six entries are read before one is written, so the inverse can replace the matrix in
    // place. The t values are the adjugate's first row and serve the determinant too.
    const float a = s00[x], b = s01[x], c = s02[x], d = s11[x], e = s12[x], f = s22[x];
    const float t00 = d * f - e * e, t01 = c * e - b * f, t02 = b * e - c * d;
    const float determinant = c * t02 + (b * t01 + a * t00);
    // Dividing by a determinant near 0 would blow up the slopes, so there the adjugate stays
    // unscaled. For the diagonal 2, 4, 5 the determinant is 40 and the first entry becomes 20 / 40
    // = 0.5.
    const float scale = std::abs(determinant) > 1e-6f ? 1 / determinant : 1;
    s00[x] = t00 * scale;
    s01[x] = t01 * scale;
    s02[x] = t02 * scale;
    s11[x] = (a * f - c * c) * scale;
    s12[x] = (b * c - a * e) * scale;
    s22[x] = (a * d - b * b) * scale;
  }
}

void GuidedFilterInvert3x3(PlaneList<float> entries) {
  forRows({0, entries[0].height}, [&](int y) { invertRow(entries, y); });
}

// sums[k] = step(sums[k], slope of k and c, guide[c]) for one channel c after another.
template <typename T, typename Step>
void foldChannels(PlaneList<const float> slopes, PlaneList<const T> guide, PlaneList<float> sums,
                  Step step) {
  assert(slopes.size() == sums.size() * guide.size());
  forRows({0, sums[0].height}, [&](int y) {
    for (std::size_t i = 0; i < slopes.size(); ++i) {
      // The guide's channel varies fastest: with three of them, slopes[5] goes with sums[1] and
      // guide[2].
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
      // With three channels, pixel 2 of channel 1 is sample 1 + 2 x 3 = 7 of the row.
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
    mapInParts(pixels, rounded, channels[0]);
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

// The largest product, 255 x 255 = 65025, still fits 16 bits.
void GuidedFilterMultiplyPlanes(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u16> products) {
  mapInParts(products, std::multiplies<>(), a, b);
}

void GuidedFilterCovariance(ConstPlane<float> meanA, ConstPlane<float> meanB,
                            ConstPlane<float> moment, Plane<float> dst) {
  // For the pairs (1, 2) and (3, 4) this is 7 - 2 x 3 = 1.
  const auto formula = [](float m, float a, float b) { return covarianceOf(m, a, b); };
  mapInParts(dst, formula, moment, meanA, meanB);
}

void GuidedFilterVarianceEps(ConstPlane<float> mean, ConstPlane<float> moment, Plane<float> dst,
                             float eps) {
  // In a flat window the variance is 0 and eps alone remains, which keeps the reciprocal finite
  // and draws the slopes towards 0.
  const auto formula = [eps](float m, float a) { return covarianceOf(m, a, a, eps); };
  mapInParts(dst, formula, moment, mean);
}

Result GuidedFilterInvert(PlaneList<const float> entries, PlaneList<float> inverse) {
  if (entries.size() == 1) {
    const auto reciprocal = [](float value) { return 1 / value; };
    mapInParts(inverse[0], reciprocal, entries[0]);
    return kOk;
  }
  if (entries.size() != 6) return kUnsupported;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    // The inversion works in place, so the entries first move to where the result belongs. An
    // output that already is its own entry needs no copy.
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
      // i - c is the first covariance of the same input channel. For i = 4 under a colour guide, c
      // is 1, and covariances 3, 4 and 5 meet entries 1, 3 and 4 of the triangle.
      const std::size_t c = i % guideChannels;
      float* const slope = slopes[i].row(y);
      // Clearing comes before the covariances are read, so the two lists must not share planes.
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
  // The sums start from what the planes hold, so a second call on them would add the slopes' share
  // twice.
  foldChannels(slopes, guide, intercepts, kPlusProduct);
}

}  // namespace lowlux::gloaming
