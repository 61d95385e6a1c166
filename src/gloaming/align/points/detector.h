// Chooses the points of the reference that are followed into the other frames.
#pragma once

#include <optional>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "gloaming/align/points/keypoint.h"

namespace lowlux::gloaming::align {

enum class Selection {
  kSpread,   // for a mesh: about 200 corners away from the edge, with a share for the face
  kCounted,  // for single models: about maxFeatures corners, whatever the mask says
};

struct DetectorParams {
  MemoryManager* memory = nullptr;
  int maxFeatures = 250;
  int levelCount = 1;                 // with more, nothing is detected
  int edgeThreshold = 31;             // pixels along the edge that kSpread leaves out
  Plane<const u8> mask = {};          // of any scale
  std::optional<Rect> faceRect = {};  // in the mask's pixels
};

inline DetectorParams DetectorParamsInit(MemoryManager* memory, int maxFeatures, int levelCount = 1,
                                         int edgeThreshold = 31) {
  return {memory, maxFeatures, levelCount, edgeThreshold};
}

struct Detection {
  Keypoints keypoints;
  bool tooFew = false;  // kCounted fell short
};

// 20, or less for an image that is mostly dark.
int ChooseFastThreshold(ConstPlane<u8> image);

Detection DetectAndSelectCorners(const DetectorParams& params, ConstPlane<u8> image, int threshold,
                                 Selection selection);

// The same with the threshold that suits the image. kCounted fills up with random points.
Detection DetectReferenceCorners(const DetectorParams& params, ConstPlane<u8> image,
                                 Selection selection);

}  // namespace lowlux::gloaming::align
