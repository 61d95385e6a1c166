/*
 * Makes the mask strictly 0 or 255 in the destination, then takes the minimum or maximum over a
 * square there, in place.
 */
#include "gloaming/control/filters/mask_morphology.h"

#include "base/plane_ops.h"
#include "kernels/min_max_filter.h"

namespace lowlux::gloaming {

void MaskMorphParallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius,
                        Morphology kind) {
  const bool dilates = kind == Morphology::kDilation;
  // A sample of 100 becomes 255 for a dilation but 0 for an erosion.
  const u8 leastSet = dilates ? 1 : 255;
  mapSamples(
      dst, [leastSet](u8 value) { return value >= leastSet ? 255 : 0; }, src);
  (dilates ? maxFilterU8 : minFilterU8)(memory, dst, dst, radius);
}

}  // namespace lowlux::gloaming
