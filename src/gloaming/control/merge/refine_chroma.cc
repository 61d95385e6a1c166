/*
 * Smooths chroma with an edge-preserving filter in two passes, across into a temporary plane and
 * then down into `dst`. The filter's weights come from a table built once for each call, and a
 * second table of reciprocals replaces the division by their sum. A mask of lower resolution picks
 * the samples to write, and a widened copy of it picks those of the first pass. Since the second
 * pass reads only the temporary plane, `dst` may be `src`.
 */
#include "gloaming/control/merge/refine_chroma.h"

#include <array>
#include <bit>
#include <cmath>

#include "base/owned_plane.h"
#include "gloaming/control/filters/mask_morphology.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

constexpr int kCentreWeight = 64;
// What is left of a tap's weight at the distances 1, 2 and 3.
constexpr int kEighths[] = {4, 3, 2};

// 65536 over the sum of all weights, by the sum of the neighbours'.
constexpr auto kReciprocals = [] {
  std::array<int, 256> table{};
  for (int sum = 0; sum < 256; ++sum) {
    table[sum] = truncateTo<int>(1 / static_cast<float>(sum + kCentreWeight) * 65536 + 0.5f);
  }
  return table;
}();

template <typename T>
class RangeFilter {
 public:
  explicit RangeFilter(float sigma) {
    constexpr float kUnit = 1 << Depth<T>::kExtraBits;
    for (int difference = 0; difference <= Depth<T>::kTop; ++difference) {
      const double distance = static_cast<float>(difference) / kUnit / sigma;
      // A difference of one sigma gives 64 * exp(-1), rounded to 24, and a tap next to the centre
      // then weighs 24 * 4 >> 3 = 12. At two sigma the entry is 1, which that shift turns into 0.
      likeness_[difference] = truncateTo<u8>(kCentreWeight * std::exp(-distance * distance) + 0.5);
    }
  }

  // tap(k) is the sample k steps from the centre.
  template <typename Tap>
  T operator()(Tap tap) const {
    const int centre = tap(0);
    int sum = kCentreWeight * centre;
    int weights = 0;
    for (const int k : {-3, -2, -1, 1, 2, 3}) {
      const int value = tap(k);
      // The limit keeps the index within likeness_, whose last entry is for kTop.
      const int difference = std::min(std::abs(value - centre), Depth<T>::kTop);
      const int weight = likeness_[difference] * kEighths[std::abs(k) - 1] >> 3;
      sum += weight * value;
      weights += weight;
    }
    return static_cast<T>(
        std::min<i64>((i64{sum} * kReciprocals[weights] + 32768) >> 16, Depth<T>::kTop));
  }

 private:
  std::array<u8, Depth<T>::kTop + 1> likeness_;
};

// A power of two lets fillInside() shift instead of divide. A region larger than the image gives
// the ratio 0, which has no bit set and is refused.
bool isUsableRatio(int ratio) { return std::has_single_bit(unsigned(ratio)) && ratio <= 16; }

// dst(x, y) = sampleAt(x, y) wherever the region, of a lower resolution, is not 0.
template <typename T, typename SampleAt>
void fillInside(ConstPlane<u8> region, Plane<T> dst, SampleAt sampleAt) {
  const int xShift = std::countr_zero(unsigned(dst.width / region.width));
  const int yShift = std::countr_zero(unsigned(dst.height / region.height));
  forRows({0, dst.height}, [&](int y) {
    // Sizes need not divide evenly: 1082 rows over 270 give the ratio 4, and rows 1080 and 1081
    // fall back on the region's last row.
    const u8* inside = region.clampedRow(y >> yShift);
    for (int x = 0; x < dst.width; ++x) {
      if (inside[std::min(x >> xShift, region.width - 1)]) dst.at(x, y) = sampleAt(x, y);
    }
  });
}

template <typename T>
Result refineChroma(MemoryManager* memory, ConstPlane<T> src, ConstPlane<u8> region, Plane<T> dst,
                    int channels, float sigma) {
  if (region.empty()) return kInvalidArgument;
  const int rowRatio = src.height / region.height;
  if (!isUsableRatio(rowRatio) || !isUsableRatio(src.width / region.width)) return kInvalidArgument;
  // Checked before the filter is built, whose table would otherwise start with 0 / 0.
  if (sigma == 0) return kOk;

  // The first pass must cover every row that the second reads.
  OwnedPlane<u8> widened(memory, region.size());
  (rowRatio == 1 ? MaskDilate7Parallel8 : MaskDilate5Parallel8)(memory, region, widened);
  // Filled only where `widened` is set. At two rows to a sample, three rows up can lie two samples
  // up, hence the dilation by 5; at one row to a sample it takes 7.
  OwnedPlane<T> across(memory, src.size());
  const RangeFilter<T> filter(sigma);
  fillInside(widened, across.view(), [&](int x, int y) {
    // Taps step by whole pixels and stop at the outermost sample of their own channel: in a row of
    // 1920 with two channels, odd x stays within 1 to 1919.
    const int first = x % channels, last = src.width - channels + first;
    return filter([&](int k) { return src.at(std::clamp(x + k * channels, first, last), y); });
  });
  fillInside(region, dst, [&](int x, int y) {
    return filter([&](int k) { return across.clampedRow(y + k)[x]; });
  });
  return kOk;
}

}  // namespace

Result RefineChroma8(MemoryManager* memory, ConstPlane<u8> src, ConstPlane<u8> region,
                     Plane<u8> dst, int channels, float sigma) {
  return refineChroma(memory, src, region, dst, channels, sigma);
}

Result RefineChroma10(MemoryManager* memory, ConstPlane<u16> src, ConstPlane<u8> region,
                      Plane<u16> dst, int channels, float sigma) {
  return refineChroma(memory, src, region, dst, channels, sigma);
}

}  // namespace lowlux::gloaming
