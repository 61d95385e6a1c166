// Tables that give one frame the brightness of another. None of them ever decreases.
#pragma once

#include <array>

#include "base/plane.h"
#include "kernels/histogram.h"

namespace lowlux {

using BrightnessLut = std::array<u8, 256>;
using LumaHistogram = ByteHistogram;

LumaHistogram histogramY(ConstPlane<u8> luma);

// For frames that are not registered yet: maps the frame so that its lumas are distributed like
// the target's. Black stays black.
BrightnessLut buildHistogramMatchLut(const LumaHistogram& frame, const LumaHistogram& target);

// For registered planes of one size, not empty: maps each value of `from` to what the same pixels
// show in `to`, undisturbed by a minority that moved. Entries stay within the range of `to`. Errors
// up to 3 are free and ties go up, so a plane without noise is mapped 3 too high.
BrightnessLut buildBrightnessMapLut(ConstPlane<u8> from, ConstPlane<u8> to);

// The same mapping, counted from the lowest value of `from`: v becomes table[v + offset].
struct JointMapping {
  BrightnessLut table;
  int offset;
};
JointMapping buildJointMapping(ConstPlane<u8> from, ConstPlane<u8> to);

}  // namespace lowlux
