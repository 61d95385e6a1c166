// Blend a plane with the means of its lines: at full line weight a sample keeps its value, at 0 it
// takes the mean. `dst` may be `values`.
#pragma once

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

void LevelBlendBands(ConstPlane<u8> values, LinePlanes lines, Plane<u8> dst);

// A value 14 or more from its mean has 1.5 times the weight, and from 21 on 2.25 times. Results
// stop at 1023.
void WeightedBlendBands(ConstPlane<i16> values, LinePlanes lines, Plane<i16> dst);

}  // namespace lowlux::gloaming
