// What the engine's caller, its control and its alignment all know of a run.
#pragma once

#include "base/orientation.h"
#include "lowlux.h"

namespace lowlux::gloaming {

inline constexpr int kGloamingMaxFrames = 12;

struct GloamingFace {
  int count = 0;
  FaceRect rect{};  // of the first face, in the frames' pixels
  OrientationCode orientation{};
};

}  // namespace lowlux::gloaming
