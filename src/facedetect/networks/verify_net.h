// The network that takes a second look at a face, turned upright and in grey.
#pragma once

#include "facedetect/face_record.h"
#include "facedetect/networks/net_holder.h"

namespace lowlux::facedetect {

inline constexpr int kNoVerdict = -1;

struct FaceVerifyNet {
  VynetNetHolder holder;
  // For each output of the last run, the first of its largest values, if that is above 0.
  std::array<int, kMostOutputs> verdicts{};
};

FaceNetConfig FaceVerifyNetConfig(const FaceModel& model);

// As VynetNetHolderCreate.
[[nodiscard]] Result FaceVerifyNetCreate(MemoryManager* memory, const FaceNetConfig& config,
                                         FaceVerifyNet& net);

[[nodiscard]] Result FaceVerifyNetRun(FaceVerifyNet& net);

// Removes what the network holds to be no face. Without a verdict a face stays.
[[nodiscard]] Result FaceVerifyDetections(FaceVerifyNet& net, const ImageRecord& image,
                                          std::span<FaceRecord> faces);

}  // namespace lowlux::facedetect
