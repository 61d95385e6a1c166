// The network that proposes faces: for every anchor, a score of each class and four offsets.
#pragma once

#include "facedetect/face_record.h"
#include "facedetect/networks/anchors.h"
#include "facedetect/networks/net_holder.h"

namespace lowlux::facedetect {

struct DetectorConfig {
  FaceNetConfig net;
  std::span<const AnchorLevel> levels;
  int classes = 2;  // the background, and then as many of Chin from kDown on
  float scoreThreshold = 0;
  int mostCandidates = 0;  // when more anchors fire, the best go on to suppression
  bool findsLandmarks = true;
  bool verifies = true;
};

struct FaceDetectorNet {
  DetectorConfig config;
  VynetNetHolder holder;
  Buffer<Anchor> anchors;
  FaceList candidates;
};

DetectorConfig FaceDetectorNetConfig(const FaceModel& model);

// As VynetNetHolderCreate; kInvalidArgument unless there are 2 to 5 classes, and the network's
// outputs are in turn the scores and the offsets of each level, for all anchors of a cell.
[[nodiscard]] Result FaceDetectorNetCreate(MemoryManager* memory, const DetectorConfig& config,
                                           FaceDetectorNet& net);

// From the holder's input to the candidates: suppressed, best first, in pixels of the input.
[[nodiscard]] Result FaceDetectorNetRun(FaceDetectorNet& net);

// Takes faces found in a crop that was turned by quarters back to the unturned crop.
void FaceBoxesUnrotate(std::span<FaceRecord> faces, Size input, CropRotation rotation);

}  // namespace lowlux::facedetect
