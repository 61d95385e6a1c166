// 3 x 3 filters between planes of one size, at least 2 x 2. Those with a work plane may run in
// place; the others need a destination apart from the source.
#pragma once

#include "toolkit/status.h"

namespace lowlux::toolkit {

// Over the part of the window that lies in the plane.
ImgStatus ImgMax3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work);
ImgStatus ImgMin3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work);

// Sums of three times 85/256, down and then across. Edges are smoothed only along themselves.
ImgStatus ImgBlur3x3(ConstPlane<u8> src, Plane<u8> dst, Plane<u8> work);

// These copy the outermost rows and columns.
ImgStatus ImgMedian3x3(ConstPlane<u8> src, Plane<u8> dst);
ImgStatus ImgSobel3x3(ConstPlane<u8> src, Plane<u8> dst);  // (|gx| + |gy|) / 2, at most 255
ImgStatus ImgMean3x3(ConstPlane<u8> src, Plane<u8> dst);   // the sum times 28/256

}  // namespace lowlux::toolkit
