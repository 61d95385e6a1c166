#pragma once

#include <span>
#include <vector>

#include "base/owned_plane.h"
#include "base/result.h"

namespace lowlux {

// Measures how much the local structure of each frame differs from one frame's, the baseline's, by
// a census: each of a pixel's 11 x 11 neighbours is called darker than, like or brighter than the
// pixel's surroundings, and again than the pixel itself. A neighbour has changed when both
// verdicts differ between the two frames.
// Also: ghostDetectStart.
class GhostDetector {
 public:
  // `frames` are lumas of matched brightness and the mask's size; they are only read here. Pixels
  // are compared where `motionMask`, which must outlive the detector, is 255.
  GhostDetector(MemoryManager* memory, std::span<const ConstPlane<u8>> frames,
                ConstPlane<u8> motionMask);

  // Makes that frame the baseline and brings all maps up to date. An index that is no frame's is
  // refused and changes nothing.
  Result ghostDetectSetReference(int idxRef);

  // The share of changed neighbours, 255 standing for all; 0 outside the motion mask and for the
  // baseline itself. Valid until the next baseline is set.
  ConstPlane<u8> ghostDetectGetMap(int frame) const { return maps_[frame]; }

 private:
  static constexpr int kNoBaseline = -1;

  void match(int frame, Range rows);

  ConstPlane<u8> motionMask_;
  std::vector<OwnedPlane<i8>> smallMeans_;
  std::vector<OwnedPlane<i8>> largeMeans_;
  std::vector<OwnedPlane<u8>> maps_;
  int baseline_ = kNoBaseline;
};

}  // namespace lowlux
