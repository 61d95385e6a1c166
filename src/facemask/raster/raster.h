// The room's working planes and their sample-by-sample operations. A raster's depth and channels
// are its pixel type: u8 for masks, Colour, i32 for labels and distances, MaskPoint for maps.
#pragma once

#include "base/owned_plane.h"
#include "facemask/coordinates.h"

namespace lowlux::facemask {

template <typename Pixel = u8>
using MaskRaster = OwnedPlane<Pixel>;

constexpr int MaskRoiAlignStride(int width) { return (width + 3) & ~3; }

// All 0. Rows of byte-sized samples start on multiples of four bytes.
template <typename Pixel = u8>
MaskRaster<Pixel> MaskRasterCreate(MemoryManager* memory, Size size) {
  const int pitch = sizeof(Pixel) % 4 == 0 ? size.width : MaskRoiAlignStride(size.width);
  MaskRaster<Pixel> raster(memory, {pitch, size.height}, Pixel{});
  raster.width = size.width;
  return raster;
}

template <typename Pixel>
MaskRaster<std::remove_const_t<Pixel>> MaskRasterClone(MemoryManager* memory, Plane<Pixel> src) {
  auto copy = MaskRasterCreate<std::remove_const_t<Pixel>>(memory, src.size());
  copyPlane(src, copy);
  return copy;
}

// The source may be the target.
template <typename Pixel>
void MaskRasterAssign(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target) {
  target = MaskRasterClone(memory, src);
}

template <typename Pixel>
void MaskRasterRelease(MaskRaster<Pixel>& raster) {
  raster = {};
}

// A plane view with memory of its own is a raster of bytes, and a borrowed raster is a view.
inline constexpr auto& MaskPlaneViewAlloc = MaskRasterCreate<u8>;
inline constexpr auto& MaskPlaneViewCopy = MaskRasterAssign<u8>;
inline constexpr auto& MaskPlaneViewRelease = MaskRasterRelease<u8>;
inline MaskPlaneView MaskPlaneViewFromRaster(MaskRaster<>& raster) { return raster; }
inline Plane<u8> MaskRasterFromPlaneView(MaskPlaneView view) { return view; }

// A byte plane that stands for a rectangle of another.
struct MaskRectBuffer {
  MaskRaster<> plane;
  Rect rect;
};
inline MaskRectBuffer MaskRectBufferCreate(MemoryManager* memory, const Rect& rect) {
  return {rect.empty() ? MaskRaster<>() : MaskRasterCreate(memory, rect.size()), rect};
}
inline void MaskRectBufferRelease(MaskRectBuffer& buffer) { buffer.plane = {}; }

// Two scratch blocks of 32 KiB.
using MaskBufferPair = std::array<Buffer<u8>, 2>;
inline MaskBufferPair MaskBufferPairCreate(MemoryManager* memory) {
  constexpr std::size_t kBytes = 32768;
  return {Buffer<u8>(memory, kBytes), Buffer<u8>(memory, kBytes)};
}
inline void MaskBufferPairRelease(MaskBufferPair& pair) { pair = {}; }

// Planes of different sizes are left alone. Of a colour the first channel is taken, of an integer
// the low byte.
void MaskRasterCopyU8ToI32(ConstMask src, Plane<i32> dst);
void MaskRasterCopyU8ToI32(ConstColourPlane src, Plane<i32> dst);
void MaskRasterCopyI32ToU8(ConstPlane<i32> src, MaskPlaneView dst);

// dst = max(src, dst). For different sizes the first reports FaceMaskErrBadValue; the second does
// nothing then, and for a plane without data.
FaceMaskStatus MaskPlaneMaxMerge(ConstMask src, MaskPlaneView dst);
void MaskPlaneMaxInto(ConstMask src, MaskPlaneView dst);

// Both become (3 * min + max) / 4. They have one size.
void MaskPlaneSoftMin(MaskPlaneView a, MaskPlaneView b);

// `a` without the pixels that are 255 in both. They have one size.
MaskRaster<> MaskRasterSubtract(MemoryManager* memory, ConstMask a, ConstMask b);

enum class ThresholdMode { kSetAbove, kClearOthers, kBoth };
// Where src > level the destination becomes 255, elsewhere 0, as far as the mode says.
void MaskRasterThreshold(ConstMask src, MaskPlaneView dst, int level, ThresholdMode mode);

// Stretches the raster over the width of `rect`, by as much in height, and keeps the larger of its
// nearest sample and the view's. The step has `stepBits` bits of fraction.
void MaskRasterPasteMax(ConstMask raster, const Rect& rect, MaskPlaneView view, int stepBits = 8);

// Inside `rect`, dst(p) = src(p * scale) to the nearest. Pixels that fall on or beyond the source's
// last row or column keep their values.
void MaskPlaneSampleRect(ConstMask src, MaskPlaneView dst, const Rect& rect, float scale);

}  // namespace lowlux::facemask
