#include "facedetect/networks/verify_net.h"

#include <algorithm>

namespace lowlux::facedetect {
namespace {

constexpr int kNotAFace = 0;

int verdictOf(const FaceTensor& output) {
  int verdict = kNoVerdict;
  float best = 0;
  for (int i = 0; i < FaceTensorCount(output); ++i) {
    if (output.values[i] > best) {
      best = output.values[i];
      verdict = i;
    }
  }
  return verdict;
}

CropRotation uprighting(Chin chin) {
  switch (chin) {
    case Chin::kRight:
      return CropRotation::kClockwise;
    case Chin::kUp:
      return CropRotation::kHalfTurn;
    case Chin::kLeft:
      return CropRotation::kAnticlockwise;
    default:
      return CropRotation::kNone;
  }
}

}  // namespace

FaceNetConfig FaceVerifyNetConfig(const FaceModel& model) {
  return {.model = model,
          .crop = {.colourMode = ColourMode::kGrey},
          .mean = {128},
          .scale = {0.0078125f}};
}

Result FaceVerifyNetCreate(MemoryManager* memory, const FaceNetConfig& config, FaceVerifyNet& net) {
  return VynetNetHolderCreate(memory, config, net.holder);
}

Result FaceVerifyNetRun(FaceVerifyNet& net) {
  if (const Result result = VynetNetHolderRun(net.holder)) return result;
  std::ranges::transform(net.holder.outputs, net.verdicts.begin(), verdictOf);
  return kOk;
}

Result FaceVerifyDetections(FaceVerifyNet& net, const ImageRecord& image,
                            std::span<FaceRecord> faces) {
  for (FaceRecord& face : faces) {
    if (!face.isPresent()) continue;
    cropToInput(image, FaceBox::of(face.box.truncated()), uprighting(*face.chin), net.holder);
    if (const Result result = FaceVerifyNetRun(net)) return result;
    if (net.verdicts.front() == kNotAFace) face.remove();
  }
  return kOk;
}

}  // namespace lowlux::facedetect
