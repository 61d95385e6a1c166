#include "toolkit/filter/neighbourhood.h"

#include <cstdlib>

#include "kernels/border.h"
#include "kernels/median.h"
#include "kernels/slopes.h"

namespace lowlux::toolkit {
namespace {

constexpr Size kSmallest{2, 2};

// combine(before, centre, after) down the columns and then along the rows.
template <typename Combine>
ImgStatus filterSeparably(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work, Border border,
                          Combine combine) {
  if (const ImgStatus failure = checkPlanes(kSmallest, src, dst, work)) return failure;
  const bool copies = border == Border::kCopy;
  for (int y = 0; y < src.height; ++y) {
    if (copies && (y == 0 || y == src.height - 1)) {
      std::copy_n(src.row(y), src.width, work.row(y));
    } else {
      mapRow(work.row(y), src.width, combine, src.clampedRow(y - 1), src.row(y),
             src.clampedRow(y + 1));
    }
  }
  const int last = src.width - 1;
  for (int y = 0; y < src.height; ++y) {
    const u8* in = work.row(y);
    mapRow(dst.row(y) + 1, last - 1, combine, in, in + 1, in + 2);
    dst.at(0, y) = copies ? in[0] : combine(in[0], in[0], in[1]);
    dst.at(last, y) = copies ? in[last] : combine(in[last - 1], in[last], in[last]);
  }
  return ImgOk;
}

// formula(above, row, below, x) for all but the outermost samples.
template <typename Formula>
ImgStatus filterInterior(ConstPlane<u8> src, Plane<u8> dst, Formula formula) {
  if (const ImgStatus failure = checkPlanes(kSmallest, src, dst)) return failure;
  copyPlane(src, dst);
  for (int y = 1; y < src.height - 1; ++y) {
    for (int x = 1; x < src.width - 1; ++x) {
      dst.at(x, y) = clampTo<u8>(int{formula(src.row(y - 1), src.row(y), src.row(y + 1), x)});
    }
  }
  return ImgOk;
}

}  // namespace

ImgStatus ImgMax3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work) {
  return filterSeparably(src, dst, work, Border::kRepeat, highestOf<u8>);
}

ImgStatus ImgMin3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work) {
  return filterSeparably(src, dst, work, Border::kRepeat, lowestOf<u8>);
}

ImgStatus ImgBlur3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work) {
  return filterSeparably(src, dst, work, Border::kCopy,
                         [](u8 a, u8 b, u8 c) { return static_cast<u8>((a + b + c) * 85 >> 8); });
}

ImgStatus ImgMedian3x3(ConstPlane<u8> src, Plane<u8> dst) {
  return filterInterior(src, dst, [](const u8* above, const u8* row, const u8* below, int x) {
    return medianOfNine(above, row, below, x - 1, x, x + 1);
  });
}

ImgStatus ImgSobel3x3(ConstPlane<u8> src, Plane<u8> dst) {
  return filterInterior(src, dst, [](const u8* above, const u8* row, const u8* below, int x) {
    const Point<i16> slope = Sobel::of(above, row, below, x - 1, x, x + 1);
    return (std::abs(slope.x) + std::abs(slope.y)) >> 1;
  });
}

ImgStatus ImgMean3x3(ConstPlane<u8> src, Plane<u8> dst) {
  return filterInterior(src, dst, [](const u8* above, const u8* row, const u8* below, int x) {
    const auto along = [=](const u8* line) { return line[x - 1] + line[x] + line[x + 1]; };
    return (along(above) + along(row) + along(below)) * 28 >> 8;
  });
}

}  // namespace lowlux::toolkit
