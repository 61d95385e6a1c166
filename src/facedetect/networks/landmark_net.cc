#include "facedetect/networks/landmark_net.h"

#include <cmath>

namespace lowlux::facedetect {
namespace {

float degreesOfSlope(float rise, float run) {
  constexpr float kDegreesPerRadian = 57.29578f;
  return static_cast<float>(std::atan(double{std::abs(rise / run)})) * kDegreesPerRadian;
}

float rollOf(Point<float> down) {
  const auto [dx, dy] = down;
  if (dy >= 0) return dx >= 0 ? degreesOfSlope(dx, dy) : 360 - degreesOfSlope(dx, dy);
  return dx >= 0 ? 90 + degreesOfSlope(dy, dx) : 180 + degreesOfSlope(dx, dy);
}

Chin chinOf(float roll) {
  if (roll <= 45 || roll >= 315) return Chin::kDown;
  if (roll < 135) return Chin::kRight;
  return roll <= 225 ? Chin::kUp : Chin::kLeft;
}

}  // namespace

FaceNetConfig FaceLandmarkNetConfig(const FaceModel& model) {
  return {.model = model,
          .crop = {},
          .mean = {103.52f, 116.28f, 123.675f},
          .scale = {0.017f, 0.017f, 0.017f}};
}

Result FaceLandmarkNetCreate(MemoryManager* memory, const FaceNetConfig& config,
                             FaceLandmarkNet& net) {
  if (const Result result = VynetNetHolderCreate(memory, config, net.holder)) return result;
  if (net.holder.outputs.size() != 1) return kInvalidArgument;
  net.points = FaceAlloc<Point<float>>(memory, FaceTensorCount(net.holder.outputs.front()) / 2);
  return kOk;
}

Result FaceLandmarkNetRun(FaceLandmarkNet& net) {
  if (const Result result = VynetNetHolderRun(net.holder)) return result;
  const Buffer<float>& values = net.holder.outputs.front().values;
  for (int i = 0; i < std::ssize(net.points); ++i) {
    net.points[i] = {values[2 * i], values[2 * i + 1]};
  }
  return kOk;
}

void FaceRollFromLandmarks(const LandmarkPoints& points, float offset, FaceRecord& face) {
  const Point<float> shift{offset, offset};
  const auto between = [&](int a, int b) {
    return ((points[a] + shift) + (points[b] + shift)) * 0.5f;
  };
  const float roll =
      rollOf(between(kFirstMouthCorner, kSecondMouthCorner) - between(kFirstEye, kSecondEye));
  face.roll = std::isnan(roll) ? 0 : roll;
  face.chin = chinOf(face.roll);
}

Result findLandmarks(FaceLandmarkNet& net, const ImageRecord& image, std::span<FaceRecord> faces) {
  if (std::ssize(net.points) < kLandmarkCount) return kInvalidArgument;
  const nn::Shape input = net.holder.input.shape;
  const Point<float> centre{input.width / 2.0f, input.height / 2.0f};
  for (FaceRecord& face : faces) {
    const InputPlacement placement =
        cropToInput(image, FaceBox::of(face.box.truncated()), CropRotation::kNone, net.holder);
    if (const Result result = FaceLandmarkNetRun(net)) return result;
    LandmarkPoints points;
    std::copy_n(net.points.begin(), points.size(), points.begin());
    FaceRollFromLandmarks(points, centre.x, face);
    for (int i = 0; i < kLandmarkCount; ++i) {
      const auto [x, y] = placement.inImage(points[i].x + centre.x, points[i].y + centre.y);
      face.landmarks[i] = {truncateTo<i32>(x), truncateTo<i32>(y)};
    }
  }
  return kOk;
}

}  // namespace lowlux::facedetect
