/*
 * Runs the engine over the frames that share the highest EV, leaves the result in the reference's
 * own pixels, and post-processes the frame below with a variant of the same parameters. It relies
 * on the darkest-first order, in which the group starts at refIndex and reaches to the end of the
 * list. Only after the engine has succeeded are the merged frames dropped, but for one that stays
 * as the motion witness. On failure the list keeps all its frames.
 */
#include "pipelines/align/reference_group.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "base/log.h"
#include "core/denoise/block_denoiser.h"
#include "gloaming/control/engine.h"

namespace lowlux {

using namespace gloaming;

namespace {

// The mask is bright on the person, so it is the background that the engine aligns by dense flow.
constexpr int kDarkRegion = 1;

// Frames beyond the engine's capacity stay out of the merge.
std::vector<ImageRecord> groupOf(const Capture& capture) {
  std::vector<ImageRecord> group;
  // With refIndex 2 and 6 frames, the group is frames 2 to 5, as far as the engine's capacity
  // allows.
  const int end = std::min(capture.activeCount(), capture.refIndex + kGloamingMaxFrames);
  for (int i = capture.refIndex; i < end; ++i) group.push_back(capture.frames[i].image);
  return group;
}

Result runEngine(Capture& capture) {
  const std::vector<ImageRecord> group = groupOf(capture);
  if (group.size() < 2) {
    return refuse(kInvalidArgument, "only one frame has the highest EV, %g",
                  capture.reference().evComp);
  }
  GloamingHandle engine;
  if (const Result failure = createOnOnePool(capture.memory, engine, capture.helpers.get())) {
    return failure;
  }
  // This has to come before the portrait is reset, because it reads the face from it.
  GloamingParams params = paramsForGroup(capture);
  if (capture.portrait) {
    // Without a scene mask the engine still merges, aligning frame by frame.
    std::ignore =
        GloamingCheckScene(*engine, grayImageOf(capture.portrait->personMask), kDarkRegion);
    capture.portrait.reset();
  }

  // The copied record still points to the reference's pixels, so the merge lands there and the
  // frame needs no new image.
  ImageRecord merged = capture.reference().image;
  if (const Result failure = GloamingProcess(*engine, params, group, &merged)) return failure;
  if (const Result failure = GloamingPostProcess(*engine, params, merged)) return failure;
  if (capture.traits.road.printsEngineVersion) printLine("%s", GloamingGetVersion().version);

  // Without a darker frame the work ends here. The frame below is never part of the merge; it gets
  // the post-processing alone.
  Frame* below = capture.belowReference();
  if (!below) return kOk;
  return GloamingPostProcess(*engine, paramsForFrameBelow(capture, params), below->image);
}

void dropMergedFrames(Capture& capture) {
  // With refIndex 1, an offset of 3 and 4 frames, min(4, 3) picks frame 3, the last one. runEngine
  // has refused a group of one, so a frame after the reference exists.
  const int witness =
      std::min(capture.refIndex + capture.traits.group.witnessOffset, capture.activeCount() - 1);
  // The witness is moved out first, since the resize destroys everything behind the reference.
  capture.motionWitness = std::move(capture.frames[witness]);
  capture.frames.resize(capture.refIndex + 1);
}

}  // namespace

Result mergeReferenceGroup(Capture& capture) {
  if (!capture.isBurst()) return kOk;
  if (const Result failure = runEngine(capture)) return failure;
  dropMergedFrames(capture);
  Frame* below = capture.belowReference();
  if (below && capture.traits.group.denoisesBelow) {
    const auto sigma = static_cast<float>(capture.params.lBlockDenoiseSigma);
    // Works in place on the luma that the engine has already post-processed.
    denoiseBlocks(capture.memory, lumaOf(below->image), sigma);
  }
  return kOk;
}

GloamingParams paramsForGroup(const Capture& capture) {
  const CoreParams& tuning = capture.params;
  GloamingParams params = GloamingGetDefaultParam();
  // groupOf puts the reference first, so its index within the group is 0, whatever refIndex is.
  GloamingSetRefIndex(params, 0);
  GloamingSetDenoiseLevel(params, tuning.lDenoiseLevel);
  GloamingSetRefineEnable(params, tuning.lRefineEnable);
  GloamingSetRefineStrength(params, tuning.lRefineStrength);
  GloamingSetRefineRadius(params, tuning.lRefineRadius);
  GloamingSetPrefilterKind(params, tuning.lPrefilterKind);
  GloamingSetPrefilterSizeY(params, tuning.lPrefilterSizeY);
  GloamingSetPrefilterSizeUV(params, tuning.lPrefilterSizeUV);
  GloamingSetPrefilterDownscaleUV(params, tuning.lPrefilterDownscaleUV);
  GloamingSetLearnedFilterSet(params, tuning.lLearnedFilterSet);
  GloamingSetLumaDenoiseMode(params, tuning.lLumaDenoiseMode);
  GloamingSetLumaDenoiseStrength(params, tuning.lLumaDenoiseStrength);
  GloamingSetChromaDenoiseMode(params, tuning.lChromaDenoiseMode);
  GloamingSetChromaDenoiseStrength(params, tuning.lChromaDenoiseStrength);
  GloamingSetLumaPostDenoiseMode(params, tuning.lLumaPostDenoiseMode);
  GloamingSetLumaPostDenoiseStrength(params, tuning.lLumaPostDenoiseStrength);
  // Otherwise the align mode stays at the engine's default.
  if (capture.traits.road.alignsGroupInBatch) GloamingSetAlignMode(params, kAlignBatch);
  if (const auto& portrait = capture.portrait) {
    GloamingSetFaceRect(params, {1, portrait->face, portrait->orientation});
  }
  return params;
}

// The parameters come by value, so the group's own stay untouched. What is not set here, such as
// the refinement and the prefilter, carries over from the group.
GloamingParams paramsForFrameBelow(const Capture& capture, GloamingParams groupParams) {
  GloamingSetLumaDenoiseStrength(groupParams, capture.params.lLumaDenoiseStrength2);
  GloamingSetDenoiseLevel(groupParams, 0);
  GloamingSetLearnedFilterSet(groupParams, 0);
  GloamingSetLumaPostDenoiseMode(groupParams, 0);
  GloamingSetLumaPostDenoiseStrength(groupParams, 0);
  return groupParams;
}

}  // namespace lowlux
