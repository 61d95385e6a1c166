/*
 * Brings a plane to another size by a plain copy, an exact doubling or general bicubic scaling,
 * chosen from the sizes and the crop. The scaling methods check their arguments and allocate all
 * scratch first, and only then hand bands of destination rows to runRowBands. A window moves only
 * downward and remembers its last rows, so each band has one of its own.
 */
#include "threadpool/plane_resize.h"

#include <algorithm>
#include <vector>

#include "base/plane_ops.h"
#include "threadpool/bicubic.h"
#include "threadpool/four_row_window.h"
#include "threadpool/row_bands.h"

namespace lowlux {
namespace {

// Fixed, whatever the number of workers. A low plane leaves the later bands empty: 10 rows make
// five bands of two.
constexpr int kBands = 8;

bool canScale(Size from, Size to) {
  return std::min({from.width, from.height, to.width, to.height}) >= kSmallestScaledSide;
}

bool isTwice(Size from, Size to) {
  // Widened first, since doubling a large width could overflow an int.
  return to.width == i64{2} * from.width && to.height == i64{2} * from.height;
}

// Half way between b and c.
constexpr auto midpoint = [](u8 a, u8 b, u8 c, u8 d) {
  // The sum lies in -502 .. 4598, so 16 bits hold it, but the result can leave the byte range: 0,
  // 255, 255, 0 gives 4598 >> 4 = 287, clamped to 255.
  return clampTo<u8>(i16(i16(9 * (b + c) - (a + d) + 8) >> 4));
};

// Reads samples[-1] .. samples[width + 1], which the window's padding covers.
void doubleRow(const u8* samples, int width, u8* out) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    out[2 * x] = samples[x];
    out[2 * x + 1] = midpoint(samples[x - 1], samples[x], samples[x + 1], samples[x + 2]);
  }
}

// `rows` of the destination, from an even row to an even row.
void doubleBand(FourRowWindow<u8>& window, Plane<u8> dst, Range rows) {
  const auto filter = [&](const u8* samples, u8* out) { doubleRow(samples, dst.width / 2, out); };
  // Destination row 6 is source row 3, and row 7 lies between source rows 3 and 4. An odd start
  // would break this pairing.
  for (int y = rows.begin; y < rows.end; y += 2) {
    const auto [above, row, below, twoBelow] = window.around(y / 2, filter);
    std::copy_n(row, dst.width, dst.row(y));
    mapRow(dst.row(y + 1), dst.width, midpoint, above, row, below, twoBelow);
  }
}

}  // namespace

Result ResizePlaneParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                           const Rect& crop) {
  return ResizeCropIsWhole(src.size(), crop) ? ResizePlaneNoCrop(memory, src, dst)
                                             : ResizePlaneCrop(memory, src, dst, crop);
}

bool ResizeCropIsWhole(Size source, const Rect& crop) {
  return crop.left == 0 && crop.top == 0 && (crop.right == 0 || crop.right == source.width) &&
         (crop.bottom == 0 || crop.bottom == source.height);
}

Result ResizePlaneNoCrop(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  // Must come before the scaling methods, which refuse sides below kSmallestScaledSide.
  if (src.size() == dst.size()) {
    copyPlane(src, dst);
    return kOk;
  }
  return isTwice(src.size(), dst.size()) ? ResizePlane2x(memory, src, dst)
                                         : ResizePlaneBicubic(memory, src, dst);
}

Result ResizePlaneCrop(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, const Rect& crop) {
  // An empty crop must not pass as a copy into an empty plane; it falls through to the bicubic
  // method, which refuses it.
  if (crop.liesIn(src.size()) && !crop.empty() && crop.size() == dst.size()) {
    copyPlane(src.crop(crop), dst);
    return kOk;
  }
  return ResizePlaneBicubicCrop(memory, src, dst, crop);
}

Result ResizePlane2x(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  if (!isTwice(src.size(), dst.size()) || !canScale(src.size(), dst.size())) {
    return kInvalidArgument;
  }
  std::vector<FourRowWindow<u8>> windows;
  while (windows.size() < kBands) windows.emplace_back(memory, src, dst.width);
  runRowBands(dst.height, kBands,
              [&](int band, Range rows) { doubleBand(windows[band], dst, rows); });
  return kOk;
}

Result ResizePlaneBicubic(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  return ResizePlaneBicubicCrop(memory, src, dst, Rect::of(src.size()));
}

Result ResizePlaneBicubicCrop(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                              const Rect& crop) {
  // Also ensures the non-empty rectangle that BicubicScaler requires.
  if (!crop.liesIn(src.size()) || !canScale(crop.size(), dst.size())) return kInvalidArgument;
  const BicubicScaler scaler(memory, src, crop, dst);
  std::vector<BicubicScaler::Window> windows;
  while (windows.size() < kBands) windows.push_back(scaler.newWindow(memory));
  runRowBands(dst.height, kBands,
              [&](int band, Range rows) { scaler.scaleRows(rows, windows[band]); });
  return kOk;
}

}  // namespace lowlux
