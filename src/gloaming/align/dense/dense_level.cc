/*
 * Prepares one level of the reference for the dense search and cuts the list of active patches
 * into runs. Slopes come first, for the whole image, then each patch's sums are taken from them.
 * The search later uses those sums to turn a residual into a step of flow.
 */
#include "gloaming/align/dense/dense_level.h"

#include <cmath>

#include "base/parallel.h"
#include "gloaming/align/types/slopes.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kBands = 8;
constexpr int kMostRowsOnOneThread = 128;

PatchStatistics statisticsOf(const ReferenceLevel& level, Point<int> corner) {
  const auto dx = patchAt(level.dx.view(), corner), dy = patchAt(level.dy.view(), corner);
  i32 sumXx = 0, sumXy = 0, sumYy = 0;
  i16 sumX = 0, sumY = 0;
  for (int i = 0; i < kPatchArea; ++i) {
    sumXx += dx[i] * dx[i];
    sumXy += dx[i] * dy[i];
    sumYy += dy[i] * dy[i];
    sumX += dx[i];
    sumY += dy[i];
  }
  // Joins the diagonal in the determinant only. A flat patch thus gets 0 / 10000, hence no step,
  // instead of a division by zero. With xx = yy = 900 and xy = 0 an entry is 900 / 1000000, about
  // 966367 in Q30.
  constexpr float kRegularisation = 100;
  constexpr float kTiny = 0.001f;
  const float xx = sumXx, xy = sumXy, yy = sumYy;
  const float determinant = (xx + kRegularisation) * (yy + kRegularisation) - xy * xy;
  const float inverse = 1 / (std::abs(determinant) < kTiny ? kTiny : determinant);
  const auto toQ30 = [&](float entry) { return truncateTo<i32>(inverse * entry * (1 << 30)); };
  return {toQ30(yy), toQ30(-xy), toQ30(xx), sumX, sumY};
}

}  // namespace

ReferenceLevel prepareReferenceLevel(MemoryManager* memory, OwnedPlane<u8> image, int stride) {
  assert(0 < stride && stride <= kPatchStride);
  const Size size = image.size();
  ReferenceLevel level{stride,
                       std::move(image),
                       {memory, size},
                       {memory, size},
                       {memory, patchGridOf(size, stride)}};
  const int bands = size.height <= kMostRowsOnOneThread ? 1 : kBands;
  parallelFor({0, size.height}, bands, [&](Range rows) {
    SobelRows(level.image, level.dx, level.dy, Border::kMirror, rows);
  });
  // Starts after the slopes are done, as a patch may read rows from another band.
  parallelFor({0, level.patches.height}, bands, [&](Range rows) {
    for (int i = rows.begin; i < rows.end; ++i) {
      for (int j = 0; j < level.patches.width; ++j) {
        level.patches.at(j, i) = statisticsOf(level, Point<int>{j, i} * stride);
      }
    }
  });
  return level;
}

void forPatchBands(int count, FunctionRef<void(Range)> band) {
  if (count <= kBands * kBands) return band({0, count});
  // The last run takes the remainder: 110 entries give seven runs of 12 and one of 26.
  const int length = roundDown(count / kBands, 2);
  runParts(kBands, [&](int i) { band({i * length, i + 1 < kBands ? (i + 1) * length : count}); });
}

}  // namespace lowlux::gloaming::align
