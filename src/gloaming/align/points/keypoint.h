// A pixel of the reference that is worth following.
#pragma once

#include "base/geometry.h"
#include "gloaming/align/types/cow_array.h"

namespace lowlux::gloaming::align {

struct Keypoint {
  int x = 0;
  int y = 0;
  // A corner score, a Harris response or a gradient's length, by who set it last.
  float response = 0;

  Point<float> position() const { return {static_cast<float>(x), static_cast<float>(y)}; }

  friend bool operator==(const Keypoint&, const Keypoint&) = default;
};

using Keypoints = CowArray<Keypoint>;

}  // namespace lowlux::gloaming::align
