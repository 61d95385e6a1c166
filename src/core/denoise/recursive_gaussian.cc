/*
 * Blurs a float plane inside the destination: the source is copied there first, then one set of
 * coefficients, worked out from sigma, smooths each row and after that each column in place.
 */
#include "core/denoise/recursive_gaussian.h"

#include <cmath>

#include "base/plane_ops.h"

namespace lowlux {
namespace {

// The coefficients are those of Young and van Vliet.
class Recursion {
 public:
  explicit Recursion(double sigma) {
    // Below 0.5 q stays at the value the middle formula reaches there, so a smaller sigma blurs as
    // 0.5 does. Sigma 1 gives q = 0.427.
    const double q = sigma >= 2.5   ? 0.98711 * sigma - 0.96330
                     : sigma >= 0.5 ? 3.97156 - 4.14554 * std::sqrt(1 - 0.26891 * sigma)
                                    : 0.1147705;
    const double b0 = 1.57825 + q * (2.44413 + q * (1.4281 + q * 0.422205));
    b1_ = static_cast<float>(q * (2.44413 + q * (2.85619 + q * 1.26661)) / b0);
    b2_ = static_cast<float>(-q * q * (1.4281 + q * 1.26661) / b0);
    b3_ = static_cast<float>(0.422205 * q * q * q / b0);
    // The four factors add up to 1, so a flat line keeps its level.
    gain_ = 1 - (b1_ + b2_ + b3_);
  }

  void smooth(float* line, int count, std::ptrdiff_t step) const {
    sweep(line, count, step);
    // Starts from the last value of the forward sweep, whose lag this one undoes.
    sweep(line + (count - 1) * step, count, -step);
  }

 private:
  void sweep(float* line, int count, std::ptrdiff_t step) const {
    float y1 = *line, y2 = y1, y3 = y1;
    for (int i = 0; i < count; ++i) {
      const float y = gain_ * line[i * step] + b1_ * y1 + b2_ * y2 + b3_ * y3;
      y3 = y2;
      y2 = y1;
      line[i * step] = y1 = y;
    }
  }

  float b1_, b2_, b3_, gain_;
};

}  // namespace

void recursiveGaussianF32(ConstPlane<float> src, Plane<float> dst, float sigma) {
  if (dst.empty()) return;
  copyPlane(src, dst);
  const Recursion recursion(sigma);
  for (int y = 0; y < dst.height; ++y) recursion.smooth(dst.row(y), dst.width, 1);
  for (int x = 0; x < dst.width; ++x) recursion.smooth(dst.data + x, dst.height, dst.pitch);
}

}  // namespace lowlux
