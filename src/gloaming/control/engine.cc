/*
 * Creates and destroys the engine's context and runs its entries on the context's thread pool,
 * turning a lack of memory into a result code. The context carries state between calls: a scene
 * check leaves a mask for the next run, and the post-process reads the guide mask and then
 * releases what is kept. A scene check meant for a later run must therefore follow the
 * post-process of the one before, or its mask is lost.
 */
#include "gloaming/control/engine.h"

#include "base/release.h"
#include "gloaming/control/analysis/scene_mask.h"
#include "gloaming/control/context.h"
#include "gloaming/control/finish/post_process.h"
#include "gloaming/control/run_entry.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {
namespace {

constexpr int kThreads = 4;

// An entry of the engine, for which the context's pool does all work in parts.
template <typename Work>
Result runOnPool(const GloamingContext& context, Work work) {
  // Named, so that it lives until the work has returned.
  const LentPool lent(context.pool);
  return reportingOutOfMemory(work);
}

}  // namespace

// An own pool goes with the context. A caller's pool is merely pointed to, so it must outlive the
// context.
void GloamingDestroy::operator()(GloamingContext* context) const { delete context; }

const VersionInfo& GloamingGetVersion() {
  static constexpr VersionInfo kVersion{.major = 2,
                                        .minor = 2,
                                        .build = 12523,
                                        .revision = 159,
                                        .version = LOWLUX_MAKER "_Gloaming_2.2.0.159",
                                        .buildDate = "11/04/2022",
                                        .legalNotice = LOWLUX_LEGAL_NOTICE};
  return kVersion;
}

Result GloamingCreate(MemoryManager* memory, GloamingHandle& out) {
  return GloamingCreateWithPool(memory, out, nullptr);
}

Result GloamingCreateWithPool(MemoryManager* memory, GloamingHandle& out, ThreadPool* pool) {
  if (pool) return createOnOnePool(memory, out, pool);
  return reportingOutOfMemory([&] {
    OwnedThreadPool own = ThreadPool_Create(kThreads);
    if (!own) return kNoThreads;
    const Result result = createOnOnePool(memory, out, own.get());
    // The context takes ownership only once it exists. If creation fails, `own` still holds the
    // pool and ends it on return.
    if (result == kOk) out->ownPool = std::move(own);
    return result;
  });
}

Result createOnOnePool(MemoryManager* memory, GloamingHandle& out, ThreadPool* pool) {
  return reportingOutOfMemory([&] {
    GloamingHandle context(new GloamingContext);
    context->memory = memory;
    context->pool = pool;
    // Assigned last, so a failed creation leaves the caller's handle as it was.
    out = std::move(context);
    return kOk;
  });
}

Result GloamingCheckScene(GloamingContext& context, const ImageRecord& image, int polarity) {
  if (image.u32Format != kGray8) return kUnsupported;
  // Dropped before the work starts, so a check that runs out of memory leaves no mask of an
  // earlier scene. An image of an unsupported format returns above and keeps the old mask.
  GloamingResetSubContext(context.subContext);
  return runOnPool(context, [&] {
    context.subContext.sceneMask = findSceneMask(context.memory, lumaOf(image), polarity);
    return kOk;
  });
}

Result GloamingProcess(GloamingContext& context, GloamingParams& params, GloamingFrameList frames,
                       ImageRecord* output) {
  return runOnPool(context,
                   [&] { return GloamingProcessChecked(context, params, frames, output); });
}

Result GloamingPostProcess(GloamingContext& context, const GloamingParams& params,
                           ImageRecord image) {
  const Result result = runOnPool(
      context, [&] { return postProcess(context.memory, params, context.guideMask, image); });
  // Runs after a failure as well, so a second call without a new run finds the guide mask empty.
  GloamingReleaseRunImages(context);
  return result;
}

}  // namespace lowlux::gloaming
