// What all the face steps together are for.
#include <gtest/gtest.h>

#include "pipelines/stages.h"
#include "pipelines/test_capture.h"
#include "simulation/camera.h"

namespace lowlux::test {
namespace {

constexpr Size kSize{1280, 960};
// Left, top, right and bottom, so 230 by 280 pixels. It stays more than 16 pixels away from the
// picture's borders, which lets distanceOnFace shift it by kReach in each direction.
constexpr Rect kFace{370, 500, 600, 780};

// The head stands before the shop's window, and in the reference frame always in the same place.
std::vector<simulation::Frame> shootHead(float sway) {
  simulation::Scene scene = simulation::nightScene(kSize.width, kSize.height);
  simulation::addPerson(scene, {490, 640, 240, sway});
  return simulation::shootBurst(scene, simulation::kUsualEvs, 400);
}

simulation::Frame pictureOf(std::vector<simulation::Frame> frames, const PipelineTraits& traits,
                            bool withFaceSteps) {
  FrameList list;
  // By reference, so that the records come from the frames that live until the function returns.
  // The exposure is stored first because the next statement moves count on.
  for (simulation::Frame& frame : frames) {
    list.evComp[list.count] = simulation::kUsualEvs[list.count];
    list.frames[list.count++] = frame.record();
  }
  simulation::Frame picture(kSize.width, kSize.height);
  Capture capture(nullptr, traits, list, picture.record(), CoreParams{}, OrientationCode::k0);
  // Without the face steps this hook wipes what they produced, so that other stages find no
  // person. The score is zeroed in place and keeps its size, while the two masks are dropped.
  const auto forgetFace = [&](const Stage&) {
    if (withFaceSteps) return;
    fillPlane(capture.personScore, 0);
    capture.personWeight = {};
    capture.personProtection = {};
  };
  EXPECT_EQ(runStages(capture, forgetFace), kOk);
  // Guards the comparison: if no person were found with the steps on, both settings would give the
  // same picture.
  EXPECT_EQ(capture.hasPerson(), withFaceSteps);
  return picture;
}

// Where the two fit best: pictures are cropped to what all their frames cover.
double distanceOnFace(simulation::Frame a, simulation::Frame b) {
  constexpr int kReach = 16;
  int least = std::numeric_limits<int>::max();
  for (int y = kFace.top - kReach; y <= kFace.top + kReach; ++y) {
    for (int x = kFace.left - kReach; x <= kFace.left + kReach; ++x) {
      // An int is wide enough: 64400 pixels differing by 255 add up to about 16.4 million.
      int sum = 0;
      forEachSample([&](u8 p, u8 q) { sum += absoluteDifference(p, q); },
                    lumaOf(a.record()).crop(kFace),
                    lumaOf(b.record()).crop(Rect::at({x, y}, kFace.size())));
      least = std::min(least, sum);
    }
  }
  return double(least) / kFace.size().area();
}

TEST(FaceRoad, KeepsAMovingHeadCloserToItsOneFrame) {
  const std::vector still = shootHead(0);
  const std::vector moving = shootHead(8);
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    // Each moving picture is compared with the still one made under the same setting, so a change
    // that the face steps make to both does not count as harm.
    const auto harmOfMoving = [&](bool withFaceSteps) {
      return distanceOnFace(pictureOf(moving, *traits, withFaceSteps),
                            pictureOf(still, *traits, withFaceSteps));
    };
    EXPECT_LT(harmOfMoving(true), harmOfMoving(false));
  }
}

}  // namespace
}  // namespace lowlux::test
