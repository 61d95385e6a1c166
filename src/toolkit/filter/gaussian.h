#pragma once

#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// Seven taps down and then across, between planes of one size, at least 6 x 6. Within three samples
// of an edge, the direction toward it is not smoothed. `dst` may be `src`.
ImgStatus ImgGaussian7x7F32(ConstPlane<float> src, Plane<float> dst, Plane<float> work);

// [1 4 6 4 1] at every other sample, across and then down, rounded each time. The source is at
// least 5 x 5, `dst` its size halved, and `work` holds five of those rows. An even size's last row
// and column are not read. The top edge is mirrored, the others repeat.
ImgStatus ImgPyramidDown(Scratch work, ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux::toolkit
