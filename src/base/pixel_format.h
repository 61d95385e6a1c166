#pragma once

#include <optional>

#include "base/geometry.h"
#include "lowlux.h"

namespace lowlux {

// The code in ImageRecord::u32Format; its high byte is the family.
using PixelFormat = u32;

inline constexpr PixelFormat kI420 = 0x601;
inline constexpr PixelFormat kI444 = 0x604;
inline constexpr PixelFormat kGray8 = 0x701;
inline constexpr PixelFormat kNv12 = CRV_LX_FORMAT_NV12;
inline constexpr PixelFormat kNv21 = CRV_LX_FORMAT_NV21;
inline constexpr PixelFormat kNv16 = 0x803;  // chroma pairs on every row

constexpr bool isSemiPlanar420(PixelFormat format) { return format == kNv12 || format == kNv21; }

// Where U and V lie in a chroma pair of an NV12 or NV21 image.
constexpr int uOffset(PixelFormat format) { return format == kNv21 ? 1 : 0; }
constexpr int vOffset(PixelFormat format) { return 1 - uOffset(format); }

// How a format spreads an image over planes.
struct FormatLayout {
  int planes = 1;         // 2: luma and chroma pairs; 3: luma and two chroma planes
  int bytesPerPixel = 1;  // in the first plane
  int chromaStepX = 1;    // pixels per byte of a chroma row
  int chromaStepY = 1;    // image rows per chroma row

  // The bytes of one plane that belong to an image, or to a corner of it; divisions round down.
  constexpr i64 rowBytes(int plane, int width) const {
    return plane == 0 ? i64{width} * bytesPerPixel : width / chromaStepX;
  }
  constexpr int rows(int plane, int height) const {
    return plane == 0 ? height : height / chromaStepY;
  }
};

// Nothing for a format that the image library cannot lay out.
std::optional<FormatLayout> layoutOf(PixelFormat format);

}  // namespace lowlux
