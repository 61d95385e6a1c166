// Masks from colours, and colours changed under a mask.
#pragma once

#include <array>
#include <optional>

#include "base/image.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

// By 8 levels of luma, 32 of the first chroma plane and 32 of the second. An entry's lowest byte
// is its value.
using ColourTable = std::array<u64, 8 * 32 * 32>;

// Both look up the pixels of an I422H image and write its fourth plane, of the luma's size. Another
// format is ImgErrNull. Outside the rectangle the mask is 0.
ImgStatus ImgColourTableMask(ImageRecord* image, const ColourTable* table,
                             std::optional<Rect> rect = {});
// Each whole block of 2 x 2 pixels gets the value of its first.
ImgStatus ImgColourTableMaskHalf(ImageRecord* image, const ColourTable* table);

// The chroma pairs start width x height bytes after the luma, whatever the pitches.
struct ImgSemiPlanarView {
  Size size;
  int lumaPitch;
  int chromaPitch;
  u8* data;
};

// Moves each whole 2 x 2 block toward `curve` by its mean in the mask. A positive strength, 1024
// for full, raises a second chroma byte below grey by up to 9; a negative one raises a first byte
// above grey by up to 4.
ImgStatus ImgApplyMaskedCurve(ImgSemiPlanarView view, ConstPlane<u8> mask,
                              const std::array<i32, 256>& curve, i64 strength);

}  // namespace lowlux::toolkit
