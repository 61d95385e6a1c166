#include "gloaming/align/points/fast_corners.h"

#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "base/plane_ops.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kRadius = 3;
constexpr Point<int> kCircle[16] = {{0, 3},  {1, 3},  {2, 2},  {3, 1},   {3, 0},   {3, -1},
                                    {2, -2}, {1, -3}, {0, -3}, {-1, -3}, {-2, -2}, {-3, -1},
                                    {-3, 0}, {-3, 1}, {-2, 2}, {-1, 3}};

constexpr auto darker = [](u8 a, u8 b) -> u8 { return a < b ? a : b; };
constexpr auto brighter = [](u8 a, u8 b) -> u8 { return a > b ? a : b; };

// The best, over all arcs of 9 pixels, of the arc's worst pixel. An arc is one of the eight runs of
// 8 that start on an odd pixel, and the pixel before or after it.
template <typename Worse, typename Better>
[[gnu::always_inline]] inline u8 bestArc(const u8 (&circle)[16], Worse worse, Better better) {
  u8 twos[8], fours[8], arcs[8];
  for (int k = 0; k < 8; ++k) twos[k] = worse(circle[2 * k + 1], circle[(2 * k + 2) % 16]);
  for (int k = 0; k < 8; ++k) fours[k] = worse(twos[k], twos[(k + 1) % 8]);
  for (int k = 0; k < 8; ++k) {
    const u8 end = better(circle[2 * k], circle[(2 * k + 9) % 16]);
    arcs[k] = worse(worse(fours[k], fours[(k + 2) % 8]), end);
  }
  u8 best = arcs[0];
  for (int k = 1; k < 8; ++k) best = better(best, arcs[k]);
  return best;
}

// By how much the best arc stands out. Without a branch and all in bytes, this is cheaper for a
// whole row than a test that gives up early on most pixels.
[[gnu::always_inline]] inline u8 contrastAt(const u8* centre, std::ptrdiff_t pitch) {
  u8 circle[16];
#pragma GCC unroll 16
  for (int k = 0; k < 16; ++k) circle[k] = centre[kCircle[k].y * pitch + kCircle[k].x];
  const u8 above = brighter(bestArc(circle, darker, brighter), *centre) - *centre;
  const u8 below = *centre - darker(bestArc(circle, brighter, darker), *centre);
  return brighter(above, below);
}

// The contrast of the row's corners; 0 for its other pixels.
void findCorners(ConstPlane<u8> image, int y, u8 threshold, u8* contrasts) {
  if (y < kRadius || y >= image.height - kRadius) {
    std::fill_n(contrasts, image.width, 0);
    return;
  }
  const u8* const row = image.row(y);
  const std::ptrdiff_t pitch = image.pitch;
  const int end = image.width - kRadius;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = kRadius; x < end; ++x) {
    const u8 contrast = contrastAt(row + x, pitch);
    contrasts[x] = contrast > threshold ? contrast : 0;
  }
}

// Marks the corners whose score is above 0 and above their neighbours'.
void markPeaks(const u8* above, const u8* row, const u8* below, int width, u8* marks) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 1; x < width - 1; ++x) {
    const auto column = [&](int at) { return brighter(above[at], below[at]); };
    const u8 diagonal = brighter(column(x - 1), column(x + 1));
    const u8 straight = brighter(column(x), brighter(row[x - 1], row[x + 1]));
    marks[x] = row[x] > brighter(brighter(diagonal, straight), 1);
  }
}

template <typename Visit>
void forEachMark(const u8* marks, int width, Visit visit) {
  for (int x = 0; x < width; ++x) {
    const void* const next = std::memchr(marks + x, 1, width - x);
    if (!next) return;
    x = static_cast<int>(static_cast<const u8*>(next) - marks);
    visit(x);
  }
}

}  // namespace

int FastScore(ConstPlane<u8> image, int x, int y) {
  return contrastAt(&image.at(x, y), image.pitch) - 1;
}

Keypoints FastRows(int threshold, bool suppress, ConstPlane<u8> image, Range rows) {
  const int width = image.width;
  std::vector<u8> storage(4 * width);
  const auto contrastsOf = [&](int y) { return storage.data() + (y + 3) % 3 * width; };
  u8* const marks = storage.data() + 3 * width;
  const auto prepare = [&](int y) {
    findCorners(image, y, clampTo<u8>(threshold), contrastsOf(y));
  };

  Keypoints corners;
  prepare(rows.begin - 1);
  prepare(rows.begin);
  for (int y = rows.begin; y < rows.end; ++y) {
    prepare(y + 1);
    const u8* const row = contrastsOf(y);
    if (suppress) {
      markPeaks(contrastsOf(y - 1), row, contrastsOf(y + 1), width, marks);
    } else {
      mapRow(
          marks, width, [](u8 contrast) { return contrast > 0; }, row);
    }
    forEachMark(marks, width, [&](int x) { corners.Append({x, y, suppress ? row[x] - 1.f : 0}); });
  }
  return corners;
}

Keypoints DetectFast(int threshold, bool suppress, ConstPlane<u8> image) {
  if (image.empty()) return {};
  std::array<Keypoints, kParts> bands;
  runRowBands(image.height, kParts, [&](int band, Range rows) {
    bands[band] = FastRows(threshold, suppress, image, rows);
  });
  Keypoints corners;
  for (const Keypoints& band : bands) corners.AppendRange(band);
  return corners;
}

}  // namespace lowlux::gloaming::align
