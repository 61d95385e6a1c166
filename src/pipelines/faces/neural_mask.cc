#include "pipelines/faces/neural_mask.h"

#include <algorithm>

#include "core/fusion/frame_blend.h"
#include "drova/mask/nn_mask.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/resample/resize_bilinear.h"

namespace lowlux {
namespace {

constexpr int kSofteningRadius = 5;

}  // namespace

void computeNeuralMask(Capture& capture) {
  if (capture.traits.road.findsFaces || capture.faceList.count == 0) return;
  const OrientationCode orientation = orientationOf(capture.faceList.orientations[0]).value();
  const OwnedPlane<u8> mask(capture.memory, capture.size);
  if (drova::ComputeNnMask(capture.memory, capture.reference().image, mask, orientation) == kOk) {
    adoptNeuralMask(capture, mask);
  }
}

void adoptNeuralMask(Capture& capture, Plane<u8> personMask) {
  if (capture.traits.road.findsFaces) {
    wicken::boxFilterU8(capture.memory, personMask, personMask, kSofteningRadius);
    capture.nnMask = wicken::resizeBilinearU8(capture.memory, personMask, capture.workSize());
  } else {
    capture.nnMask = wicken::resizeBilinearU8(capture.memory, personMask, capture.workSize());
    const auto capped = [](u8 value) { return std::min<u8>(value, kFullWeight); };
    mapSamples(capture.nnMask, capped, capture.nnMask);
    capture.hasPerson = true;
  }
}

}  // namespace lowlux
