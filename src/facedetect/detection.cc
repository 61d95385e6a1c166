/*
 * Takes an image from candidates to reported faces. Each region's candidates are moved from the
 * network's input to pixels of the image and gathered in one list with room for all regions
 * together. Overlaps are suppressed only after the last region, so a face found in two of them
 * counts once. Landmarks, verification and the drop list then work on that list, where a rejected
 * face is marked and not erased, which keeps the order by area for the report.
 */
#include "facedetect/detection.h"

#include "facedetect/suppression.h"

namespace lowlux::facedetect {
namespace {

Result proposeFaces(FaceDetectorContext& context, const ImageRecord& image,
                    std::optional<FaceRectList> regions) {
  const FaceRect whole[] = {{0, 0, image.i32Width, image.i32Height}};
  context.faces.clear();
  // No list means the whole image, but a list that is present and empty means no region, and so no
  // faces.
  for (const FaceRect& region : regions.value_or(whole)) {
    if (const Result result = FaceDetectRegion(context, image, FaceBox::of(region))) return result;
  }
  FaceNms(context.faces, SortKey::kScore, kSameFaceOverlap);
  sortFaces(context.faces, SortKey::kArea);
  return kOk;
}

DetectedFace reportOf(const FaceRecord& face) {
  // Taken from the detected box, as the reported square would hide its shape.
  const float aspect = face.box.width() / face.box.height();
  return {.rcFace = face.box.squared().truncated(),
          .lfaceOrient = orientationOf(90 * static_cast<int>(*face.chin)).value(),
          .lfaceID = face.trackId,
          .ffaceScore = face.score,
          .lfaceRoll = truncateTo<i32>(face.roll),
          .ptfaceLandmark = face.landmarks,
          .lfaceAspect = aspect < 0.5f || aspect > 2.0f};
}

}  // namespace

Result FaceDetectRegion(FaceDetectorContext& context, const ImageRecord& image,
                        const FaceBox& region) {
  if (!region.hasArea()) return kOk;
  FaceDetectorNet& net = context.detector;
  InputPlacement placement = cropToInput(image, region, CropRotation::kNone, net.holder);
  if (const Result result = FaceDetectorNetRun(net)) return result;

  const PadMode padMode = net.holder.config.crop.padMode;
  if (padMode != PadMode::kPad && padMode != PadMode::kStretch) return kOk;
  // A padded crop has the input's shape, so one step serves both directions.
  if (padMode == PadMode::kPad) placement.step.y = placement.step.x;
  // A copy, so that the network's candidates stay in pixels of its input.
  for (FaceRecord face : net.candidates) {
    if (context.faces.isFull()) break;
    const Point<float> from = placement.inImage(face.box.left, face.box.top);
    const Point<float> to = placement.inImage(face.box.right, face.box.bottom);
    face.box = {from.x, from.y, to.x, to.y};
    context.faces.append(face);
  }
  return kOk;
}

Result FaceDetectFrame(FaceDetectorContext& context, const ImageRecord& image,
                       const FaceSearch& search) {
  if (search.selectMode < kSelectAlike || search.modelIndex != kModelIndex) {
    return kUnsupportedRequest;
  }
  const DetectorConfig& config = context.detector.config;
  Result result = proposeFaces(context, image, search.regionList);
  if (result == kOk && config.findsLandmarks) {
    result = findLandmarks(context.landmarks, image, context.faces);
  }
  if (result == kOk && config.verifies) {
    result = FaceVerifyDetections(context.verifier, image, context.faces);
  }
  for (FaceRecord& face : context.faces) {
    if (FaceDropListHit(face, search.dropList)) face.remove();
  }
  return result;
}

FaceDetectorResult FaceResultFill(std::span<const FaceRecord> faces, u32 selectMode, int maxFaces) {
  FaceDetectorResult reported;
  for (const FaceRecord& face : faces) {
    // Presence is tested before reportOf, which reads the chin that a removed face lacks.
    if (!face.isPresent() || std::ssize(reported) == maxFaces) continue;
    const DetectedFace report = reportOf(face);
    // Under kSelectAlike, faces turned by 0, 90 and 0 degrees give the first and the third; the
    // one left out takes no room from maxFaces.
    const bool alike = reported.empty() || report.lfaceOrient == reported.front().lfaceOrient;
    if (alike || selectMode == kSelectAll) reported.push_back(report);
  }
  return reported;
}

}  // namespace lowlux::facedetect
