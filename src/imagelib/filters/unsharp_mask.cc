#include "imagelib/filters/unsharp_mask.h"

#include <cmath>

#include "kernels/window_sums.h"

namespace lowlux::wicken {
namespace {

constexpr int kNoiseLevels = 7;
constexpr int kDarkLimit = 32;
constexpr int kBrightLimit = 210;
constexpr int kGainOne = 1 << 8;
constexpr int kReciprocalOne = 1 << 14;
constexpr int kOutputShift = 21;  // one less than 8 + 14: a gain of 1 adds the detail twice

// A sample's new value from its window's sum. Details are differences from the mean, times the
// window's area. They are shaped in floats, which vectorise where a table or a division would not,
// and which up to radius 8 truncate to the same integers as exact arithmetic.
class Sharpener {
 public:
  Sharpener(int area, int amount)
      : area_(area),
        factor_((kGainOne * i64{amount} + 50) / 100 * ((kReciprocalOne + area / 2) / area)),
        noise_(kNoiseLevels * area),
        inverseNoiseSquared_(1.0 / (kNoiseLevels * area * kNoiseLevels * area)) {}

  u8 operator()(int sum, int sample) const {
    const int detail = faded(cored(area_ * sample - sum), sample);
    return clampTo<u8>(sample + (static_cast<i32>(factor_ * detail) >> kOutputShift));
  }

 private:
  // A cubic that meets the identity at the noise threshold.
  int cored(float detail) const {
    const float damped = detail * detail * detail * inverseNoiseSquared_ + 0.5f;
    return static_cast<int>(std::abs(detail) < noise_ ? damped : detail);
  }

  // Darkening fades out from kDarkLimit down to black, brightening from kBrightLimit up to white.
  static int faded(int detail, int sample) {
    const bool darkens = detail < 0;
    const int depth = std::max(darkens ? kDarkLimit - sample : sample - kBrightLimit, 0);
    const float lossPerLevel = darkens ? 1.0f / kDarkLimit : 1.0f / (255 - kBrightLimit);
    return detail - static_cast<int>(static_cast<float>(depth * detail) * lossPerLevel);
  }

  int area_;
  u32 factor_;  // gain / area, times kGainOne * kReciprocalOne
  float noise_;
  float inverseNoiseSquared_;
};

}  // namespace

void sharpenUnsharpMask(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius,
                        int amount) {
  const Window window{radius, radius};
  if (!check(radius <= 8, "WK_Assert failed: rad <= 8") || !checkWindow(window, src.size())) return;
  mapWindowSums(memory, src, dst, window, Sharpener(window.size().area(), amount));
}

}  // namespace lowlux::wicken
