#pragma once

#include "base/owned_plane.h"

namespace lowlux::wicken {

// Bilinear resize between non-empty planes, with sample centres aligned and edges repeated, in
// single precision and rounded to nearest. With `prefilter`, a source that shrinks in both
// directions is read through a 3 x 3 box filter. Throws std::bad_alloc.
void resizeBilinearU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                      bool prefilter = false);

// The same into a new plane.
OwnedPlane<u8> resizeBilinearU8(MemoryManager* memory, ConstPlane<u8> src, Size size,
                                bool prefilter = false);

}  // namespace lowlux::wicken
