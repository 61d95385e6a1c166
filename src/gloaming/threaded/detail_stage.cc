/*
 * Extracts the detail of `src` into a plane of its own, denoises it there in place with `src` as
 * the guide, and adds it to `dst` last. That order lets both be one picture, and a failure leaves
 * `dst` unchanged.
 */
#include "gloaming/threaded/detail_stage.h"

#include "gloaming/threaded/detail_layers.h"
#include "gloaming/threaded/line_denoise.h"

namespace lowlux::gloaming {

template <typename T>
Result DetailTransfer(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, LevelBoost boost) {
  // At this scale a picture with a side under 4 has its detail added undenoised.
  constexpr LineDenoiseParams kDenoising{.scale = 4, .noiseVariance = 20};
  if (!src.data || !dst.data) return kInvalidArgument;
  if (boost.gain < 1 || src.empty()) return kOk;
  return reportingOutOfMemory([&] {
    OwnedPlane<i16> detail(memory, src.size());
    DetailExtractBands<T>(memory, src, detail);
    const Result result = denoiseAlongLines<i16, T>(memory, detail, src, detail, kDenoising);
    if (result == kOk) DetailAddBack(detail, dst, boost);
    return result;
  });
}

template Result DetailTransfer(MemoryManager*, ConstPlane<u8>, Plane<u8>, LevelBoost);
template Result DetailTransfer(MemoryManager*, ConstPlane<u16>, Plane<u16>, LevelBoost);

}  // namespace lowlux::gloaming
