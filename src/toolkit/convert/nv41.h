// Between NV21 and NV41, which has a quarter of its chroma in a plane of NV21's size. The sides
// are multiples of 4. The images may share their luma and, except for ImgNv41ToNv21, their chroma.
#pragma once

#include "base/image.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

// Each sample is the rounded mean of four.
ImgStatus ImgNv21ToNv41(const ImageRecord* src, ImageRecord* dst);
// Also clears the rest of the chroma plane, row padding included.
ImgStatus ImgNv21ToNv41Cleared(const ImageRecord* src, ImageRecord* dst);

// Bilinear. The source's pair (x, y) lands on (2x + 1, 2y + 2), or bottom up on (2x, 2y + 1).
ImgStatus ImgNv41ToNv21(const ImageRecord* src, ImageRecord* dst);
ImgStatus ImgNv41ToNv21BottomUp(const ImageRecord* src, ImageRecord* dst);

}  // namespace lowlux::toolkit
