/*
 * Recomputes a frame's chroma as if the frame had the brightness of the fused luma. Each pixel
 * goes to 12-bit RGB, has its three channels moved from its own luma to the fused one, and returns
 * to YUV, of which only U and V are kept. The caller chooses between adding and scaling once for
 * the whole plane.
 */
#include "pipelines/chroma/chroma_matching.h"

#include "base/parallel.h"
#include "kernels/colour.h"

namespace lowlux {
namespace {

constexpr i32 kGrey = 2048;
constexpr i32 kTop = 4095;
constexpr i32 kStepsPerLevel = 16;
constexpr float kScaledSharePerLevel = 0.05f;

// Both take a 12-bit channel from one 8-bit luma, above 0, to another.
i32 offsetChannel(i32 channel, i32 from, i32 to) { return channel + kStepsPerLevel * (to - from); }

// The share of scaling grows with the rise and is full from 20 levels on; a fall is a pure offset.
// From luma 50 to 60 the share is 0.5, so a channel of 1000 ends at 1180, halfway between 1160 by
// offset and 1200 by scaling.
i32 scaleChannel(i32 channel, i32 from, i32 to) {
  const float rise = static_cast<float>(to - from);
  const float share = std::clamp(rise * kScaledSharePerLevel, 0.0f, 1.0f);
  const float value = static_cast<float>(channel);
  const float scaled = static_cast<float>(to) * value / static_cast<float>(from);
  const float offset = (1 - share) * rise * kStepsPerLevel;
  // At most 255 times the channel, so the cast is in range.
  return static_cast<i32>(offset + share * (scaled - value) + value + 0.5f);
}

template <i32 (*kMove)(i32, i32, i32)>
void matchRow(const u8* luma, const u8* ownU, const u8* ownV, const u8* fusedLuma, i16* u, i16* v,
              int width) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    // At least 1, because scaleChannel divides by it. A pixel of luma 0 ends up grey anyway,
    // through `lit`.
    const i32 from = std::max<i32>(luma[x], 1), to = fusedLuma[x];
    const Rgb own = yuvToRgb12(luma[x], ownU[x], ownV[x]);
    // An offset is equal in all three channels and so hardly alters the chroma, unless this clamp
    // cuts a channel off.
    const Rgb moved =
        Rgb{kMove(own.r, from, to), kMove(own.g, from, to), kMove(own.b, from, to)}.clamped(kTop);
    const Yuv matched = rgbToYuv12(moved.r, moved.g, moved.b);
    const i32 lit = std::min<i32>(luma[x], 1);  // as a factor, since a branch would not vectorise
    u[x] = static_cast<i16>(kGrey + lit * (matched.u - kGrey));
    v[x] = static_cast<i16>(kGrey + lit * (matched.v - kGrey));
  }
}

}  // namespace

void matchChromaToLuma(const ReducedFrame& frame, ConstPlane<u8> fusedLuma, Plane<i16> u,
                       Plane<i16> v, Brightening brightening) {
  const auto match =
      brightening == Brightening::kScale ? matchRow<scaleChannel> : matchRow<offsetChannel>;
  // Each row is written by one part only.
  parallelFor({0, u.height}, partsFor(u.size()), [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) {
      match(frame.luma.row(y), frame.u.row(y), frame.v.row(y), fusedLuma.row(y), u.row(y), v.row(y),
            u.width);
    }
  });
}

}  // namespace lowlux
