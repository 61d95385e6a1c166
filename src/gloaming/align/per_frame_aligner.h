// The per-frame aligner for frames that arrive one by one. RunPerFrameAligner is this for a burst.
#pragma once

#include "gloaming/align/align_job.h"
#include "gloaming/align/models/mesh_models.h"
#include "gloaming/align/tracking/feature_tracker.h"

namespace lowlux::gloaming::align {

// Of the job it reads neither the frame count nor the callback, and it writes no status.
class PerFrameAligner {
 public:
  // The job, and its mask, must outlive the aligner.
  explicit PerFrameAligner(const AlignJob& job);

  // Before any other frame. Keeps nothing of the reference's pixels.
  [[nodiscard]] Result PrepareReference(const AlignedFrame& reference);

  // Fills the frame's grid and model. Frames may be aligned side by side.
  void AlignFrame(AlignedFrame& frame) const;

 private:
  bool hasFace() const { return !faceMask_.empty(); }
  void markFace(const GloamingFace& face);
  MeshModels AlignFrameToReference(TrackedImage image) const;

  const AlignJob& job_;
  const PointSetList settings_;
  FeatureTracker tracker_;
  OwnedPlane<u8> faceMask_;  // the scene mask with the face marked; empty without a face
  SceneLabels scene_;
};

}  // namespace lowlux::gloaming::align
