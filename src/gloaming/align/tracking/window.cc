/*
 * Turns a fractional window corner into a whole pixel with four weights, and blends pixels by
 * these into Q5 samples. The range that placeWindow accepts is what keeps the reads of
 * WindowSampler::sample within the margin. The sampler reuses the pixels it last copied, so the
 * image must not change while it is in use.
 */
#include "gloaming/align/tracking/window.h"

#include <cmath>

#include "base/plane_ops.h"

namespace lowlux::gloaming::align {

std::optional<WindowPlace> placeWindow(Point<float> corner, Size window, Size image) {
  const float left = std::floor(corner.x), top = std::floor(corner.y);
  // Negated as a whole so that NaN fails too, before the casts to int.
  if (!(left >= -window.width && left < image.width && top >= -window.height &&
        top < image.height)) {
    return std::nullopt;
  }
  constexpr int kOne = 1 << 14;
  const auto weight = [](float share) { return static_cast<int>(std::round(share * kOne)); };
  const float a = corner.x - left, b = corner.y - top;
  const int topLeft = weight((1 - a) * (1 - b));
  const int topRight = weight(a * (1 - b));
  const int bottomLeft = weight((1 - a) * b);
  return WindowPlace{{static_cast<int>(left), static_cast<int>(top)},
                     topLeft,
                     topRight,
                     bottomLeft,
                     kOne - topLeft - topRight - bottomLeft};
}

WindowSampler::WindowSampler(ConstPlane<u8> image, WindowLayout layout)
    : image_(image), layout_(layout), pixels_(layout.length() + layout.pitch() + 1) {}

void WindowSampler::sample(const WindowPlace& place, i16* samples) {
  const int pitch = layout_.pitch();
  u8* const pixels = pixels_.data();
  if (origin_ != place.origin) {
    origin_ = place.origin;
    const Size size{pitch, layout_.size.height + 1};
    copyPlane(image_.crop(Rect::at(place.origin, size)),
              Plane<u8>(pixels, size.width, size.height, pitch));
  }

  // (sum of weight x pixel + 256) >> 9, exactly, but in 16-bit lanes: the upper 8 bits and the
  // lower 6 bits of the weights are summed apart.
  const auto mixOf = [&](auto part) {
    const u16 w0 = part(place.topLeft), w1 = part(place.topRight);
    const u16 w2 = part(place.bottomLeft), w3 = part(place.bottomRight);
    return [=](u8 a, u8 b, u8 c, u8 d) -> u16 { return w0 * a + w1 * b + w2 * c + w3 * d; };
  };
  const auto upper = mixOf([](int weight) { return weight >> 6; });
  const auto lower = mixOf([](int weight) { return weight & 63; });
  // The sums reach at most 256 x 255 = 65280 and 4 x 63 x 255 = 64260. Four pixels of 100 give
  // 25604 >> 3 = 3200, which is 100 in Q5.
  const auto interpolate = [=](u8 a, u8 b, u8 c, u8 d) {
    return static_cast<u16>(upper(a, b, c, d) + (lower(a, b, c, d) >> 6) + 4) >> 3;
  };
  mapRow(samples, layout_.length(), interpolate, pixels, pixels + 1, pixels + pitch,
         pixels + pitch + 1);
}

}  // namespace lowlux::gloaming::align
