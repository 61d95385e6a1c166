// A STAND-IN: there is no network yet, so no frame is supported.
#include "drova/nn_mask.h"

namespace lowlux {

Result ComputeNnMask(MemoryManager*, const ImageRecord&, Plane<u8>, OrientationCode) {
  return kUnsupported;
}

}  // namespace lowlux
