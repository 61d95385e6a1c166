#include "api/image_copy.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "api/formats.h"
#include "base/image.h"

namespace lowlux {
namespace {

Result checkPair(const ImageRecord& src, const ImageRecord& dst) {
  if (src.u32Format != dst.u32Format || sizeOf(src) != sizeOf(dst)) return kInvalidArgument;
  if (!src.ppu8Plane[0] || !dst.ppu8Plane[0]) return kInvalidArgument;
  if (GetImageDataSize(src) < 1) return kUnsupported;
  if (GetImageDataSize(dst) < 1) return kInvalidArgument;
  return hasAllPlanes(src) && hasAllPlanes(dst) ? kOk : kInvalidArgument;
}

bool rowsFitPitches(const ImageRecord& image, const FormatLayout& layout) {
  for (int plane = 0; plane < layout.planes; ++plane) {
    if (image.i32Pitch[plane] < layout.rowBytes(plane, image.i32Width)) return false;
  }
  return true;
}

// Of an odd-height I422V image, half of the last chroma row counts.
i64 copiedBytes(const ImageRecord& image, int plane) {
  if (image.u32Format != kI422V || plane == 0) return planeBytes(image, plane);
  return i64{image.i32Height} * image.i32Pitch[plane] / 2;
}

}  // namespace

// Both copies use memmove, because the output may be one of the frames.
Result copyKeepingPitches(const ImageRecord& src, const ImageRecord& dst) {
  if (const Result result = checkPair(src, dst); result != kOk) return result;
  const FormatLayout layout = storedLayoutOf(src.u32Format);
  if (!rowsFitPitches(dst, layout)) return kInvalidArgument;

  for (int plane = 0; plane < layout.planes; ++plane) {
    const i64 srcPitch = src.i32Pitch[plane];
    const i64 dstPitch = dst.i32Pitch[plane];
    for (int y = 0; y < layout.rows(plane, src.i32Height); ++y) {
      std::memmove(dst.ppu8Plane[plane] + y * dstPitch, src.ppu8Plane[plane] + y * srcPitch,
                   std::min(srcPitch, dstPitch));
    }
  }
  return kOk;
}

Result CopyImageByFormat(const ImageRecord& src, ImageRecord& dst) {
  const Result result = checkPair(src, dst);
  if (result == kInvalidArgument) return result;
  const int planes = storedLayoutOf(src.u32Format).planes;
  const bool hasRoom =
      std::equal(src.i32Pitch, src.i32Pitch + planes, dst.i32Pitch, std::less_equal{});
  if (!hasRoom) return copyKeepingPitches(src, dst);

  std::memmove(dst.i32Pitch, src.i32Pitch, sizeof dst.i32Pitch);
  if (result != kOk) return result;
  for (int plane = 0; plane < planes; ++plane) {
    std::memmove(dst.ppu8Plane[plane], src.ppu8Plane[plane], copiedBytes(src, plane));
  }
  return kOk;
}

}  // namespace lowlux
