// The network that finds eyes, nose and mouth in a face's box, and so which way up the face is.
#pragma once

#include "facedetect/face_record.h"
#include "facedetect/networks/net_holder.h"

namespace lowlux::facedetect {

using LandmarkPoints = std::array<Point<float>, kLandmarkCount>;

struct FaceLandmarkNet {
  VynetNetHolder holder;
  Buffer<Point<float>> points;  // of the last run, in pixels of the input, from its centre
};

FaceNetConfig FaceLandmarkNetConfig(const FaceModel& model);

// As VynetNetHolderCreate; kInvalidArgument unless there is one output, with an x and a y for
// each point.
[[nodiscard]] Result FaceLandmarkNetCreate(MemoryManager* memory, const FaceNetConfig& config,
                                           FaceLandmarkNet& net);

[[nodiscard]] Result FaceLandmarkNetRun(FaceLandmarkNet& net);

// Sets roll and chin by the line from between the eyes to the middle of the mouth. Where there is
// no such line the face is upright. `offset`, added to every coordinate, only affects rounding.
void FaceRollFromLandmarks(const LandmarkPoints& points, float offset, FaceRecord& face);

// Gives each face its landmarks, roll and chin, from the first five of the net's points.
[[nodiscard]] Result findLandmarks(FaceLandmarkNet& net, const ImageRecord& image,
                                   std::span<FaceRecord> faces);

}  // namespace lowlux::facedetect
