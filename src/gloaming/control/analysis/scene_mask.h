#pragma once

#include "base/owned_plane.h"

namespace lowlux::gloaming {

// Splits a grey image at Otsu's threshold and marks one side with 255: what is darker with polarity
// 1, else what is brighter, and with polarity 0 all but black. Empty when the image is nearly flat,
// or when in none of its 3 x 3 parts more than 30 % is marked.
OwnedPlane<u8> findSceneMask(MemoryManager* memory, ConstPlane<u8> image, int polarity);

}  // namespace lowlux::gloaming
