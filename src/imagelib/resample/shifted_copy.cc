/*
 * Copies a rectangle between images of one format whose rectangles may start at columns of
 * different parity. The entry point checks its arguments, turns each plane into a Move counted in
 * bytes and rows, and picks a plain or a reordered copy for it. In packed 4:2:2 an odd shift
 * brings U bytes to where V belongs, so fixed tables choose each byte's source within groups of
 * four.
 */
#include "imagelib/resample/shifted_copy.h"

#include <array>

#include "base/plane_ops.h"

namespace lowlux::wicken {
namespace {

// For each byte of a group of four, where it comes from, counted from the group's start.
using ByteOrder = std::array<int, 4>;

constexpr ByteOrder kPairsExchanged{1, 0, 3, 2};
// For packed 4:2:2 that moves by an odd number of pixels: to an even column, and to an odd one.
constexpr ByteOrder kLumaFirstOrders[] = {{0, -1, 2, 1}, {0, 3, 2, 1}};
// Going to an even column, the UYVY source starts at V0 Y1 U1 Y2 with U0 Y0 in front of it, and
// {-2, 1, 0, 3} picks U0 Y1 V0 Y2.
constexpr ByteOrder kChromaFirstOrders[] = {{-2, 1, 0, 3}, {2, 1, 0, 3}};

constexpr bool isPackedLumaFirst(PixelFormat format) { return format == kYuyv || format == kYvyu; }
constexpr bool isPackedChromaFirst(PixelFormat format) {
  return format == kUyvy || format == kVyuy;
}
constexpr bool isShiftable(PixelFormat format) {
  if (familyOf(format) != familyOf(kYuyv)) return familyOf(format) != familyOf(kBayer10);
  return isPackedLumaFirst(format) || isPackedChromaFirst(format);
}

// The bytes `to` of one plane, and where they start in the other.
struct Move {
  Plane<u8> dst;
  Rect to;
  ConstPlane<u8> src;
  int fromX;
  int fromY;
};

Move moveOfPlane(const ImageRecord& src, const Rect& srcRect, ImageRecord dst, const Rect& dstRect,
                 const FormatLayout& layout, int index) {
  const int stepX = index == 0 ? 1 : layout.chromaStepX;
  const int stepY = index == 0 ? 1 : layout.chromaStepY;
  const auto byteOf = [&](int x) { return static_cast<int>(layout.rowBytes(index, x)); };
  // Chroma rows only partly inside are dropped at both ends: top 3 and bottom 9 with a step of 2
  // give rows 2 and 3.
  const Rect to{byteOf(roundUp(dstRect.left, stepX)), ceilDiv(dstRect.top, stepY),
                byteOf(dstRect.right), dstRect.bottom / stepY};
  return {bytePlaneOf(dst, index, layout), to, bytePlaneOf(src, index, layout),
          byteOf(srcRect.left), srcRect.top / stepY};
}

void copyStraight(const Move& move) {
  const Rect from{move.fromX, move.fromY, move.fromX + move.to.width(),
                  move.fromY + move.to.height()};
  copyPlane(move.src.crop(from), move.dst.crop(move.to));
}

void copyReordered(const Move& move, ByteOrder order) {
  const Plane<u8> dst = move.dst.crop(move.to);
  const int available = move.src.width - move.fromX;
  for (int y = 0; y < dst.height; ++y) {
    const u8* in = move.src.row(move.fromY + y) + move.fromX;
    u8* out = dst.row(y);
    for (int x = 0; x < dst.width; ++x) {
      const int from = (x & ~3) + order[x & 3];
      // Only the right end needs a test. Negative entries serve even destination columns, where
      // the source column is odd and so has a pixel in front of it.
      if (from < available) out[x] = in[from];
    }
  }
}

}  // namespace

Result imageCopyShifted(const ImageRecord& src, const Rect& srcRect, ImageRecord dst,
                        const Rect& dstRect) {
  const PixelFormat format = src.u32Format;
  if (dst.u32Format != format || !dstRect.liesIn(sizeOf(dst)) || !srcRect.liesIn(sizeOf(src)) ||
      dstRect.size() != srcRect.size()) {
    return kInvalidArgument;
  }
  const auto layout = imageLayoutOf(format);
  if (!layout || !isShiftable(format)) return kUnsupported;

  // Both rectangles lie inside their images by now, so the remainder is 0 or 1 and can index the
  // order tables.
  const int dstParity = dstRect.left % 2;
  const bool oddShift = dstParity != srcRect.left % 2;
  for (int index = 0; index < layout->planes; ++index) {
    Move move = moveOfPlane(src, srcRect, dst, dstRect, *layout, index);
    // Rounding can leave a plane nothing to copy: row 3 alone with a step of 2 gives top 2 and
    // bottom 2.
    if (move.to.empty()) continue;
    const bool chromaPairs = layout->planes == 2 && index == 1;
    if (oddShift && isPackedLumaFirst(format)) {
      copyReordered(move, kLumaFirstOrders[dstParity]);
    } else if (oddShift && isPackedChromaFirst(format)) {
      copyReordered(move, kChromaFirstOrders[dstParity]);
    } else if (oddShift && chromaPairs && dstParity == 1) {
      copyReordered(move, kPairsExchanged);
    } else {
      if (oddShift && chromaPairs) --move.fromX;
      copyStraight(move);
    }
  }
  return kOk;
}

}  // namespace lowlux::wicken
