#include "gloaming/threaded/detail_stage.h"

#include "gloaming/threaded/detail_layers.h"
#include "gloaming/threaded/line_denoise.h"

namespace lowlux::gloaming {

template <typename T>
Result DetailTransfer(const StageOptions& options, MemoryManager* memory, ThreadPool* pool,
                      ConstPlane<T> src, Plane<T> dst, LevelBoost boost) {
  constexpr LineDenoiseParams kDenoising{.scale = 4, .noiseVariance = 20};
  if (!src.data || !dst.data) return kInvalidArgument;
  if (boost.gain < 1 || src.empty()) return kOk;
  return reportingOutOfMemory([&] {
    const StageContext context(options, memory, pool);
    const OwnedPlane<i16> detail(memory, src.size());
    DetailExtractBands<T>(context, src, detail);
    const Result result =
        denoiseAlongLines<i16, T>(options, memory, pool, detail, src, detail, kDenoising);
    if (result == kOk) DetailAddBack(context, detail, dst, boost);
    return result;
  });
}

template Result DetailTransfer(const StageOptions&, MemoryManager*, ThreadPool*, ConstPlane<u8>,
                               Plane<u8>, LevelBoost);
template Result DetailTransfer(const StageOptions&, MemoryManager*, ThreadPool*, ConstPlane<u16>,
                               Plane<u16>, LevelBoost);

}  // namespace lowlux::gloaming
