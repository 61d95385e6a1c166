// One Vynet network with everything it runs on: a writable copy of its image, a workspace, and
// tensors for its one input and its outputs. All is taken at creation; only the weights stay where
// the model has them.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "facedetect/crop.h"
#include "facedetect/face_models.h"
#include "facedetect/face_tensor.h"
#include "vynet/vynet.h"

namespace lowlux::facedetect {

inline constexpr std::size_t kMostOutputs = 15;

struct FaceNetConfig {
  FaceModel model;
  bool quantised = false;  // the network takes and gives bytes
  CropSettings crop;
  std::array<float, 3> mean{};  // the network sees (value - mean) * scale, plane by plane
  std::array<float, 3> scale{};
};

struct VynetNetRelease {
  void operator()(vynet::VynNet* net) const { vynet::mf_Vyn_Release(net); }
};

struct VynetNetHolder {
  FaceNetConfig config;
  FaceTensor input;
  std::vector<FaceTensor> outputs;

  Buffer<u8> image;
  Buffer<u8> workspace;
  Buffer<u8> stagedInput;
  Buffer<u8> stagedOutputs;
  std::unique_ptr<vynet::VynNet, VynetNetRelease> net;  // lies in `image`, so it must go first
};

// Fills a new holder, whose tensors have the shapes that the model gives them. kInvalidArgument for
// too many outputs, an input that the crop does not fill, or floats where the configuration says
// bytes; else the code of mf_Vyn_Init. Throws std::bad_alloc.
[[nodiscard]] Result VynetNetHolderCreate(MemoryManager* memory, const FaceNetConfig& config,
                                          VynetNetHolder& holder);

// Normalises the input in place and runs the network. A failure leaves the outputs as they were.
[[nodiscard]] Result VynetNetHolderRun(VynetNetHolder& holder);

// Where the input's pixels lie in the image.
struct InputPlacement {
  Point<float> origin;
  Point<float> step;

  Point<float> inImage(float x, float y) const {
    return {x * step.x + origin.x, y * step.y + origin.y};
  }
};

// Fills the input from a rectangle of an image that FaceDetectorCheckImage has accepted.
InputPlacement cropToInput(const ImageRecord& image, const FaceBox& rect, CropRotation rotation,
                           VynetNetHolder& holder);

}  // namespace lowlux::facedetect
