/*
 * Runs a half-pixel resize as bands of rows on the engine's pool. ImgResizeProcess allocates one
 * scratch with a slice for each thread and calls ImgResizeBand for each band, which checks the
 * arguments, chooses the kernel by format and mode and runs it. The engine itself holds only the
 * pool.
 */
#include "toolkit/resize/resize_engine.h"

#include <atomic>

#include "threadpool/row_bands.h"
#include "toolkit/resize/half_pixel.h"

namespace lowlux::toolkit {
namespace {

constexpr Size kSmallest{3, 3};

ImgResizeBandKernel* kernelFor(PixelFormat format, int mode) {
  const bool nearest = mode == kResizeNearest;
  if (format == kGray8) return nearest ? ImgResizePlaneNearestBand : ImgResizePlaneBand;
  if (format == kNv21) return nearest ? ImgResizeNv21NearestBand : ImgResizeNv21Band;
  return nullptr;
}

}  // namespace

std::unique_ptr<ImgResizeEngine> ImgResizeCreate(ThreadPool* pool) {
  return createEngine<ImgResizeEngine>(pool, 0);
}

// The engine is taken by value, so it is destroyed when the call ends.
ImgStatus ImgResizeDestroy(std::unique_ptr<ImgResizeEngine> engine) {
  return engine ? ImgOk : ImgErrNull;
}

ImgStatus ImgResizeProcess(const ImgResizeEngine* engine, const ImageRecord* src, ImageRecord* dst,
                           int mode) try {
  if (!engine || !src || !dst) return ImgErrNull;
  if (!covers(sizeOf(*src), kSmallest) || !covers(sizeOf(*dst), kSmallest)) {
    return ImgErrUnsupported;
  }
  const i64 bandBytes = halfPixelScratchBytes(dst->i32Width);
  // The band number picks the slice, so bands that run at once do not share memory. Four threads
  // and a width of 1000 take 4 * 12000 bytes.
  Buffer<u8> scratch(nullptr, engine->threads() * bandBytes);
  std::atomic<ImgStatus> status = ImgOk;  // the same from every band
  const LentPool lent(engine->pool());
  runRowBands(dst->i32Height, engine->threads(), [&](int band, Range rows) {
    status =
        ImgResizeBand(Scratch(scratch).subspan(band * bandBytes, bandBytes), src, dst, mode, rows);
  });
  return status;
} catch (const std::bad_alloc&) {
  return ImgErrNoMemory;
}

ImgStatus ImgResizeBand(Scratch scratch, const ImageRecord* src, ImageRecord* dst, int mode,
                        Range rows) try {
  if (!src || !dst) return ImgErrNull;
  ImgResizeBandKernel* const kernel = kernelFor(src->u32Format, mode);
  // The height itself is allowed because the end of a range is exclusive.
  const auto isRow = [&](int y) { return 0 <= y && y <= dst->i32Height; };
  if (!kernel || dst->u32Format != src->u32Format || !covers(sizeOf(*dst), kSmallest) ||
      src->i32Height < kSmallest.height || !isRow(rows.begin) || !isRow(rows.end)) {
    return ImgErrUnsupported;
  }
  const i64 bytes = halfPixelScratchBytes(dst->i32Width);
  // Only a null scratch is replaced from the heap; one that is present but too short is refused.
  if (!scratch.data()) {
    Buffer<u8> own(nullptr, bytes);
    return kernel(own, src, dst, rows);
  }
  return std::ssize(scratch) < bytes ? ImgErrUnsupported : kernel(scratch, src, dst, rows);
} catch (const std::bad_alloc&) {
  return ImgErrNoMemory;
}

}  // namespace lowlux::toolkit
