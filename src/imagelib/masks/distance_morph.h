// Grows and shrinks masks in place by a city-block distance, |dx| + |dy|. A sample is set when it
// is not zero. Everything runs on the calling thread.
#pragma once

#include "base/plane.h"

namespace lowlux::wicken {

// Samples within `threshold` of a source become nearValue and the others farValue. The sources are
// the set samples when farValue < nearValue, else the zero samples; there are none outside the
// plane. From a threshold of 127 on, everything is near.
void distanceMorph(Plane<u8> mask, int threshold, u8 farValue, u8 nearValue);

// The two uses of distanceMorph that give a mask of 0 and 255. A full mask does not shrink.
inline void growMask(Plane<u8> mask, int radius) { distanceMorph(mask, radius, 0, 255); }
inline void shrinkMask(Plane<u8> mask, int radius) { distanceMorph(mask, radius, 255, 0); }

// Both give a mask of 0 and 255, but do nothing for a radius outside 1 .. 253. The outside of the
// plane counts as zero, so a full mask erodes from its borders. Up to 126, maskDilate does what
// growMask does.
void maskErode(Plane<u8> mask, int radius);
void maskDilate(Plane<u8> mask, int radius);

}  // namespace lowlux::wicken
