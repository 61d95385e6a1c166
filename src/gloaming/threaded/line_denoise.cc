/*
 * Shrinks the values and the guide with a margin round them, filters the small copies, and
 * enlarges the weights and means to full size for the blend. The results travel through `lines`,
 * which point either at the caller's kept planes or at planes of this call. `dst` is written last,
 * when the filter has finished reading, which is why it may be `values`.
 */
#include "gloaming/threaded/line_denoise.h"

#include "gloaming/threaded/blends.h"
#include "gloaming/threaded/directional_filter.h"
#include "gloaming/threaded/resampling.h"
#include "kernels/border.h"

namespace lowlux::gloaming {
namespace {

// Each of the filter's two passes leaves a frame of 4 unwritten, and the second reads into that of
// the first.
constexpr int kMargin = 2 * kLineRadius;

template <typename T>
OwnedPlane<T> reducedWithMargin(MemoryManager* memory, ConstPlane<T> src, int scale) {
  // At scale 2 a plane of 101 x 60 becomes 50 x 30, or 66 x 46 with the margin.
  OwnedPlane<T> padded(memory, {src.width / scale + 2 * kMargin, src.height / scale + 2 * kMargin});
  const Rect inner = interiorOf(padded.size(), kMargin);
  if (scale == 1) copyPlane(src, padded.crop(inner));
  if (scale == 2) Downsample2xThreaded(src, padded.crop(inner));
  if (scale == 4) Downscale4x4Threaded(src, padded.crop(inner));
  // This has to follow the copy, since it repeats the edge samples outward.
  extendPlane(padded, inner, Border::kRepeat);
  return padded;
}

void enlargeInterior(ConstPlane<i16> padded, Plane<i16> dst, int scale) {
  const ConstPlane<i16> inner = padded.crop(interiorOf(padded.size(), kMargin));
  if (scale == 1) copyPlane(inner, dst);
  if (scale == 2) Upsample2xThreaded10(inner, dst);
  if (scale == 4) Upsample4xParallel10(inner, dst);
}

template <typename Value, typename Guide>
void measureLines(MemoryManager* memory, ConstPlane<Value> values, ConstPlane<Guide> guide,
                  const LineDenoiseParams& params, LinePlanes lines) {
  const OwnedPlane<Value> small = reducedWithMargin<Value>(memory, values, params.scale);
  OwnedLinePlanes filtered(memory, small.size());
  // A guide that is the value plane itself needs no second reduced copy. This branch compiles for
  // each pair of types, so the filter must also exist for i16 values with an i16 guide.
  if (static_cast<const void*>(guide.data) == values.data && guide.pitch == values.pitch) {
    DirectionalFilter<Value, Value>(memory, small, small, params.noiseVariance, filtered);
  } else {
    const OwnedPlane<Guide> smallGuide = reducedWithMargin<Guide>(memory, guide, params.scale);
    DirectionalFilter<Value, Guide>(memory, small, smallGuide, params.noiseVariance, filtered);
  }
  enlargeInterior(filtered.weights, lines.weights, params.scale);
  enlargeInterior(filtered.means, lines.means, params.scale);
}

}  // namespace

template <typename Value, typename Guide>
Result denoiseAlongLines(MemoryManager* memory, ConstPlane<Value> values, ConstPlane<Guide> guide,
                         Plane<Value> dst, const LineDenoiseParams& params) {
  const bool isOff = params.noiseVariance <= 0;
  // A variance of 0 or less skips this test. NaN is not <= 0, so it goes on to the filter.
  if (!isOff && params.scale != 1 && params.scale != 2 && params.scale != 4) return kUnsupported;
  const bool isKept = params.kept.weights.data && params.kept.means.data;
  const bool computes = params.compute || !isKept;
  // A side below the scale would shrink to 0 and leave the margin nothing to repeat. When kept
  // results stand in, nothing is reduced and the size does not matter. Kept planes are not written
  // on this path.
  if (isOff || (computes && std::min(values.width, values.height) < params.scale)) {
    copyPlane(values, dst);
    return kOk;
  }
  return reportingOutOfMemory([&] {
    // `own` has to live as long as `lines`, which may point into it.
    auto own = isKept ? OwnedLinePlanes() : OwnedLinePlanes(memory, values.size());
    const LinePlanes lines = isKept ? params.kept : own;
    // If this is skipped the guide is not read, and the kept planes must already hold full-size
    // weights and means.
    if (computes) measureLines<Value, Guide>(memory, values, guide, params, lines);
    if constexpr (std::is_same_v<Value, u8>) {
      LevelBlendBands(values, lines, dst);
    } else {
      WeightedBlendBands(values, lines, dst);
    }
    return kOk;
  });
}

template Result denoiseAlongLines<u8, u8>(MemoryManager*, ConstPlane<u8>, ConstPlane<u8>, Plane<u8>,
                                          const LineDenoiseParams&);
template Result denoiseAlongLines<u8, u16>(MemoryManager*, ConstPlane<u8>, ConstPlane<u16>,
                                           Plane<u8>, const LineDenoiseParams&);
template Result denoiseAlongLines<i16, u8>(MemoryManager*, ConstPlane<i16>, ConstPlane<u8>,
                                           Plane<i16>, const LineDenoiseParams&);
template Result denoiseAlongLines<i16, u16>(MemoryManager*, ConstPlane<i16>, ConstPlane<u16>,
                                            Plane<i16>, const LineDenoiseParams&);
template Result denoiseAlongLines<i16, i16>(MemoryManager*, ConstPlane<i16>, ConstPlane<i16>,
                                            Plane<i16>, const LineDenoiseParams&);

}  // namespace lowlux::gloaming
