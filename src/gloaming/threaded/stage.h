// What the stages of the sharpener in this folder share. They work on one plane of 8-bit or
// 10-bit samples (see sample_depth.h); the planes of one call have one size unless said otherwise.
// An entry that returns a Result does not throw, and after a failure has not touched its picture.
// The steps behind the entries throw std::bad_alloc.
#pragma once

#include "base/map_in_parts.h"
#include "base/owned_plane.h"
#include "base/result.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {

// What is known of the lines through each pixel; see gloaming/denoise/line_weights.h.
struct LinePlanes {
  Plane<i16> weights;
  Plane<i16> means;
};

struct OwnedLinePlanes {
  OwnedLinePlanes() = default;
  // Cleared.
  OwnedLinePlanes(MemoryManager* memory, Size size)
      : weights(memory, size, 0), means(memory, size, 0) {}

  operator LinePlanes() & { return {weights, means}; }

  OwnedPlane<i16> weights;
  OwnedPlane<i16> means;
};

}  // namespace lowlux::gloaming
