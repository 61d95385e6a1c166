/*
 * Wraps gapless buffers in image records, with pitches and plane starts worked out from the
 * format's layout, and runs a converter on them. The buffers' lengths are not known here, so the
 * caller must provide room for all planes of the given size.
 */
#include "toolkit/convert/converters.h"

namespace lowlux::toolkit {
namespace {

ImageRecord packedImage(const u8* buffer, PixelFormat format, Size size) {
  const FormatLayout layout = *layoutOf(format);
  ImageRecord image{format, size.width, size.height, {}, {}};
  u8* next = const_cast<u8*>(buffer);  // a record has no read-only form
  for (int plane = 0; plane < layout.planes; ++plane) {
    image.ppu8Plane[plane] = next;
    image.i32Pitch[plane] = static_cast<int>(layout.rowBytes(plane, size.width));
    next += i64{image.i32Pitch[plane]} * layout.rows(plane, size.height);
  }
  return image;
}

ImgStatus convertPacked(const Converter& converter, const u8* src, u8* dst, Size size) {
  if (!src || !dst) return ImgErrNull;
  // The converter tests this again, but only after packedImage has computed with the size.
  if (!covers(size, converter.walk.smallest)) return ImgErrUnsupported;
  const ImageRecord from = packedImage(src, converter.from, size);
  ImageRecord to = packedImage(dst, converter.to, size);
  return converter(&from, &to);
}

}  // namespace

// Unlike ImgYuyvToI420 this accepts an odd height, and leaves the last row unwritten.
ImgStatus ImgYuyvToI420Packed(const u8* src, u8* dst, Size size) {
  return convertPacked({kYuyv, kI420, nullptr, kWholeBlocks}, src, dst, size);
}

ImgStatus ImgI420ToNv12Packed(const u8* src, u8* dst, Size size) {
  const ImgStatus status = convertPacked({kI420, kNv12, nullptr, kWholeBlocks}, src, dst, size);
  // The converter leaves out an odd last row or column, which has luma but no chroma.
  if (status == ImgOk && (size.width | size.height) % 2 != 0) std::copy_n(src, size.area(), dst);
  return status;
}

ImgStatus ImgSwapRb24Packed(const u8* src, u8* dst, Size size) {
  return convertPacked(ImgSwapRb24, src, dst, size);
}

}  // namespace lowlux::toolkit
