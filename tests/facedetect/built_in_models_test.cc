// The trained networks, on a drawn person in a noisy night street.
#include <gtest/gtest.h>

#include "base/plane_extremes.h"
#include "drova/mask/nn_mask.h"
#include "facedetect/face_detector.h"
#include "kernels/turn.h"
#include "simulation/camera.h"

namespace lowlux::facedetect {
namespace {

// Square, so that a quarter turn fits an image of the same size.
constexpr int kSide = 384;

FaceDetectorResult facesIn(const simulation::Scene& scene, int clockwiseDegrees) {
  simulation::Frame frame = simulation::shootBurst(scene, {6}, 1600).front();
  Image turned = wicken::imageCreate(nullptr, {kSide, kSide}, frame.record().u32Format).value();
  turnPlane(lumaOf(frame.record()), lumaOf(turned.record), clockwiseDegrees);
  // Moves the two chroma bytes of a pixel as one, or a turn would mix them up.
  turnPlane<2>(chromaOf(frame.record()), chromaOf(turned.record), clockwiseDegrees);

  FaceDetectorHandle detector;
  FaceDetectorResult faces;
  EXPECT_EQ(FaceDetectorInit(nullptr, detector, 1), kOk);
  EXPECT_EQ(FaceDetectorProcess(*detector, turned.record, faces), kOk);
  return faces;
}

TEST(BuiltInModels, FindAPersonWhicheverWayUpAndNobodyInAnEmptyStreet) {
  simulation::Scene scene = simulation::nightScene(kSide, kSide);
  EXPECT_TRUE(facesIn(scene, 0).empty());

  simulation::Person person = simulation::passerBy(kSide, kSide);
  addPerson(scene, person);
  for (const int degrees : {0, 90, 180, 270}) {
    SCOPED_TRACE(degrees);
    const FaceDetectorResult faces = facesIn(scene, degrees);
    ASSERT_EQ(faces.size(), 1u);
    // An image turned clockwise by 90 degrees shows a face at 270.
    EXPECT_EQ(degreesOf(faces[0].lfaceOrient), (360 - degrees) % 360);
    // The first two landmarks are the eyes, so half their sum is the middle between them.
    const Point<i32> eyes = faces[0].ptfaceLandmark[0] + faces[0].ptfaceLandmark[1];
    EXPECT_NEAR(eyes.x / 2, person.eyesX, person.faceWidth / 5);
    EXPECT_NEAR(eyes.y / 2, person.eyesY, person.faceWidth / 5);
    // Turns the expected point with the image: x becomes 383 - y and y the old x. For example,
    // 100, 50 moves to 333, 100.
    person.eyesY = std::exchange(person.eyesX, kSide - 1 - person.eyesY);
  }
}

TEST(BuiltInModels, MarkThePersonAndLeaveTheStreetAtZero) {
  for (const Size size : {Size{640, 480}, Size{kSide, kSide}}) {
    SCOPED_TRACE(size.width);
    simulation::Scene scene = simulation::nightScene(size.width, size.height);
    const simulation::Person person = simulation::passerBy(size.width, size.height);
    addPerson(scene, person);
    simulation::Frame frame = simulation::shootBurst(scene, {6}, 1600).front();
    OwnedPlane<u8> mask(nullptr, size);
    ASSERT_EQ(drova::ComputeNnMask(nullptr, frame.record(), mask, OrientationCode::k0), kOk);

    const int x = person.eyesX, y = person.eyesY, width = person.faceWidth;
    // From the eyes down to one and a half face widths below them, a strip half a face wide has to
    // be marked at half strength or more. The two checks after it ask for zero only well above and
    // well to the left, so the soft edge of the mask is left open.
    EXPECT_GE(lowestSample(mask.crop({x - width / 4, y, x + width / 4, y + 3 * width / 2})), 128);
    EXPECT_EQ(highestSample(mask.rows({0, y - 3 * width / 2})), 0);
    EXPECT_EQ(highestSample(mask.crop({0, 0, x - 2 * width, size.height})), 0);
  }
}

}  // namespace
}  // namespace lowlux::facedetect
