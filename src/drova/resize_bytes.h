#pragma once

#include "base/plane.h"

namespace lowlux::drova {

// Bilinear with 11-bit weights and pixel centres on half integers. An enlargement extrapolates at
// the left and top, and repeats the edge at the right and bottom. The widths count bytes.
void resizeBytesLinearly(ConstPlane<u8> src, int channels, Plane<u8> dst);

}  // namespace lowlux::drova
