/*
 * Turns image records into byte views of their planes, and lays out, allocates and copies images.
 * The views and the copies go through regionOf, which converts pixel rectangles to bytes. Creation
 * first has imageLayout compute pitches and rows, then places the planes one after another in a
 * single buffer.
 */
#include "base/image.h"

#include <algorithm>
#include <climits>

#include "base/plane_ops.h"

namespace lowlux {
namespace {

constexpr int kPitchAlignment = 4;

// Takes the record by value, so it also serves constant images; the callers restore constness in
// their return type.
Plane<u8> regionOf(ImageRecord image, const FormatLayout& layout, int index, const Rect& rect) {
  const int pitch = image.i32Pitch[index];
  i64 left = layout.rowBytes(index, rect.left);
  i64 width = layout.rowBytes(index, rect.width());
  // Widens to whole chroma pairs. With 2-byte pairs, a left of 5 becomes 4 and a width of 5
  // becomes 6, unless the pitch leaves room for less.
  if (layout.planes == 2 && index == 1) {
    const int pairBytes = 2 * layout.bytesPerPixel();
    left = roundDown(left, pairBytes);
    width = std::min(roundUp(width, pairBytes), pitch - left);
  }
  return {image.ppu8Plane[index] + i64{layout.rows(index, rect.top)} * pitch + left,
          static_cast<int>(width), layout.rows(index, rect.height()), pitch};
}

}  // namespace

Plane<u8> bytePlaneOf(ImageRecord& image, int index) {
  // Throws std::bad_optional_access for a format without layout.
  return bytePlaneOf(image, index, layoutOf(image.u32Format).value());
}

Plane<u8> bytePlaneOf(ImageRecord& image, int index, const FormatLayout& layout) {
  return regionOf(image, layout, index, Rect::of(sizeOf(image)));
}

ConstPlane<u8> bytePlaneOf(const ImageRecord& image, int index, const FormatLayout& layout) {
  return regionOf(image, layout, index, Rect::of(sizeOf(image)));
}

namespace wicken {

std::optional<FormatLayout> imageLayoutOf(PixelFormat format) {
  switch (familyOf(format)) {
    case familyOf(kBayer10):
      return FormatLayout{1, 16};
    case familyOf(kGray10):
      return FormatLayout{1, 48};
    case familyOf(kB5G6R5):
    case familyOf(kBgr24):
    case familyOf(kGray16):
    case familyOf(kP010Msb):
      return std::nullopt;
    default:
      // Compares exact formats, unlike the cases above, so this refusal doesn't extend to their
      // families.
      return format == kRgba32 || format == kNv41 ? std::nullopt : layoutOf(format);
  }
}

Result imageLayout(ImageRecord& image, Size size, PixelFormat format,
                   std::array<int, 3>& planeRows) {
  // The record changes even when the call is refused: size and format are set and the pitches
  // cleared before the checks.
  image = withSize(image, size);
  image.u32Format = format;
  std::ranges::fill(image.i32Pitch, 0);
  planeRows = {};

  const auto layout = imageLayoutOf(format);
  if (!layout) return kUnsupported;
  if (size.width < 0 || size.height < 0) return kInvalidArgument;
  for (int index = 0; index < layout->planes; ++index) {
    // Computed in 64 bits so that the check below sees the true value. A row of 5 bytes gets a
    // pitch of 8.
    const i64 pitch = roundUp(layout->rowBytes(index, size.width), kPitchAlignment);
    if (pitch > INT_MAX) return kInvalidArgument;
    image.i32Pitch[index] = static_cast<int>(pitch);
    planeRows[index] = layout->rows(index, size.height);
  }
  return kOk;
}

std::optional<Image> imageCreate(MemoryManager* memory, Size size, PixelFormat format) {
  ImageRecord record{};
  std::array<int, 3> rows;
  if (imageLayout(record, size, format, rows) != kOk) return std::nullopt;

  std::array<u64, 4> starts{};
  // Running sums: plane i begins at starts[i], and starts[3] is the total. Planes that the format
  // lacks have no rows and add nothing.
  for (int i = 0; i < 3; ++i) starts[i + 1] = starts[i] + u64(rows[i]) * record.i32Pitch[i];
  Buffer<u8> pixels(memory, starts.back());
  for (int i = 0; i < 3; ++i) {
    // Such planes keep a null pointer, but plane 0 gets an address even when the width is 0.
    if (i == 0 || record.i32Pitch[i] != 0) record.ppu8Plane[i] = pixels.data() + starts[i];
  }
  // Moving the buffer leaves its memory in place, so the record's pointers stay valid.
  return Image{record, std::move(pixels)};
}

Result imageCopyRegion(const ImageRecord& src, const Rect& srcRect, ImageRecord dst,
                       const Rect& dstRect) {
  if (dst.u32Format != src.u32Format || !dstRect.liesIn(sizeOf(dst)) ||
      !srcRect.liesIn(sizeOf(src)) || dstRect.size() != srcRect.size()) {
    return kInvalidArgument;
  }
  const auto layout = imageLayoutOf(src.u32Format);
  if (!layout || familyOf(src.u32Format) == familyOf(kGray10)) return kUnsupported;

  for (int index = 0; index < layout->planes; ++index) {
    const ConstPlane<u8> from = regionOf(src, *layout, index, srcRect);
    Plane<u8> to = regionOf(dst, *layout, index, dstRect);
    // The two pitches can cut an odd last pair differently: at a width of 5, a pitch of 8 holds
    // all 6 bytes, one of 5 doesn't. The narrower view decides.
    to.width = std::min(to.width, from.width);
    copyPlane(from.crop(Rect::of(to.size())), to);
  }
  return kOk;
}

Result imageCopy(const ImageRecord& src, ImageRecord dst) {
  return imageCopyRegion(src, Rect::of(sizeOf(src)), dst, Rect::of(sizeOf(dst)));
}

}  // namespace wicken
}  // namespace lowlux
