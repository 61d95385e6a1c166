#include "pipelines/stages.h"

#include "core/saturation.h"
#include "pipelines/brightness_matching.h"
#include "pipelines/chroma_stage.h"
#include "pipelines/colour_mask.h"
#include "pipelines/composition.h"
#include "pipelines/exposure_fusion.h"
#include "pipelines/exposure_weights.h"
#include "pipelines/face_protection.h"
#include "pipelines/finishing.h"
#include "pipelines/ghost_masks.h"
#include "pipelines/luma_stage.h"
#include "pipelines/motion_mask.h"
#include "pipelines/neural_mask.h"
#include "pipelines/output_rect.h"
#include "pipelines/reference_group.h"
#include "pipelines/registration.h"

namespace lowlux {
namespace {

// For a stage that can fail for want of memory only.
template <void (*kStage)(Capture&)>
Result plain(Capture& capture) {
  kStage(capture);
  return kOk;
}

void saturateColours(Capture& capture) {
  capture.meanRgbLevel = applySaturation(capture.fusedLuma, capture.fusedU, capture.fusedV,
                                         capture.params.lSaturation);
}

constexpr Stage kStages[] = {
    {"merge the reference group", mergeReferenceGroup},
    {"register the frames", plain<registerFrames>},
    {"motion mask", plain<buildMotionMask>},
    {"neural mask", plain<computeNeuralMask>},
    {"align and match brightness", plain<matchBrightness>},
    {"colour mask", plain<buildColourMask>},
    {"protect faces", plain<protectFaces>},
    {"exposure weights", plain<buildExposureWeights>},
    {"ghost masks", plain<buildGhostMasks>},
    {"fuse exposures, map tones", plain<fuseExposures>},
    {"luma", plain<processLuma>},
    {"chroma", plain<processChroma>},
    {"saturation", plain<saturateColours>},
    {"compose at full size", plain<composeOutput>},
    {"denoise, refine, sharpen", plain<finishPicture>},
    {"crop and scale", finishOutputRect},
};

}  // namespace

std::span<const Stage> pipelineStages() { return kStages; }

}  // namespace lowlux
