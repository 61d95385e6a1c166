/*
 * Shrinks planes by 2 or 4 and enlarges them again, splitting the work by rows of the destination.
 * Three of the four hand their bands to shared kernels; the fourfold enlargement works out its
 * bilinear weights here, in integers.
 */
#include "gloaming/threaded/resampling.h"

#include "kernels/block_mean.h"
#include "kernels/enlarge.h"

namespace lowlux::gloaming {

template <typename T>
void Downsample2xThreaded(ConstPlane<T> src, Plane<T> dst) {
  forBands({0, dst.height},
           [&](Range rows) { pyramidReduceRows(src, dst, rows, {Border::kRepeat}); });
}

template <typename T>
void Downscale4x4Threaded(ConstPlane<T> src, Plane<T> dst) {
  forBands({0, dst.height}, [&](Range rows) { blockMeanRows<4>(src, dst, rows); });
}

void Upsample2xThreaded10(ConstPlane<i16> src, Plane<i16> dst) {
  forBands({0, dst.height}, [&](Range rows) { enlargeByMidpoints(src, dst, rows); });
}

void Upsample4xParallel10(ConstPlane<i16> src, Plane<i16> dst) {
  // The two weights add up to 8: phases 0 to 3 give 7:1, 5:3, 3:5 and 1:7. Used along the row and
  // then down, they scale the result by 64, which the final shift takes off.
  const auto between = [](int from, int to, int phase) {
    return (7 - 2 * phase) * from + (2 * phase + 1) * to;
  };
  forRows({0, dst.height}, [&](int y) {
    for (int x = 0; x < dst.width; ++x) {
      // Columns 0 and 1 share the position of column 2. Column 7 has position 5, so it mixes
      // samples 1 and 2 by 5:3.
      const int position = std::max(x - 2, 0);
      const int left = std::min(position / 4, src.width - 1);
      const int right = std::min(left + 1, src.width - 1);
      const auto along = [=](const i16* row) {
        return between(row[left], row[right], position % 4);
      };
      const int sum =
          between(along(src.clampedRow(y / 4)), along(src.clampedRow(y / 4 + 1)), y % 4);
      dst.at(x, y) = static_cast<i16>((sum + 32) >> 6);
    }
  });
}

template void Downsample2xThreaded(ConstPlane<u8>, Plane<u8>);
template void Downsample2xThreaded(ConstPlane<u16>, Plane<u16>);
template void Downsample2xThreaded(ConstPlane<i16>, Plane<i16>);
template void Downscale4x4Threaded(ConstPlane<u8>, Plane<u8>);
template void Downscale4x4Threaded(ConstPlane<u16>, Plane<u16>);
template void Downscale4x4Threaded(ConstPlane<i16>, Plane<i16>);

}  // namespace lowlux::gloaming
