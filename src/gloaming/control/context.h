// What the engine keeps from one call to the next.
#pragma once

#include "base/owned_plane.h"
#include "gloaming/control/params.h"
#include "threadpool/thread_pool.h"

namespace lowlux::gloaming {

// What a scene check leaves for the next run, which uses it up.
struct GloamingSubContext {
  OwnedPlane<u8> sceneMask;  // 0 or 255; empty when the scene check found no region
};

inline void GloamingResetSubContext(GloamingSubContext& subContext) { subContext = {}; }

struct GloamingContext {
  MemoryManager* memory = nullptr;
  ThreadPool* pool = nullptr;  // each call of the engine lends it to all its work; or null
  OwnedThreadPool ownPool;     // unless the caller has one

  GloamingSubContext subContext;
  // What a run leaves, at a quarter of the size, until the post-process has ended.
  OwnedPlane<u8> guideMask;
  OwnedPlane<u8> combinedMap;
};

inline void GloamingReleaseRunImages(GloamingContext& context) {
  GloamingResetSubContext(context.subContext);
  context.guideMask = {};
  context.combinedMap = {};
}

}  // namespace lowlux::gloaming
