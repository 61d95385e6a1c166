#pragma once

#include "base/plane.h"

namespace lowlux {

// A Gaussian blur whose cost does not depend on `sigma`: a third-order recursion forward and back
// along the rows, then along the columns. Edges repeat. `dst` may be `src`.
void recursiveGaussianF32(ConstPlane<float> src, Plane<float> dst, float sigma);

}  // namespace lowlux
