#pragma once

#include "base/owned_plane.h"

namespace lowlux {

// A soft mask that is high, up to 255, where edges lie close together, and low where `luma` is flat
// or dark, or near the person. `personWeight` counts fully from 128 on; it is empty without a face.
OwnedPlane<u8> buildEdgeMask(MemoryManager* memory, ConstPlane<u8> luma,
                             ConstPlane<u8> personWeight);

}  // namespace lowlux
