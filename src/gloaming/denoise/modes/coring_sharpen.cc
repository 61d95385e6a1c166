/*
 * Adds to each luma sample a multiple of its difference from a smoothed version, with the multiple
 * looked up by the size of the difference. One path smooths with a box mean and writes to a second
 * plane, optionally scaled by a weight map. The other smooths with a median, adds the median's own
 * detail as well and writes in place, which works because its smoothed planes are finished first.
 * Both build their gain tables before visiting the pixels and then only read them.
 */
#include "gloaming/denoise/modes/coring_sharpen.h"

#include <array>
#include <cmath>

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/filters/local_filters.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

// The gain for each difference, in 128ths: `gain` x (1 - a Gaussian), so that small differences get
// little. Where gain x difference would reach `threshold`, that product is held at `ceiling`.
template <typename T>
class GainTable {
 public:
  GainTable(int gain, int sigma, int threshold, int ceiling) {
    constexpr int kExtraBits = Depth<T>::kExtraBits;
    const float spread = 2 * static_cast<float>(sigma) * static_cast<float>(sigma);
    for (int i = 0; i <= Depth<T>::kTop; ++i) {
      // Dividing by 4^kExtraBits turns the squared difference into 8-bit levels, so sigma means
      // the same at either depth.
      const float squared = static_cast<float>(i * i) / (1 << 2 * kExtraBits);
      const float gaussian = static_cast<float>(std::exp(double{-squared / spread}));
      const int rising = truncateTo<int>((1 - gaussian) * static_cast<float>(gain) + 0.5f);
      const int levels = i >> kExtraBits;
      // With gain 128, sigma 2 and a cap of 10, threshold and ceiling are 1408 and 1280. A
      // difference of 4 gets 111, as 444 is below the threshold; one of 20 gets 1280 / 20 = 64,
      // which adds 64 x 20 / 128 = 10. Testing `levels` first avoids a division by 0, and the
      // product is taken in 64 bits.
      gains_[i] = levels > 0 && i64{rising} * levels >= threshold ? ceiling / levels : rising;
    }
  }

  // Words above 10 bits can differ by more than the table holds.
  int operator[](int difference) const {
    return gains_[std::min(std::abs(difference), Depth<T>::kTop)];
  }

 private:
  std::array<int, Depth<T>::kTop + 1> gains_;
};

// The median's detail against its box mean, or at an edge, where that would ring, against its own
// median.
template <typename T>
int detailOfMedian(int median, int boxMean, int secondMedian) {
  constexpr int kFlat = 6 << Depth<T>::kExtraBits;
  constexpr int kEdge = 10 << Depth<T>::kExtraBits;
  const int soft = median - boxMean;
  const int hard = median - secondMedian;
  const int size = std::abs(soft);
  if (size <= kFlat) return soft;
  if (size >= kEdge) return hard;
  // Between the two limits the weight shifts linearly from soft to hard, so the result does not
  // jump. In bytes, soft 7 and hard 3 give (3 x 7 + 1 x 3 + 2) / 4 = 6.
  return ((kEdge - size) * soft + (size - kFlat) * hard + (kEdge - kFlat) / 2) / (kEdge - kFlat);
}

// In 64ths, for differences under 4 levels, under 8, and the rest.
std::array<int, 3> steppedGains(int strength) {
  const float scale = static_cast<float>(strength) / 20 + 0.5f;
  // Strength 10 makes the scale 1 and the gains 128, 76 and 32. The last one ignores the strength,
  // so large differences always get half.
  return {truncateTo<int>(2.0 * scale * 64), truncateTo<int>(1.2 * scale * 64), 32};
}

