// ImageRecord, the descriptor that callers and engines exchange: views of its planes, images that
// own their pixels, and copies. A function writes the pixels of an image that it takes by value or
// by a plain pointer, and only reads those that it takes by const& or const*.
#pragma once

#include <array>
#include <optional>

#include "base/memory/buffer.h"
#include "base/pixel_format.h"
#include "base/plane.h"
#include "base/result.h"
#include "lowlux.h"

namespace lowlux {

constexpr Size sizeOf(const ImageRecord& image) { return {image.i32Width, image.i32Height}; }

// The same pixels as an image of another size, which must fit the planes.
constexpr ImageRecord withSize(ImageRecord image, Size size) {
  image.i32Width = size.width;
  image.i32Height = size.height;
  return image;
}

// One plane of an image of any format; that of a constant image can only be read. A plane of chroma
// pairs is two samples wide per pair; of an odd-sized image it includes the last pair as far as the
// pitch holds it.
Plane<u8> bytePlaneOf(ImageRecord& image, int index);
Plane<u8> bytePlaneOf(ImageRecord& image, int index, const FormatLayout& layout);
ConstPlane<u8> bytePlaneOf(const ImageRecord& image, int index, const FormatLayout& layout);

template <typename T = u8>
Plane<T> planeOf(ImageRecord& image, int index) {
  constexpr int kBytes = sizeof(T);
  const Plane<u8> bytes = bytePlaneOf(image, index);
  return {reinterpret_cast<T*>(bytes.data), bytes.width / kBytes, bytes.height,
          bytes.pitch / kBytes};
}
template <typename T = u8>
ConstPlane<T> planeOf(const ImageRecord& image, int index) {
  return planeOf<T>(const_cast<ImageRecord&>(image), index);
}

inline Plane<u8> lumaOf(ImageRecord& image) { return planeOf(image, 0); }
inline ConstPlane<u8> lumaOf(const ImageRecord& image) { return planeOf(image, 0); }
inline Plane<u8> chromaOf(ImageRecord& image) { return planeOf(image, 1); }
inline ConstPlane<u8> chromaOf(const ImageRecord& image) { return planeOf(image, 1); }

// A plane as a grey image.
// Also: PlaneRecordAsImage.
constexpr ImageRecord grayImageOf(Plane<u8> plane) {
  return {kGray8, plane.width, plane.height, {plane.data}, {plane.pitch}};
}

// The same for a plane that is only read. The record itself would allow writing, so pass it only as
// a source.
constexpr ImageRecord readOnlyGrayImageOf(ConstPlane<u8> plane) {
  return grayImageOf({const_cast<u8*>(plane.data), plane.width, plane.height, plane.pitch});
}

// An image with its pixels, all planes in one block.
struct Image {
  ImageRecord record{};
  Buffer<u8> pixels;
};

namespace wicken {

// layoutOf as the operations below and imageCopyShifted take it: nothing for a format that they
// refuse, and room for 2 bytes a pixel, or 6 when grey, in raw formats, however they are packed.
std::optional<FormatLayout> imageLayoutOf(PixelFormat format);

// Sets format, size and pitches (multiples of 4) and gives each plane's rows. kUnsupported for a
// format without layout, kInvalidArgument for a negative size or a pitch beyond 32 bits.
[[nodiscard]] Result imageLayout(ImageRecord& image, Size size, PixelFormat format,
                                 std::array<int, 3>& planeRows);

// An uncleared image; nothing when imageLayout refuses. Throws std::bad_alloc.
std::optional<Image> imageCreate(MemoryManager* memory, Size size, PixelFormat format);

// Copies between rectangles of one size, chroma pairs whole. kInvalidArgument when the formats
// or sizes differ or a rectangle leaves its image; kUnsupported writes nothing.
[[nodiscard]] Result imageCopyRegion(const ImageRecord& src, const Rect& srcRect, ImageRecord dst,
                                     const Rect& dstRect);
[[nodiscard]] Result imageCopy(const ImageRecord& src, ImageRecord dst);

}  // namespace wicken
}  // namespace lowlux
