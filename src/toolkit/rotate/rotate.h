// Turns are clockwise. Source and destination must not overlap.
#pragma once

#include "base/image.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

// By 90, 180 or 270 degrees. Nothing is written for another angle, a null plane or too small a
// destination. In a larger one the picture lies at the top left for 90 degrees, the bottom right
// for 180 and the bottom left for 270.
void ImgRotatePlane(int angle, ConstPlane<u8> src, Plane<u8> dst);
// The same for a plane of chroma pairs, which keep their order.
void ImgRotateUvPlane(int angle, ConstPlane<u8> src, Plane<u8> dst);

// Mode 1 turns by 90 degrees and mode 3 by 270, provided that the source has 8 rows; any other
// mode by 180. The formats are not read.
void ImgRotateNv21(const ImageRecord* src, ImageRecord* dst, int mode);

// Left to right, and upside down. The source must be NV21, the destination as large.
ImgStatus ImgMirrorNv21(const ImageRecord* src, ImageRecord* dst);
ImgStatus ImgFlipNv21(const ImageRecord* src, ImageRecord* dst);

}  // namespace lowlux::toolkit
