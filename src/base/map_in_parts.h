#pragma once

#include "base/parallel.h"
#include "base/plane_ops.h"

namespace lowlux {

// mapSamples in runs of rows, side by side where the plane is large enough.
template <typename T, typename Formula, typename... Sources>
void mapInParts(Plane<T> dst, Formula formula, const Plane<Sources>&... sources) {
  parallelFor({0, dst.height}, partsFor(dst.size()),
              [&](Range rows) { mapSamples(dst.rows(rows), formula, sources.rows(rows)...); });
}

}  // namespace lowlux
