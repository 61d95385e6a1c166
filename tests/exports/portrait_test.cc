// Whole captures with a person. Mode 1 finds the face itself; mode 0 is told where it is.
#include <unistd.h>

#include <filesystem>
#include <future>
#include <random>

#include "exports/shots.h"
#include "support/no_threads.h"

namespace lowlux::test {
namespace {

using simulation::Person;

constexpr ImageShape kSquare{1280, 1280};
constexpr Person kSitter{680, 760, 300, 3};

std::vector<simulation::Frame> shoot(ImageShape shape, Person person,
                                     const std::vector<float>& evs) {
  simulation::Scene scene = simulation::nightScene(shape.width, shape.height);
  simulation::addPerson(scene, person);
  return simulation::shootBurst(scene, evs, kIso);
}

Burst portraitBurst(bool turned = false) {
  // Simulated once for all tests. burstOf paints a new burst from it each time, so a test may
  // change or move its own.
  static auto shots = shoot(kSquare, kSitter, kUsualEvs);
  return burstOf(shots, kSquare, turned);
}

void tellOfFace(const Handle& handle, FaceRect rect, int32_t degrees) {
  const FaceParam faces{&rect, &degrees, 1};
  EXPECT_EQ(CRV_LX_SetFaceParam(handle.get(), &faces), CRV_LX_OK);
}

long threadCount() {
  // Linux keeps one entry here for each thread of the process, and the empty braces are the end
  // iterator.
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

class Portrait : public testing::TestWithParam<uint32_t> {
 protected:
  // As wide as the sitter's face and centred on it: 680 - 150 = 530 and 680 + 150 = 830.
  static constexpr FaceRect kFace{530, 620, 830, 980};

  // The handle is declared further down, but members are built before this body runs.
  Portrait() { tellOfFace(handle, kFace, 0); }

  // Any change to the picture changes these: look at it before you do.
  uint64_t uprightChecksum() const {
    return GetParam() == 1 ? 74060243368372474u : 6265636463148145552u;
  }
  uint64_t turnedChecksum() const {
    return GetParam() == 1 ? 4932709257815524334u : 3569368874066359689u;
  }

  const Handle handle{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(, Portrait, testing::Values(1u, 0u),
                         [](const auto& mode) { return "Mode" + std::to_string(mode.param); });

TEST_P(Portrait, GivesItsBytesUprightWhileAnotherHandleTakesItTurned) {
  const Handle other(GetParam());
  // A clockwise quarter turn takes x to 1280 - y and y to x, so the box becomes 300, 530, 660, 830
  // and the upright face then stands at 270 degrees.
  tellOfFace(other, {1280 - kFace.bottom, kFace.left, 1280 - kFace.top, kFace.right}, 270);
  auto turned =
      std::async(std::launch::async, checksumOf, std::cref(other), portraitBurst(true), kSquare);
  EXPECT_EQ(checksumOf(handle, portraitBurst(), kSquare), uprightChecksum());
  EXPECT_EQ(turned.get(), turnedChecksum());
}

TEST_P(Portrait, GivesTheSameBytesWhenNoThreadCanStart) {
  Burst burst = portraitBurst();
  // Follows the making of the burst and holds to the end of the test. Equal sums show that the
  // picture does not depend on how the work is shared out.
  const NoThreads none;
  EXPECT_EQ(checksumOf(handle, std::move(burst), kSquare), uprightChecksum());
}

TEST_P(Portrait, TakesAFacePastTheFrameAndKeepsTheBurstWhenItRefusesOne) {
  Burst burst = portraitBurst();
  if (GetParam() != 1) {
    // The setter accepts this angle and the capture refuses it. The same burst is used again
    // below, so the refusal must have left its frames as they were.
    tellOfFace(handle, kFace, 45);
    CameraImage output(kSquare);
    EXPECT_EQ(handle.process(burst, output, kIso), CRV_LX_INVALID_ARGUMENT);
  }
  // One pixel beyond the right and lower edges, which must still give the bytes of the exact box.
  tellOfFace(handle, {kFace.left, kFace.top, kSquare.width + 1, kSquare.height + 1}, 0);
  EXPECT_EQ(checksumOf(handle, std::move(burst), kSquare), uprightChecksum());
}

TEST_P(Portrait, LeavesNeitherMemoryNorThreadsBehind) {
  const Burst burst = portraitBurst();
  // A first capture outside the count, so that what is made once and then kept does not look like
  // a leak.
  pictureOf(handle, burst, kSquare);
  const long threads = threadCount();
  const long blocks = [&] {
    const RefusingHeap heap;
    for (int i = 0; i < (isThorough() ? 200 : 2); ++i) pictureOf(handle, burst, kSquare);
    return heap.liveBlocks();
  }();
  EXPECT_EQ(blocks, 0);
  // The kernel may still list a thread for a moment after it was joined.
  for (int i = 0; i < 100 && threadCount() > threads; ++i) usleep(10'000);
  EXPECT_LE(threadCount(), threads);
}

// A refusal may cost the face its protection, or the shot, but nothing else.
TEST_P(Portrait, LeaksNothingWhenTheHeapRefuses) {
  // The harness captures once undisturbed to count the requests, then refuses them in turn. Only a
  // written picture with whole guards is asked for, not the usual bytes, since a refusal may
  // change them.
  refuseRequestsInTurn(handle, portraitBurst(), kSquare, [](const CameraImage& picture) {
    return !picture.untouched() && picture.guardsIntact();
  });
}

// A lone brightest frame ends the capture right after the networks, so the refusals fall on them.
TEST(PortraitNetworks, ReportALackOfMemoryAsSuch) {
  Burst burst = portraitBurst();
  // Two EVs for the two frames that the next line leaves.
  burst.evs = {0, 6};
  burst.frames.erase(burst.frames.begin(), burst.frames.end() - 2);
  refuseRequestsInTurn(
      Handle(1), burst, kSquare, [](const CameraImage&) { return false; }, CRV_LX_INVALID_ARGUMENT);
}

// --gtest_random_seed=N takes other captures.
TEST_P(Portrait, SurvivesRandomCaptures) {
  // Gives each seed and mode a sequence of its own: seed 0 takes 1 and 2, seed 1 takes 3 and 4.
  // The added 1 avoids a zero, which this generator treats as 1.
  std::minstd_rand random(2 * GTEST_FLAG_GET(random_seed) + GetParam() + 1);
  // Both ends can be drawn.
  const auto between = [&](int low, int high) { return low + int(random() % (high - low + 1)); };
  for (int trial = 0; trial < (isThorough() ? 50 : 2); ++trial) {
    // Doubling keeps both sides even, as the halved chroma needs. Braces evaluate from left to
    // right, so a seed gives the same shape with any compiler.
    const ImageShape shape{2 * between(640, 800), 2 * between(360, 600), between(0, 9),
                           between(0, 9), between(0, 1) ? CRV_LX_FORMAT_NV12 : CRV_LX_FORMAT_NV21};
    std::vector<float> evs(between(2, CRV_LX_MAX_FRAMES), 6);
    // The first two frames stay at 6 and the others are cut off there, so at least two share the
    // greatest EV. A lone brightest frame would be refused.
    for (size_t i = 2; i < evs.size(); ++i) evs[i] = std::min(between(-24, 12), 6);
    const int x = between(0, shape.width), y = between(0, shape.height), side = between(100, 700);
    SCOPED_TRACE(testing::Message() << "trial " << trial);

    auto shots = shoot(shape, {float(x), float(y), float(side), float(between(0, 8))}, evs);
    Burst burst = burstOf(shots, shape);
    // burstOf has filled in the usual EVs, which do not belong to these shots.
    burst.evs = evs;
    // The centre may lie on the very edge of the frame, so much of this box can fall outside it.
    tellOfFace(handle, {x - side / 2, y - side / 2, x + side / 2, y + side / 2},
               90 * between(0, 3));
    CameraImage output(shape);
    EXPECT_EQ(handle.process(burst, output, between(50, 12800)), CRV_LX_OK);
    EXPECT_TRUE(output.guardsIntact());
    EXPECT_TRUE(std::ranges::all_of(burst.frames, &CameraImage::guardsIntact));
  }
}

}  // namespace
}  // namespace lowlux::test
