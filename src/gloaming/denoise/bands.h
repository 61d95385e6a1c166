// How the denoisers spread rows over the engine's pool. Without a pool, or with one that refuses,
// the calling thread does the work; the cut never shows in a result.
#pragma once

#include "base/plane_ops.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {

// Bands start on multiples of four rows.
inline void forBands(ThreadPool* pool, int height, FunctionRef<void(Range)> band) {
  constexpr int kBands = 16;
  runRowBands(
      pool, height, kBands, [&](int, Range rows) { band(rows); }, 4);
}

template <typename MakeRow>
void forRows(ThreadPool* pool, int height, MakeRow makeRow) {
  forBands(pool, height, [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) makeRow(y);
  });
}

// mapSamples, in bands.
template <typename T, typename Formula, typename... Sources>
void mapInBands(ThreadPool* pool, Plane<T> dst, Formula formula, Plane<Sources>... sources) {
  forBands(pool, dst.height,
           [&](Range rows) { mapSamples(dst.rows(rows), formula, sources.rows(rows)...); });
}

}  // namespace lowlux::gloaming
