#include "gloaming/control/engine.h"

#include "base/release.h"
#include "gloaming/control/analysis/scene_mask.h"
#include "gloaming/control/context.h"
#include "gloaming/control/finish/post_process.h"
#include "gloaming/control/run_entry.h"

namespace lowlux::gloaming {
namespace {

constexpr int kMainThreads = 4;
constexpr int kThreadsPerFrame = 2;

GloamingHandle newContext(MemoryManager* memory) {
  GloamingHandle context(new GloamingContext);
  context->memory = memory;
  return context;
}

ThreadPool* startPool(GloamingContext& context, int threads) {
  return context.ownedPools.emplace_back(ThreadPool_Create(threads)).get();
}

}  // namespace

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
  return reportingOutOfMemory([&] {
    GloamingHandle context = newContext(memory);
    context->pool = pool ? pool : startPool(*context, kMainThreads);
    if (!context->pool) return kNoThreads;
    for (ThreadPool*& framePool : context->framePools) {
      framePool = startPool(*context, kThreadsPerFrame);
      if (!framePool) return kNoThreads;
    }
    out = std::move(context);
    return kOk;
  });
}

Result createOnOnePool(MemoryManager* memory, GloamingHandle& out, ThreadPool* pool) {
  return reportingOutOfMemory([&] {
    GloamingHandle context = newContext(memory);
    context->pool = pool ? pool : context->ownedPools.emplace_back(poolWithoutWorkers()).get();
    context->framePools.fill(context->pool);
    out = std::move(context);
    return kOk;
  });
}

Result GloamingCheckScene(GloamingContext& context, const ImageRecord& image, int polarity) {
  if (image.u32Format != kGray8) return kUnsupported;
  GloamingResetSubContext(context.subContext);
  return reportingOutOfMemory([&] {
    context.subContext.sceneMask = findSceneMask(context.memory, lumaOf(image), polarity);
    return kOk;
  });
}

Result GloamingProcess(GloamingContext& context, GloamingParams& params, GloamingFrameList frames,
                       ImageRecord* output) {
  return reportingOutOfMemory(
      [&] { return GloamingProcessChecked(context, params, frames, output); });
}

Result GloamingPostProcess(GloamingContext& context, const GloamingParams& params,
                           const ImageRecord& image) {
  const Result result = reportingOutOfMemory(
      [&] { return postProcess(context.memory, context.pool, params, context.guideMask, image); });
  GloamingReleaseRunImages(context);
  return result;
}

}  // namespace lowlux::gloaming
