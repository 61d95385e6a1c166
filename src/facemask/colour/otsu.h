// The grey level that best parts the 255 pixels of a mask into dark and bright. All planes have one
// size, and `out` may be the mask. Nothing is returned when there is no such pixel.
#pragma once

#include <optional>

#include "facemask/records.h"

namespace lowlux::facemask {

struct GreySplit {
  int threshold = -1;  // stays -1 unless the classes' means lie 6 levels apart
  i64 variance = 0;    // between the classes
};

// `out` becomes 255 where the mask is and the grey is above the threshold, and 0 elsewhere.
std::optional<GreySplit> MaskOtsuThreshold(ConstMask grey, ConstMask mask, MaskPlaneView out);

// The same inside a box, which must lie in the plane. From a variance of 200 the threshold is
// lowered by 8; `out` is written only then, if both classes have pixels and, unless `anyDirection`,
// lie side by side rather than one above the other.
std::optional<GreySplit> MaskOtsuThresholdBox(ConstMask grey, ConstMask mask, const Rect& box,
                                              bool anyDirection, MaskPlaneView out);

}  // namespace lowlux::facemask
