#pragma once

#include "base/plane.h"

namespace lowlux {

// The black level for a fused `luminance`: stretched from that level to `maxValue`, the pixels that
// are dark in the reference frame (luma up to 35) are together as bright as they are there.
// `base` is the lowest luminance. The level is sought from base - 3000 to the lower of hint + 2000
// and maxValue - 1000. If the dark pixels are all black it is the highest luminance among them;
// with less than a fifth of the picture dark it is min(hint, 300).
int luminanceStatistics(ConstPlane<u8> referenceLuma, ConstPlane<i16> luminance, int base, int hint,
                        int maxValue);

}  // namespace lowlux
