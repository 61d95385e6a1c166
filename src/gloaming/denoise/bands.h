// How the engine's filters spread rows over the threads that their caller has lent (see LentPool).
// The cut never shows in a result.
#pragma once

#include "base/parallel.h"

namespace lowlux::gloaming {

// As many bands for a small plane as for a large one: a filter keeps threads busy on either, unlike
// a formula in mapInParts.
inline void forBands(Range rows, FunctionRef<void(Range)> band) {
  constexpr int kBands = 16;
  parallelFor(rows, kBands, band);
}

template <typename MakeRow>
void forRows(Range rows, MakeRow makeRow) {
  forBands(rows, [&](Range band) {
    for (int y = band.begin; y < band.end; ++y) makeRow(y);
  });
}

}  // namespace lowlux::gloaming
