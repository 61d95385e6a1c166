// The mask library's picture record, its copies and its conversions.
#pragma once

#include "base/memory/buffer.h"
#include "facemask/coordinates.h"
#include "facemask/image/layout.h"

namespace lowlux::facemask {

enum class MaskFormat {
  kBgr = 16,
  kSkinLookup = 19,  // kYuv444 as the skin table's refinement wants it marked; never created
  kYuv444 = 32,
  kPacked422 = 33,  // Y0 U Y1 V
  kVu420 = 48,      // NV21
  kUv420 = 49,      // NV12
  kPlanar420 = 50,
  kSemiPlanar422 = 64,
  kPlanar422 = 65,
};

// Null for a format that no operation on images takes.
const Layout* layoutOf(MaskFormat format);

constexpr bool hasTriples(MaskFormat format) {
  return format == MaskFormat::kBgr || format == MaskFormat::kYuv444;
}
// The formats of one plane, on which masks are built.
constexpr bool isPacked(MaskFormat format) {
  return hasTriples(format) || format == MaskFormat::kPacked422;
}
// The formats in which a camera delivers pictures.
inline bool isSubsampled(MaskFormat format) { return layoutOf(format) && !hasTriples(format); }

// Chroma planes hold half the width and height, rounded down.
struct MaskImage {
  MaskFormat format{};
  Size size;
  std::array<u8*, 4> planes{};
  std::array<int, 4> pitches{};

  PlaneSet planeSet() const { return {planes, pitches}; }
  // The format must have a layout.
  Components components() const { return {*layoutOf(format), planeSet()}; }
};

// An image with its memory: all bytes 0, pitches a multiple of four.
class OwnedMaskImage : public MaskImage {
 public:
  OwnedMaskImage() = default;
  // The format must have a layout. A negative side counts as 0.
  OwnedMaskImage(MemoryManager* memory, MaskFormat ofFormat, Size ofSize);

 private:
  Buffer<u8> bytes_;
};

// Calls visit(pixel, colour) in reading order; an odd last column without chroma is left out.
template <typename Visit>
void forEachColour(const MaskImage& image, Visit&& visit) {
  const Components components = image.components();
  forEachPixel(components.layout().completePart(image.size),
               [&](MaskPoint pixel) { visit(pixel, components.colour(pixel)); });
}

// The pairs of pixels that begin and end in the rectangle, with its left edge taken down to even.
constexpr Rect wholePairsOf(const Rect& rect) {
  return {rect.left / 2 * 2, rect.top, rect.right / 2 * 2, rect.bottom};
}

// FaceMaskErrFormat for a format without a layout.
FaceMaskStatus MaskImageCreate(MemoryManager* memory, MaskFormat format, Size size,
                               OwnedMaskImage& image);
inline void MaskImageRelease(OwnedMaskImage& image) { image = {}; }

// FaceMaskErrFormat for different formats, FaceMaskErrBadValue for different sizes.
FaceMaskStatus MaskImageCopy(const MaskImage& src, MaskImage dst);

// Converts between BGR and 4:4:4, packed 4:2:2 or NV21; from every subsampled format to packed
// 4:2:2; and from NV21, NV12 and packed 4:2:2 to 4:4:4. Any other pair is FaceMaskErrFormat. An odd
// last row or column that lacks chroma on either side is not written.
FaceMaskStatus MaskImageConvert(const MaskImage& src, MaskImage dst);

// Copy between the first plane and a raster of the same size and as many bytes a pixel; otherwise
// FaceMaskErrBadValue. Pixel is u8 or Colour.
template <typename Pixel>
FaceMaskStatus MaskImageToRaster(const MaskImage& image, Plane<Pixel> raster);
template <typename Pixel>
FaceMaskStatus MaskRasterToImage(ConstPlane<Pixel> raster, MaskImage image);

}  // namespace lowlux::facemask
