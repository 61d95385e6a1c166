#pragma once

#include <optional>

#include "base/geometry.h"
#include "lowlux.h"

namespace lowlux {

// The code in ImageRecord::u32Format; its high byte is the family.
using PixelFormat = u32;

// RGB, named in the order of the bytes; the 16-bit words from their highest bits down.
inline constexpr PixelFormat kB5G6R5 = 0x101;
inline constexpr PixelFormat kR5G6B5 = 0x105;
inline constexpr PixelFormat kBgr24 = 0x201;
inline constexpr PixelFormat kRgb24 = 0x204;
inline constexpr PixelFormat kBgra32 = 0x302;
inline constexpr PixelFormat kArgb32 = 0x304;
inline constexpr PixelFormat kRgba32 = 0x305;

// YUV in one plane, named in the order of the bytes.
inline constexpr PixelFormat kYuv24 = 0x401;
inline constexpr PixelFormat kYuyv = 0x501;
inline constexpr PixelFormat kYvyu = 0x502;
inline constexpr PixelFormat kUyvy = 0x503;
inline constexpr PixelFormat kVyuy = 0x504;

// Planes of Y, U and V; the YV formats have V before U.
inline constexpr PixelFormat kI420 = 0x601;
inline constexpr PixelFormat kI422V = 0x602;  // chroma of half the height
inline constexpr PixelFormat kI422H = 0x603;  // chroma of half the width
inline constexpr PixelFormat kI444 = 0x604;
inline constexpr PixelFormat kYv12 = 0x605;
inline constexpr PixelFormat kYv24 = 0x608;

// A plane of luma and one of chroma pairs.
inline constexpr PixelFormat kNv12 = CRV_LX_FORMAT_NV12;  // U, V for 2 x 2 pixels
inline constexpr PixelFormat kNv21 = CRV_LX_FORMAT_NV21;  // V, U for 2 x 2 pixels
inline constexpr PixelFormat kNv16 = 0x803;               // U, V for 2 x 1 pixels
inline constexpr PixelFormat kNv41 = 0x805;               // V, U for 4 x 4 pixels
inline constexpr PixelFormat kP010Msb = 0xF01;            // as NV12, in the high 10 of 16 bits
inline constexpr PixelFormat kP010Lsb = 0xF02;            // as NV12, in the low 10 of 16 bits

inline constexpr PixelFormat kGray8 = 0x701;
inline constexpr PixelFormat kGray16 = 0xC02;
inline constexpr PixelFormat kGray10Packed = 0xE01;
inline constexpr PixelFormat kGray10 = 0xE81;  // in 16 bits

// Bayer mosaics: each is the first of four codes, for RGGB, GRBG, GBRG and BGGR.
inline constexpr PixelFormat kBayer10Packed = 0xD01;
inline constexpr PixelFormat kBayer12Packed = 0xD05;
inline constexpr PixelFormat kBayer10 = 0xD09;  // in 16 bits

constexpr PixelFormat familyOf(PixelFormat format) { return format >> 8; }
constexpr bool isSemiPlanar420(PixelFormat format) { return format == kNv12 || format == kNv21; }
constexpr bool isP010(PixelFormat format) { return format == kP010Msb || format == kP010Lsb; }

// Where U and V lie in a chroma pair.
constexpr int uOffset(PixelFormat format) { return format == kNv21 || format == kNv41 ? 1 : 0; }
constexpr int vOffset(PixelFormat format) { return 1 - uOffset(format); }

// How a format spreads an image over planes.
struct FormatLayout {
  int planes = 1;        // 2: luma and chroma pairs; 3: luma and two chroma planes
  int bitsPerPixel = 8;  // in the first plane; a chroma sample is as wide
  int chromaStepX = 1;   // pixels per sample of a chroma row
  int chromaStepY = 1;   // image rows per chroma row

  constexpr int bytesPerPixel() const { return bitsPerPixel / 8; }

  // How many bytes of a plane's row belong to the first `width` pixels, and how many of its rows to
  // the first `height` rows of the image. Chroma steps round down.
  constexpr i64 rowBytes(int plane, int width) const {
    return (i64{plane == 0 ? width : width / chromaStepX} * bitsPerPixel + 7) >> 3;
  }
  constexpr int rows(int plane, int height) const {
    return plane == 0 ? height : height / chromaStepY;
  }
};

// How a format really lies in memory. Nothing for a code that is no format.
std::optional<FormatLayout> layoutOf(PixelFormat format);

}  // namespace lowlux
