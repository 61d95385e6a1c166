/*
 * Places the three trained networks in the program as constant bytes and hands out spans over
 * them, without a copy.
 */
#include "facedetect/face_models.h"

namespace lowlux::facedetect {
namespace {

constexpr u8 kDetectorImage[] = {
#include "models/face_detector_image.inc"
};
// The weights are read in place as floats, so these bytes need a float's alignment; the image is
// copied and needs none.
alignas(float) constexpr u8 kDetectorWeights[] = {
#include "models/face_detector_weights.inc"
};
constexpr u8 kLandmarkImage[] = {
#include "models/face_landmarks_image.inc"
};
alignas(float) constexpr u8 kLandmarkWeights[] = {
#include "models/face_landmarks_weights.inc"
};
constexpr u8 kVerifierImage[] = {
#include "models/face_verifier_image.inc"
};
alignas(float) constexpr u8 kVerifierWeights[] = {
#include "models/face_verifier_weights.inc"
};

}  // namespace

FaceModels builtInModels() {
  return {.detector = {kDetectorImage, kDetectorWeights},
          .landmarks = {kLandmarkImage, kLandmarkWeights},
          .verifier = {kVerifierImage, kVerifierWeights}};
}

}  // namespace lowlux::facedetect
