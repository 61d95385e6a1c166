#include "gloaming/align/types/align_image.h"

namespace lowlux::gloaming::align {
namespace {

constexpr PixelFormat kNv61 = 0x804;  // as kNv16, with V before U

struct Shape {
  PixelFormat format;
  int planes;
  int bytesPerPixel;  // in the first plane
  int chromaStepX;    // bytes of a luma row per byte of a chroma row
  int chromaStepY;
};

constexpr Shape kShapes[] = {
    {kGray8, 1, 1, 1, 1}, {kI420, 3, 1, 2, 2}, {kI422H, 3, 1, 2, 1}, {kI444, 3, 1, 1, 1},
    {kNv12, 2, 1, 1, 2},  {kNv21, 2, 1, 1, 2}, {kNv16, 2, 1, 1, 1},  {kNv61, 2, 1, 1, 1},
    {kYuyv, 1, 2, 1, 1},  {kUyvy, 1, 2, 1, 1},
};

}  // namespace

Result AlignImageAlloc(MemoryManager* memory, Size size, PixelFormat format, Image& image,
                       int pitch, int chromaPitch) {
  if (Rect::of(size).empty()) return kInvalidArgument;
  const Shape* shape = std::ranges::find(kShapes, format, &Shape::format);
  if (shape == std::end(kShapes)) return kUnsupported;
  if (format != kGray8) size = {AlignUp(size.width, 2), AlignUp(size.height, 2)};

  const int rowBytes = size.width * shape->bytesPerPixel;
  const int chromaRowBytes = size.width / shape->chromaStepX;
  if (pitch == 0) pitch = AlignUp(rowBytes, 4);
  if (chromaPitch == 0 || format == kI444) {
    chromaPitch = shape->chromaStepX == 1 ? pitch : AlignUp(chromaRowBytes, 4);
  }
  if (pitch < rowBytes || chromaPitch < chromaRowBytes) return kInvalidArgument;

  const i64 lumaBytes = i64{pitch} * size.height;
  const i64 chromaBytes = i64{chromaPitch} * (size.height / shape->chromaStepY);
  return reportingOutOfMemory([&] {
    image.pixels = Buffer<u8>(memory, lumaBytes + (shape->planes - 1) * chromaBytes);
    image.record = {format, size.width, size.height, {image.pixels.data()}, {pitch}};
    for (int plane = 1; plane < shape->planes; ++plane) {
      image.record.ppu8Plane[plane] = image.pixels.data() + lumaBytes + (plane - 1) * chromaBytes;
      image.record.i32Pitch[plane] = chromaPitch;
    }
    return kOk;
  });
}

}  // namespace lowlux::gloaming::align
