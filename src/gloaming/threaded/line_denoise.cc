#include "gloaming/threaded/line_denoise.h"

#include "gloaming/threaded/blends.h"
#include "gloaming/threaded/directional_filter.h"
#include "gloaming/threaded/resampling.h"
#include "kernels/border.h"

namespace lowlux::gloaming {
namespace {

constexpr int kMargin = 2 * kLineRadius;

template <typename T>
OwnedPlane<T> reducedWithMargin(const StageContext& context, ConstPlane<T> src, int scale) {
  OwnedPlane<T> padded(context.memory,
                       {src.width / scale + 2 * kMargin, src.height / scale + 2 * kMargin});
  const Rect inner = interiorOf(padded.size(), kMargin);
  if (scale == 1) copyPlane(src, padded.crop(inner));
  if (scale == 2) Downsample2xThreaded(context, src, padded.crop(inner));
  if (scale == 4) Downscale4x4Threaded(context, src, padded.crop(inner));
  extendPlane(padded, inner, Border::kRepeat);
  return padded;
}

void enlargeInterior(const StageContext& context, ConstPlane<i16> padded, Plane<i16> dst,
                     int scale) {
  const ConstPlane<i16> inner = padded.crop(interiorOf(padded.size(), kMargin));
  if (scale == 1) copyPlane(inner, dst);
  if (scale == 2) Upsample2xThreaded10(context, inner, dst);
  if (scale == 4) Upsample4xParallel10(context, inner, dst);
}

template <typename Value, typename Guide>
void measureLines(const StageContext& context, ConstPlane<Value> values, ConstPlane<Guide> guide,
                  const LineDenoiseParams& params, LinePlanes lines) {
  const OwnedPlane<Value> small = reducedWithMargin<Value>(context, values, params.scale);
  const OwnedLinePlanes filtered(context.memory, small.size());
  if (static_cast<const void*>(guide.data) == values.data && guide.pitch == values.pitch) {
    DirectionalFilter<Value, Value>(context, small, small, params.noiseVariance, filtered);
  } else {
    const OwnedPlane<Guide> smallGuide = reducedWithMargin<Guide>(context, guide, params.scale);
    DirectionalFilter<Value, Guide>(context, small, smallGuide, params.noiseVariance, filtered);
  }
  enlargeInterior(context, filtered.weights, lines.weights, params.scale);
  enlargeInterior(context, filtered.means, lines.means, params.scale);
}

}  // namespace

template <typename Value, typename Guide>
Result denoiseAlongLines(const StageOptions& options, MemoryManager* memory, ThreadPool* pool,
                         ConstPlane<Value> values, ConstPlane<Guide> guide, Plane<Value> dst,
                         const LineDenoiseParams& params) {
  const bool isOff = params.noiseVariance <= 0;
  if (!isOff && params.scale != 1 && params.scale != 2 && params.scale != 4) return kUnsupported;
  const bool isKept = params.kept.weights.data && params.kept.means.data;
  const bool computes = params.compute || !isKept;
  if (isOff || (computes && std::min(values.width, values.height) < params.scale)) {
    copyPlane(values, dst);
    return kOk;
  }
  return reportingOutOfMemory([&] {
    const StageContext context(options, memory, pool);
    const auto own = isKept ? OwnedLinePlanes() : OwnedLinePlanes(memory, values.size());
    const LinePlanes lines = isKept ? params.kept : own;
    if (computes) measureLines<Value, Guide>(context, values, guide, params, lines);
    if constexpr (std::is_same_v<Value, u8>) {
      LevelBlendBands(context, values, lines, dst);
    } else {
      WeightedBlendBands(context, values, lines, dst);
    }
    return kOk;
  });
}

template Result denoiseAlongLines<u8, u8>(const StageOptions&, MemoryManager*, ThreadPool*,
                                          ConstPlane<u8>, ConstPlane<u8>, Plane<u8>,
                                          const LineDenoiseParams&);
template Result denoiseAlongLines<u8, u16>(const StageOptions&, MemoryManager*, ThreadPool*,
                                           ConstPlane<u8>, ConstPlane<u16>, Plane<u8>,
                                           const LineDenoiseParams&);
template Result denoiseAlongLines<i16, u8>(const StageOptions&, MemoryManager*, ThreadPool*,
                                           ConstPlane<i16>, ConstPlane<u8>, Plane<i16>,
                                           const LineDenoiseParams&);
template Result denoiseAlongLines<i16, u16>(const StageOptions&, MemoryManager*, ThreadPool*,
                                            ConstPlane<i16>, ConstPlane<u16>, Plane<i16>,
                                            const LineDenoiseParams&);
template Result denoiseAlongLines<i16, i16>(const StageOptions&, MemoryManager*, ThreadPool*,
                                            ConstPlane<i16>, ConstPlane<i16>, Plane<i16>,
                                            const LineDenoiseParams&);

}  // namespace lowlux::gloaming
