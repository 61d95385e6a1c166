// The multi-frame denoising engine: merges frames of one exposure into one clean frame. A context
// serves one thread at a time. No call throws; memory that runs out is kOutOfMemory.
//
// A capture (pipelines/align/reference_group.cc) makes these calls, which lead through control/:
//
//   GloamingCheckScene    analysis/   with a person: the background, to be aligned on its own
//   GloamingProcess       run_entry.cc checks, and fuse_frames.cc is the road; start there
//                         analysis/   the reference, the frames worth merging, the noise level
//                         motion/     a grid for each frame: where the reference's pixels lie in it
//                         ghosts/     a map for each frame: how far it agrees with the reference
//                         merge/      the mean of the frames, moved by grids and weighted by maps
//   GloamingPostProcess   finish/     denoises and sharpens what the merge left
//
// control/ decides, and two folders beside it do most of the work:
//
//   align/     for motion/. Its door is align_job.h: points/ chooses corners, tracking/ finds them
//              in a frame, models/ fits the motion, dense/ refines a region, grids/ hands it back.
//   denoise/   for finish/. modes/ has the denoisers and sharpeners, made of filters/, guided/ and
//              resample/. The tuning tables choose learned_filter, pyramid_denoise, chroma_guided
//              and detail_boost, in that order.
//
// With those tables no capture runs the other modes, the pre-filter, the refine or anything in 10
// bits. None ever runs threaded/, a sharpener with entries of its own (threaded/driver.h), or gives
// the guide mask a strength. The batch aligner always gets a scene mask and the per-frame one none,
// so no face has a model of its own.
//
// The calls below lend the context's threads to all this work. Whoever calls an operation of these
// folders by itself lends a pool with LentPool, or else new threads are started for each step.
#pragma once

#include <memory>

#include "gloaming/control/burst.h"
#include "gloaming/control/params.h"
#include "threadpool/thread_pool.h"

namespace lowlux::gloaming {

inline constexpr Result kNoThreads = 5;

struct GloamingContext;
struct GloamingDestroy {
  void operator()(GloamingContext* context) const;
};
using GloamingHandle = std::unique_ptr<GloamingContext, GloamingDestroy>;

const VersionInfo& GloamingGetVersion();

// The context takes its working memory from `memory`, and starts a pool of four threads; kNoThreads
// when it cannot. A failure leaves `out` as it was.
[[nodiscard]] Result GloamingCreate(MemoryManager* memory, GloamingHandle& out);
// With the caller's pool, unless that is null. It must outlive the context.
[[nodiscard]] Result GloamingCreateWithPool(MemoryManager* memory, GloamingHandle& out,
                                            ThreadPool* pool);
// A context that starts no thread, and gives the same pictures. It does all its work on the calling
// thread and in `pool`, which must outlive it and may be null.
[[nodiscard]] Result createOnOnePool(MemoryManager* memory, GloamingHandle& out, ThreadPool* pool);

// Looks in a grey image of the scene for a distinct region, which the next run then aligns on its
// own: the darker part with polarity 1, else the brighter. A flat image has none. kUnsupported for
// another format.
[[nodiscard]] Result GloamingCheckScene(GloamingContext& context, const ImageRecord& image,
                                        int polarity);

// Ranks, aligns and merges the frames into `output`, which may be one of them; with none, into the
// reference. Reports the reference and the valid rectangle in `params`. The pre-filter, when it is
// on, changes the frames. kInvalidArgument unless there are 2 to 12 frames, they and the output
// have one even size and one format, and that is NV12, NV21 or kP010Lsb.
//
// A first frame less than 100 pixels wide or high is just copied, however many there are. The
// output then takes its size and pitches, and must have room for that.
[[nodiscard]] Result GloamingProcess(GloamingContext& context, GloamingParams& params,
                                     GloamingFrameList frames, ImageRecord* output);

// Filters, denoises and sharpens one image in place, then drops what the last run left in the
// context. kUnsupported unless it is NV12, NV21 or P010; kInvalidArgument for an empty or odd size.
[[nodiscard]] Result GloamingPostProcess(GloamingContext& context, const GloamingParams& params,
                                         ImageRecord image);

}  // namespace lowlux::gloaming
