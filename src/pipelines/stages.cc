#include "pipelines/stages.h"

#include "base/parallel.h"
#include "core/tones/saturation.h"
#include "pipelines/align/brightness_matching.h"
#include "pipelines/align/motion_mask.h"
#include "pipelines/align/reference_group.h"
#include "pipelines/align/registration.h"
#include "pipelines/chroma/chroma_stage.h"
#include "pipelines/faces/face_protection.h"
#include "pipelines/faces/neural_mask.h"
#include "pipelines/faces/portrait.h"
#include "pipelines/luma/luma_stage.h"
#include "pipelines/masks/colour_mask.h"
#include "pipelines/masks/exposure_weights.h"
#include "pipelines/masks/frame_masks.h"
#include "pipelines/masks/ghost_masks.h"
#include "pipelines/output/composition.h"
#include "pipelines/output/finishing.h"
#include "pipelines/output/output_rect.h"
#include "pipelines/tones/exposure_fusion.h"
#include "pipelines/tones/tone_mapping.h"
#include "threadpool/row_bands.h"

namespace lowlux {
namespace {

// For a stage that fails only when memory runs out, which it throws.
template <void (*kStage)(Capture&)>
Result plain(Capture& capture) {
  kStage(capture);
  return kOk;
}

// The stages run at the same time, so none may write what another uses. Nor may one change what it
// reads itself: if memory runs out, it starts again on its own.
template <void (*... kStages)(Capture&)>
void sideBySide(Capture& capture) {
  runTogether([&] { kStages(capture); }...);
}

// The face's memory is taken first: whether there is room for it must not depend on how far the
// search for ghosts has got.
void protectFacesAndFindGhosts(Capture& capture) {
  const std::unique_ptr<MemoryPool> faceMemory = takeFaceMemory(capture);
  runTogether([&] { protectFaces(capture, faceMemory.get()); }, [&] { markGhostRegions(capture); });
}

// With the built-in tuning the colours change by rounding only; what counts is their mean level.
void saturateColours(Capture& capture) {
  capture.meanRgbLevel = applySaturation(capture.fusedLuma, capture.fusedU, capture.fusedV,
                                         capture.params.lSaturation);
}

constexpr Stage kStages[] = {
    {"find a face to merge around", findPortrait},
    {"merge the reference group", mergeReferenceGroup},
    {"register the frames", plain<registerFrames>},
    {"motion mask", plain<buildMotionMask>},

    {"find the caller's person", plain<computeNeuralMask>},
    {"align and match brightness", plain<matchBrightness>},

    {"colour mask", plain<buildColourMask>},
    {"protect faces, find ghosts", plain<protectFacesAndFindGhosts>},
    {"exposure weights", plain<buildExposureWeights>},
    {"frame masks", plain<buildFrameMasks>},
    {"fuse exposures", plain<fuseExposures>},
    // Tone mapping is a long chain on one thread. The others prepare the chroma and the output.
    {"map tones", plain<sideBySide<mapTones, weighColours, fitFrameMasks>>},

    {"luma", plain<processLuma>},
    {"chroma", plain<processChroma>},
    {"saturation", plain<saturateColours>},

    {"compose at full size", plain<composeOutput>},
    {"denoise, refine, sharpen", plain<finishPicture>},
    {"crop and scale", finishOutputRect},
};

}  // namespace

Result runStages(Capture& capture, FunctionRef<void(const Stage&)> afterStage) {
  // Starting threads for each small step would cost a busy machine more than the steps.
  if (const int helpers = usableThreads() - 1) capture.helpers = ThreadPool_Create(helpers);
  const LentPool lent(capture.helpers.get());
  for (const Stage& stage : kStages) {
    if (const Result failure = stage.run(capture)) return failure;
    afterStage(stage);
  }
  return kOk;
}

}  // namespace lowlux
