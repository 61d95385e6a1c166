// Aligns each frame by a mesh of models, and the face in it by one of its own.

#include "gloaming/align/per_frame_aligner.h"

#include "gloaming/align/frame_aligner.h"
#include "gloaming/align/grids/face_region.h"
#include "gloaming/align/grids/position_grids.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kMinFacePairs = 9;
// Only one in so many pairs on the face helps with the mesh, so that the face does not rule it.
constexpr int kFaceThinning = 6;

PointSetList settingsFor(int meshSize) {
  const int meshLevel = meshSize == 12 ? 2 : meshSize == 1 ? -1 : 0;
  return {.modelType = ModelType::kHomography,
          .fitThreshold = 0.5f,
          .meshLevel = meshLevel,
          .gridSide = meshSize};
}

}  // namespace

PerFrameAligner::PerFrameAligner(const AlignJob& job)
    : job_(job), settings_(settingsFor(job.meshSize)) {}

Result PerFrameAligner::PrepareReference(const AlignedFrame& reference) {
  tracker_ = TrackerConfigure(job_, reference.luma.size());
  if (!job_.sceneMask.empty() && job_.faceBlock && job_.faceBlock->count > 0) {
    markFace(*job_.faceBlock);
  }
  scene_.mask = tracker_.sceneMask;
  TrackedImage image = imageOf(reference);
  return DetectKeypoints(tracker_, image, Selection::kSpread);
}

void PerFrameAligner::markFace(const GloamingFace& face) {
  const Rect given{face.rect.left, face.rect.top, face.rect.right, face.rect.bottom};
  tracker_.faceRect = FaceRegionGrow(given, job_.sceneMask, face.orientation);
  faceMask_ = clonePlane(job_.memory, job_.sceneMask);
  MarkFaceRegion(faceMask_, *tracker_.faceRect);
  tracker_.sceneMask = faceMask_;
  scene_.summary = SummariseMaskCells(faceMask_);
}

void PerFrameAligner::AlignFrame(AlignedFrame& frame) const {
  const MeshModels models = AlignFrameToReference(imageOf(frame));
  frame.model = models.global;
  ModelsToMotionGrid(models, job_.meshSize, faceMask_, frame.luma.size(), job_.gridStep,
                     frame.grid);
  if (hasFace()) SmoothGridAtFaceBoundary(job_.memory, faceMask_, job_.gridStep, frame.grid);
}

// All identities for a frame that cannot be followed: in the dark or on a tripod it is still
// worth merging, and the ghost maps keep out what has moved.
MeshModels PerFrameAligner::AlignFrameToReference(TrackedImage image) const {
  MatchedPairs pairs, facePairs;
  for (const MatchedPair& pair : trackPairs(tracker_, image)) {
    const Point<float> nearest = pair.source + Point<float>{0.5f, 0.5f};
    (hasFace() && labelAt(faceMask_, nearest) == Label::kFace ? facePairs : pairs).Append(pair);
  }
  for (int i = 0; i < facePairs.size(); i += kFaceThinning) pairs.Append(facePairs[i]);

  MeshModels models;
  if (EstimateFrameModels(settings_, scene_, pairs, image.luma.size(), models) != kOk) return {};
  if (facePairs.size() < kMinFacePairs) {
    models.face = models.global;
  } else if (FitCheckedModel(settings_, facePairs, models.face, settings_.faceThreshold) != kOk) {
    models.face = models.masked;
  }
  return models;
}

}  // namespace lowlux::gloaming::align

namespace lowlux::gloaming {

Result RunPerFrameAligner(AlignJob& job, std::span<AlignedFrame> frames) {
  align::clearResults(job, frames);
  align::PerFrameAligner aligner(job);
  const Result result = aligner.PrepareReference(frames[job.refIndex]);
  if (result != kOk) return result;
  align::forEachMovedFrame(job, [&](int frame) { aligner.AlignFrame(frames[frame]); });
  return kOk;
}

}  // namespace lowlux::gloaming
