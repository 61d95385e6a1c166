#pragma once

#include <span>

#include "base/numbers.h"

namespace lowlux::facedetect {

// A Vynet model. A detector copies the image when it is made, and reads the weights where they are,
// at an address for floats, until it is released.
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
