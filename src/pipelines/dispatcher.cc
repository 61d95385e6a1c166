/*
 * Chooses the pipeline for a request, checks its tuning and, where they are used, its faces, and
 * runs the stages on a Capture. The checks come before the Capture is built, so a refusal costs no
 * work on the picture. Running out of memory inside the run comes back as a Result.
 */
#include "pipelines/dispatcher.h"

#include "base/release.h"
#include "pipelines/capture.h"
#include "pipelines/stages.h"
#include "pipelines/validation.h"

namespace lowlux {

const VersionInfo& getCoreVersion() {
  static constexpr VersionInfo kVersion{.major = 1,
                                        .minor = 0,
                                        .build = LOWLUX_BUILD,
                                        .revision = LOWLUX_REVISION,
                                        .version = LOWLUX_MAKER "_LOWLUX_1.0." LOWLUX_BUILD_TEXT,
                                        .buildDate = LOWLUX_BUILD_DATE,
                                        .legalNotice = LOWLUX_LEGAL_NOTICE};
  return kVersion;
}

namespace {

// Nothing else of the caller's faces is read.
std::optional<OrientationCode> orientationOfFirst(const FaceList& faces) {
  return faces.count > 0 ? orientationOf(faces.orientations[0]) : std::nullopt;
}

}  // namespace

Result runFusionPipeline(const FusionCoreContext& context, const FrameList& list,
                         ImageRecord& output, CoreParams& params, const FaceList& faces,
                         Rect* cropRectOut) {
  // Both conditions count: a list that is no burst goes through pipeline B even with the flag at
  // 512.
  const bool isA = list.type == ListType::kBurst && context.initFlag == kInitPipelineA;
  const PipelineTraits& traits = isA ? kPipelineA : kPipelineB;
  if (const Result refusal = validateParams(traits, params)) return refusal;
  // A pipeline that finds faces itself ignores the caller's list, so a bad list cannot make it
  // refuse.
  const bool takesFaces = !traits.road.findsFaces;
  if (const Result refusal = takesFaces ? validateFaces(faces) : kOk) return refusal;

  return reportingOutOfMemory([&] {
    Capture capture(context.memory, traits, list, output, params,
                    takesFaces ? orientationOfFirst(faces) : std::nullopt);
    capture.cropRectOut = cropRectOut;
    const Result result = runStages(capture, [](const Stage&) {});
    // The capture's record may differ from the caller's, for example in a rounded size. It is
    // handed back only after all stages have succeeded.
    if (result == kOk) output = capture.output;
    return result;
  });
}

}  // namespace lowlux
