// How the engine spreads rows over the threads that its caller has lent (see LentPool). The cut
// never shows in a result.
#pragma once

#include "base/plane_ops.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {

// Bands start on multiples of four rows, from the first.
inline void forBands(Range rows, FunctionRef<void(Range)> band) {
  constexpr int kBands = 16;
  const auto shifted = [&](int, Range part) {
    band({rows.begin + part.begin, rows.begin + part.end});
  };
  runRowBands(std::max(rows.size(), 0), kBands, shifted, 4);
}

template <typename MakeRow>
void forRows(Range rows, MakeRow makeRow) {
  forBands(rows, [&](Range band) {
    for (int y = band.begin; y < band.end; ++y) makeRow(y);
  });
}

// mapSamples, in bands.
template <typename T, typename Formula, typename... Sources>
void mapInBands(Plane<T> dst, Formula formula, const Plane<Sources>&... sources) {
  forBands({0, dst.height},
           [&](Range rows) { mapSamples(dst.rows(rows), formula, sources.rows(rows)...); });
}

}  // namespace lowlux::gloaming
