// Smooths the reduced planar copies that the ghost maps compare, so that noise does not count as a
// difference: a cross median, then a box mean. Exhausted memory is thrown as std::bad_alloc.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

// The sides of the two windows: 3, 5 or 7, and 3, 5 or 9. A side of 0 skips that stage.
struct SmoothingSizes {
  int median = 0;
  int box = 0;
};

struct GhostPrefilter {
  SmoothingSizes luma;
  SmoothingSizes chroma;
};

// Indices rise from 1 to 6 in strength; any other smooths nothing.
GhostPrefilter ghostPrefilterFor(int lumaIndex, int chromaIndex);

inline constexpr Range kLumaPlane{0, 1};
inline constexpr Range kChromaPlanes{1, 3};

// Some planes of `src` into those of `dst` and, with `copyBack`, from there over the source.
void GhostPrefilterMedianStage(MemoryManager* memory, ImageRecord src, ImageRecord dst, int size,
                               Range planes, bool copyBack);
void GhostPrefilterBoxStage(MemoryManager* memory, ImageRecord src, ImageRecord dst, int size,
                            Range planes, bool copyBack);

// In place; `scratch` is an image like `image`.
void GhostPrefilterImage(MemoryManager* memory, ImageRecord image, ImageRecord scratch,
                         const GhostPrefilter& sizes);

}  // namespace lowlux::gloaming
