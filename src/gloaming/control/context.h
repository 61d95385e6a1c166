// What the engine keeps from one call to the next.
#pragma once

#include <array>
#include <vector>

#include "base/owned_plane.h"
#include "gloaming/control/params.h"
#include "threadpool/thread_pool.h"

namespace lowlux::gloaming {

// What one run uses up. Its constructor and destructor are GloamingCreateSubContext and
// GloamingFreeSubContext.
struct GloamingSubContext {
  OwnedPlane<u8> sceneMask;  // 0 or 255; empty when the scene check found no region
};

inline void GloamingResetSubContext(GloamingSubContext& subContext) { subContext = {}; }

struct GloamingContext {
  MemoryManager* memory = nullptr;

  // A task for one frame runs in the main pool and hands its bands to that frame's pool, which may
  // be the main pool again.
  ThreadPool* pool = nullptr;
  std::array<ThreadPool*, kGloamingMaxFrames> framePools{};
  std::vector<OwnedThreadPool> ownedPools;

  GloamingSubContext subContext;
  // From a run to the post-process, at a quarter of the size.
  OwnedPlane<u8> guideMask;
  OwnedPlane<u8> combinedMap;
};

inline void GloamingReleaseRunImages(GloamingContext& context) {
  GloamingResetSubContext(context.subContext);
  context.guideMask = {};
  context.combinedMap = {};
}

}  // namespace lowlux::gloaming
