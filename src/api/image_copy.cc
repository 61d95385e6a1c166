/*
 * Copies pixels plane by plane between two records of one format and size whose pitches may
 * differ. checkPair stands before every write. CopyImageByFormat first settles the destination's
 * pitches and then hands over to copyKeepingPitches, which checks the pair again with the pitches
 * now in force.
 */
#include "api/image_copy.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "api/formats.h"
#include "base/image.h"

namespace lowlux {
namespace {

bool isWhole(const ImageRecord& image) {
  const FormatLayout layout = storedLayoutOf(image.u32Format);
  for (int plane = 0; plane < layout.planes; ++plane) {
    // With a shorter pitch, rows would overlap and the last one could run past its plane.
    if (image.i32Pitch[plane] < layout.rowBytes(plane, image.i32Width)) return false;
  }
  return image.i32Width >= 0 && hasAllPlanes(image);
}

Result checkPair(const ImageRecord& src, ImageRecord dst) {
  if (src.u32Format != dst.u32Format || sizeOf(src) != sizeOf(dst)) return kInvalidArgument;
  if (!src.ppu8Plane[0] || !dst.ppu8Plane[0]) return kInvalidArgument;
  // The order decides the error: a missing first plane is kInvalidArgument even in a format that
  // cannot be copied.
  if (GetImageDataSize(src) < 1) return kUnsupported;
  if (GetImageDataSize(dst) < 1) return kInvalidArgument;
  return isWhole(src) && isWhole(dst) ? kOk : kInvalidArgument;
}

// Of an odd-height I422V image, half of the last chroma row counts.
i64 copiedBytes(const ImageRecord& image, int plane) {
  if (image.u32Format != kI422V || plane == 0) return planeBytes(image, plane);
  // A height of 5 and a pitch of 100 give 250 bytes, two and a half rows.
  return i64{image.i32Height} * image.i32Pitch[plane] / 2;
}

}  // namespace

Result copyKeepingPitches(const ImageRecord& src, ImageRecord dst) {
  if (const Result result = checkPair(src, dst); result != kOk) return result;
  const FormatLayout layout = storedLayoutOf(src.u32Format);
  for (int plane = 0; plane < layout.planes; ++plane) {
    const ConstPlane<u8> from = bytePlaneOf(src, plane, layout);
    const Plane<u8> to = bytePlaneOf(dst, plane, layout);
    i64 left = copiedBytes(src, plane);
    // Counts down in source pitches, padding included. With 250 bytes left, a pitch of 100 and
    // rows of 80, the turns copy 80, 80 and 50 bytes. A pitch of 0 makes the count 0, so the loop
    // does not start.
    for (int y = 0; left > 0; ++y, left -= from.pitch) {
      // The output may be one of the frames, so the rows may be the same.
      std::memmove(to.row(y), from.row(y), std::min<i64>({from.width, to.width, left}));
    }
  }
  return kOk;
}

Result CopyImageByFormat(const ImageRecord& src, ImageRecord& dst) {
  const Result result = checkPair(src, dst);
  if (result == kInvalidArgument) return result;
  const int planes = storedLayoutOf(src.u32Format).planes;
  // Compares only the planes in use: source pitches of 4096 fit destination pitches of 4160, but
  // not 4032. Without planes the comparison holds trivially.
  const bool hasRoom =
      std::equal(src.i32Pitch, src.i32Pitch + planes, dst.i32Pitch, std::less_equal{});
  if (hasRoom) std::memmove(dst.i32Pitch, src.i32Pitch, sizeof dst.i32Pitch);
  return copyKeepingPitches(src, dst);
}

}  // namespace lowlux
