/*
 * Gets a person mask from the network at full size and shrinks it to the work size as
 * personWeight. If the network is not run or fails, personWeight is left as it was.
 */
#include "pipelines/faces/neural_mask.h"

#include <algorithm>

#include "core/fusion/frame_blend.h"
#include "drova/mask/nn_mask.h"
#include "imagelib/resample/resize_bilinear.h"

namespace lowlux {

void computeNeuralMask(Capture& capture) {
  if (capture.traits.road.findsFaces || !capture.callersFace) return;
  OwnedPlane<u8> mask(capture.memory, capture.size);
  const Result result =
      drova::ComputeNnMask(capture.memory, capture.reference().image, mask, *capture.callersFace);
  if (result == kOk) adoptNeuralMask(capture, mask);
}

void adoptNeuralMask(Capture& capture, ConstPlane<u8> personMask) {
  capture.personWeight = wicken::resizeBilinearU8(capture.memory, personMask, capture.workSize());
  // Values from 128 to 255 all become 128, so the upper half of the mask's range counts as
  // certain.
  const auto capped = [](u8 value) { return std::min<u8>(value, kFullWeight); };
  mapSamples(capture.personWeight, capped, capture.personWeight);
}

}  // namespace lowlux
