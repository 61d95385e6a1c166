#pragma once

#include <span>

#include "base/numbers.h"

namespace lowlux::facedetect {

// A Vynet model. A detector copies both blocks when it is made.
struct FaceModel {
  std::span<const u8> image;
  std::span<const u8> weights;
};

struct FaceModels {
  FaceModel detector;
  FaceModel landmarks;
  FaceModel verifier;
};

// The trained networks of models/.
FaceModels builtInModels();

}  // namespace lowlux::facedetect
