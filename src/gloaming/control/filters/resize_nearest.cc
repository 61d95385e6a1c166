/*
 * Resizes by picking one source sample for each output sample, with the column choices worked out
 * once and shared by all rows.
 */
#include "gloaming/control/filters/resize_nearest.h"

#include "base/memory/buffer.h"
#include "base/plane_ops.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {

void ResizeNearestParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  // Returning here also keeps zero sizes out of the divisions below.
  if (src.empty() || dst.empty()) return fillPlane(dst, 0);
  const float xStep = static_cast<float>(src.width) / static_cast<float>(dst.width);
  const float yStep = static_cast<float>(src.height) / static_cast<float>(dst.height);

  Buffer<int> columns(memory, dst.width);
  float position = 0.5f;
  for (int& column : columns) {
    // Going from 2 to 4 columns, the positions 0.5, 1, 1.5 and 2 give 0, 1, 1 and 2, and the last
    // must be held to 1.
    column = std::min(truncateTo<int>(position), src.width - 1);
    position += xStep;
  }
  // Each row works out its position from y alone, so rows can run in any order.
  forRows({0, dst.height}, [&](int y) {
    const u8* source = src.clampedRow(truncateTo<int>(static_cast<float>(y) * yStep + 0.5f));
    mapRow(
        dst.row(y), dst.width, [source](int column) { return source[column]; }, columns.data());
  });
}

}  // namespace lowlux::gloaming
