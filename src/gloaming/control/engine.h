// The multi-frame denoising engine: merges frames of one exposure into one clean frame. A context
// serves one thread at a time. No call throws; memory that runs out is kOutOfMemory.
#pragma once

#include <memory>
#include <span>

#include "base/image.h"
#include "gloaming/control/params.h"

namespace lowlux {

struct GloamingContext;
struct GloamingDestroy {
  void operator()(GloamingContext* context) const;
};
using GloamingHandle = std::unique_ptr<GloamingContext, GloamingDestroy>;

using GloamingFrameList = std::span<const ImageRecord>;

const VersionInfo& GloamingGetVersion();

// The context takes its working memory from `memory`. A failure leaves `out` as it was.
[[nodiscard]] Result GloamingCreate(MemoryManager* memory, GloamingHandle& out);

// Looks in a grey image of the frames' size for a distinct region, which the next run then aligns
// on its own: the darker part with polarity 1, else the brighter. A flat image has none.
// kUnsupported for another format.
[[nodiscard]] Result GloamingCheckScene(GloamingContext& context, const ImageRecord& image,
                                        int polarity);

// Ranks, aligns and merges the frames into `output`, which may be one of them, and reports the
// reference and the valid rectangle in `params`. kInvalidArgument unless there are 2 to 12 frames,
// they and the output have one even size and one format, and that is NV12, NV21 or P010. A first
// frame less than 100 pixels wide or high is just copied, however many there are.
[[nodiscard]] Result GloamingProcess(GloamingContext& context, GloamingParams& params,
                                     GloamingFrameList frames, const ImageRecord& output);

// Filters and denoises one image in place, then drops what the last run left in the context.
[[nodiscard]] Result GloamingPostProcess(GloamingContext& context, const GloamingParams& params,
                                         const ImageRecord& image);

}  // namespace lowlux
