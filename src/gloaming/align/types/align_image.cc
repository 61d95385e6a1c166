/*
 * Checks the size and format of an image, rounds the sides up to even unless it is grey, and
 * settles the pitches before allocateImage makes the planes.
 */
#include "gloaming/align/types/align_image.h"

#include "gloaming/image_block.h"

namespace lowlux::gloaming::align {

Result AlignImageAlloc(MemoryManager* memory, Size size, PixelFormat format, Image& image,
                       int pitch, int chromaPitch) {
  if (Rect::of(size).empty()) return kInvalidArgument;
  if (!isAmong(format, {kGray8, kI420, kI422H, kI444, kNv12, kNv21, kNv16, kNv61, kYuyv, kUyvy})) {
    return kUnsupported;
  }
  if (format != kGray8) size = {AlignUp(size.width, 2), AlignUp(size.height, 2)};
  const FormatLayout layout = engineLayoutOf(format);
  const auto usualPitch = [&](int plane) {
    return roundUp(layout.rowBytes(plane, size.width), kPitchAlignment);
  };
  const i64 luma = pitch != 0 ? pitch : usualPitch(0);
  i64 chroma = chromaPitch;
  // A chroma pitch given for kI444 is set aside for the derived one; in the other formats a given
  // one stands.
  if (chroma == 0 || format == kI444) chroma = layout.chromaStepX == 1 ? luma : usualPitch(1);
  return allocateImage(memory, size, format, {luma, chroma, chroma}, image);
}

}  // namespace lowlux::gloaming::align
