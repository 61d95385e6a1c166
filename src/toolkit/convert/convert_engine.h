// Runs the most used converters in bands on four threads. An engine serves one call at a time.
#pragma once

#include "base/image.h"
#include "toolkit/online_pool.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

struct ImgConvertEngine : OnlinePool {
  using OnlinePool::OnlinePool;
};

// Null when threads or memory cannot be had.
std::unique_ptr<ImgConvertEngine> ImgConvertCreate();
// The same as letting the engine go out of scope; ImgErrNull when there is none.
ImgStatus ImgConvertDestroy(std::unique_ptr<ImgConvertEngine> engine);

// The number, 0 to 45, under which the engine knows this pair of formats; or -1.
int ImgConvertSlotOf(const ImageRecord* src, const ImageRecord* dst);

// Writes and returns the same as the slot's converter. Without `alpha` a destination is opaque.
ImgStatus ImgConvertProcess(const ImgConvertEngine* engine, const ImageRecord* src,
                            ImageRecord* dst, const u8* alpha = nullptr);

}  // namespace lowlux::toolkit
