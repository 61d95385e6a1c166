// The half-pixel resizes of grey and NV21 images in bands on a task pool, with the same bytes. An
// engine serves one call at a time.
#pragma once

#include "base/image.h"
#include "toolkit/online_pool.h"
#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// Any other mode is bilinear.
inline constexpr int kResizeNearest = 2;

struct ImgResizeEngine : OnlinePool {
  using OnlinePool::OnlinePool;
};

// On `pool`, which must outlive the engine, or for null on one of its own with a thread for each
// processor. Null when threads or memory cannot be had.
std::unique_ptr<ImgResizeEngine> ImgResizeCreate(ThreadPool* pool);
// The same as letting the engine go out of scope; ImgErrNull when there is none.
ImgStatus ImgResizeDestroy(std::unique_ptr<ImgResizeEngine> engine);

// Both images have one format and sides of at least 3.
ImgStatus ImgResizeProcess(const ImgResizeEngine* engine, const ImageRecord* src, ImageRecord* dst,
                           int mode);

// One band on the calling thread. Without a scratch it takes one from the heap.
ImgStatus ImgResizeBand(Scratch scratch, const ImageRecord* src, ImageRecord* dst, int mode,
                        Range rows);

}  // namespace lowlux::toolkit
