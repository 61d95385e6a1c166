#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::wicken {

// Writes 255 at thin edges and 0 elsewhere. After a box filter of `smoothingRadius` (below 1:
// none), an edge is a ridge of the Sobel gradient's magnitude that reaches `high`, or that reaches
// `low` within two samples of such a one. A straight step of 255 has magnitude 180, and marks the
// samples on both its sides. The plane's edge is repeated outward. `dst` may be `src`.
void detectEdges(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int smoothingRadius,
                 double high, double low);

}  // namespace lowlux::wicken