template <typename T>
void sharpenAgainstMean(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Coring coring,
                        ConstPlane<u8> weights) {
  const GainTable<T> gains(coring.gain, coring.sigma, 128 * (coring.cap + 1), 128 * coring.cap);
  // A window under 3 gives radius 0, where the mean is the sample itself and nothing changes.
  const int radius = std::max(coring.window / 3, 0);
  const FixedPointMean<std::is_same_v<T, u8> ? 22 : 20, false> mean({radius, radius});
  const auto sharpened = [&](i32 sum, int sample, int weight = 256) {
    const int difference = sample - mean(sum);
    // The shift by 15 removes 7 bits for the gain's 128ths and 8 for the weight's 256ths. Without
    // a weight map the default of 256 applies the change in full.
    return Depth<T>::clamp(sample + (gains[difference] * weight * difference >> 15));
  };
  forBands({0, src.height}, [&](Range rows) {
    // The sums run from row to row, so each band starts its own at its first row and calls next()
    // once per row in order.
    WindowSums<T, i32> sums(memory, src, {radius, radius}, rows.begin);
    for (int y = rows.begin; y < rows.end; ++y) {
      if (weights.data) {
        sums.next(dst.row(y), sharpened, src.row(y), weights.row(y));
      } else {
        sums.next(dst.row(y), sharpened, src.row(y));
      }
    }
  });
}

template <typename T>
void sharpenAgainstMedian(MemoryManager* memory, Plane<T> luma, bool stepped, int strength) {
  OwnedPlane<T> median(memory, luma.size());
  OwnedPlane<T> boxMean(memory, luma.size());
  OwnedPlane<T> secondMedian(memory, luma.size());
  SeparableMedian3x3Parallel<T>(luma, median);
  BoxMeanParallel<T>(memory, median, boxMean, stepped ? 2 : 1);
  SeparableMedian3x3Parallel<T>(median, secondMedian);

  const int gain = 4 * strength + 16;
  const GainTable<T> fineGains(gain, 2, 16 * 128, 15 * 128);
  // From strength 18 on, 3 x gain passes 256 and is held there, which is twice the detail.
  const GainTable<T> coarseGains(std::min(3 * gain, 256), 1, 26 * 128, 25 * 128);
  const std::array<int, 3> steps = steppedGains(strength);
  const auto sharpened = [&](int sample, int middle, int mean, int second) {
    const int fine = sample - middle;
    const int coarse = detailOfMedian<T>(middle, mean, second);
    // Stepped gains are in 64ths but the tables in 128ths, so table values are halved to share the
    // final shift by 6. Fine and coarse parts are added before that shift, so their fractions
    // count together.
    const int fineGain = stepped ? steps[std::min(std::abs(fine) >> (2 + Depth<T>::kExtraBits), 2)]
                                 : fineGains[fine] >> 1;
    return Depth<T>::clamp(sample + ((fineGain * fine + (coarseGains[coarse] >> 1) * coarse) >> 6));
  };
  mapInParts(luma, sharpened, luma, median, boxMean, secondMedian);
}

}  // namespace

template <typename T>
Result LumaCoringSharpen(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Coring coring,
                         ConstPlane<u8> weights) {
  // The window still needs neighbouring source samples after a row is written, so working in place
  // is refused.
  if (!dst.data || dst.data == src.data) return kUnsupported;
  if (!src.empty()) sharpenAgainstMean(memory, src, dst, coring, weights);
  return kOk;
}

template <typename T>
Result LumaMedianBoxSharpen(MemoryManager* memory, Plane<T> luma, int mode, int strength) {
  if (luma.empty()) return kInvalidArgument;
  sharpenAgainstMedian(memory, luma, mode == 2, strength);
  return kOk;
}

// The templates are defined here and only declared in the header, so another sample type needs its
// own instantiation in this list.
template Result LumaCoringSharpen(MemoryManager*, ConstPlane<u8>, Plane<u8>, Coring,
                                  ConstPlane<u8>);
template Result LumaCoringSharpen(MemoryManager*, ConstPlane<u16>, Plane<u16>, Coring,
                                  ConstPlane<u8>);
template Result LumaMedianBoxSharpen(MemoryManager*, Plane<u8>, int, int);
template Result LumaMedianBoxSharpen(MemoryManager*, Plane<u16>, int, int);

}  // namespace lowlux::gloaming
