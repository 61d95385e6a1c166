// What only the dispatcher's own callers can reach; the rest is tested in exports/.
#include "pipelines/dispatcher.h"

#include <gmock/gmock.h>

#include "base/image.h"
#include "base/memory/memory_pool.h"
#include "simulation/camera.h"
#include "support/planes.h"
#include "support/refusals.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using simulation::Frame;

// The records point into the pixels of the frames, which therefore have to outlive the list. There
// must be an exposure for each frame.
FrameList listOf(std::vector<Frame>& frames, const std::vector<float>& evs, ListType type) {
  FrameList list{.type = type};
  for (Frame& frame : frames) {
    list.evComp[list.count] = evs[list.count];
    list.frames[list.count++] = frame.record();
  }
  return list;
}

// The text and the numbers are separate fields, so raising one and forgetting the other fails
// here.
TEST(CoreVersion, TextAgreesWithItsNumbers) {
  const VersionInfo& info = getCoreVersion();
  EXPECT_THAT(
      info.version,
      testing::EndsWith("_LOWLUX_" + std::to_string(info.major) + "." + std::to_string(info.minor) +
                        "." + std::to_string(info.build) + "." + std::to_string(info.revision)));
}

// The init flag, and whether somebody stands in the street.
class Dispatcher : public testing::TestWithParam<std::tuple<u32, bool>> {};

INSTANTIATE_TEST_SUITE_P(, Dispatcher,
                         testing::Combine(testing::Values(kInitPipelineA, 0u), testing::Bool()),
                         [](const auto& row) {
                           return std::string(std::get<0>(row.param) ? "A" : "B") +
                                  (std::get<1>(row.param) ? "WithFace" : "");
                         });

TEST_P(Dispatcher, NeitherReadsStaleMemoryNorLeaksWhenThePoolRefuses) {
  const u32 initFlag = std::get<0>(GetParam());
  const bool withFace = std::get<1>(GetParam());
  const std::vector<float> evs = {-12, 0, 6, 6};
  simulation::Scene scene = simulation::nightScene(1280, 720);
  if (withFace) simulation::addPerson(scene, {680, 340, 300, 3});
  const auto shots = simulation::shootBurst(scene, evs, 1600);
  const auto fuse = [&](test::TestMemory& memory, Frame& picture) {
    // A fresh copy for each run, because the pipeline may write into its input frames.
    std::vector<Frame> frames = shots;
    CoreParams params{};
    params.lSharpness = 30;
    params.lBlockDenoiseSigma = 1;
    ImageRecord output = picture.record();
    const i32 upright = 0;
    const FaceRect face{530, 200, 830, 560};
    return runFusionPipeline(createCoreContext(&memory, initFlag),
                             listOf(frames, evs, ListType::kBurst), output, params,
                             {withFace, &upright, &face});
  };
  const Frame blank(1280, 720);
  Frame first = blank, second = blank;
  // One memory hands out zeros and the other 0xFF bytes, so a read of memory that was not yet
  // written would tend to make the two pictures differ.
  test::TestMemory zeros(test::TestMemory::kNever, 0), ones(test::TestMemory::kNever, 0xFF);
  ASSERT_EQ(fuse(zeros, first), kOk);
  ASSERT_EQ(fuse(ones, second), kOk);
  EXPECT_TRUE(first == second);

  // A refusal may cost a face its protection instead of costing the shot.
  for (int k = 0; k < zeros.requests(); k += test::refusalStride(zeros.requests())) {
    test::TestMemory memory(k);
    Frame picture = blank;
    // A run that reports success must give the full picture, or with a face at least a picture. A
    // run that fails must report lack of memory and leave the output untouched.
    const Result result = fuse(memory, picture);
    EXPECT_TRUE(result == kOk ? picture == first || (withFace && picture != blank)
                              : result == kOutOfMemory && picture == blank)
        << "request " << k << " gave " << result;
  }
}

// Fuses the shots with a pool of this many megabytes as the memory of the core. The frames come by
// value, so one run cannot spoil the input of the next.
Frame fusedIn(int megabytes, u32 initFlag, std::vector<Frame> frames,
              const std::vector<float>& evs) {
  const MemoryPool pool(nullptr, std::size_t(megabytes) << 20);
  Frame picture(1280, 720);
  ImageRecord output = picture.record();
  CoreParams params{};
  // Checked here because two failed runs would return equal pictures and make the comparison of
  // the callers pass.
  EXPECT_EQ(runFusionPipeline(createCoreContext(pool.manager(), initFlag),
                              listOf(frames, evs, ListType::kBurst), output, params, {}),
            kOk);
  return picture;
}

// Four frames are aligned at once where that fits, and take twice as much.
TEST(ScarceMemory, GivesTheSameBytesWhenFramesHaveToBeAlignedOneAfterTheOther) {
  const std::vector<float> evs = {0, 6, 6, 6, 6, 6};
  simulation::Scene scene = simulation::nightScene(1280, 720);
  simulation::addPerson(scene, {680, 340, 300, 3});
  const auto shots = simulation::shootBurst(scene, evs, 800);
  // The small pool leads to another order of work than the large one, which must not show in a
  // single byte.
  EXPECT_TRUE(fusedIn(42, kInitPipelineA, shots, evs) == fusedIn(300, kInitPipelineA, shots, evs));
}

// It is painted over a frame that is no longer needed.
TEST(ScarceMemory, NeedNotHoldThePicture) {
  const std::vector<float>& evs = simulation::kUsualEvs;
  const auto shots = simulation::shootBurst(simulation::nightScene(1280, 720), evs, 1600);
  // Pipeline B has to manage with 3 megabytes here. The inputs are painted over on the way, so
  // both runs depend on getting their own copies.
  EXPECT_TRUE(fusedIn(3, 0, shots, evs) == fusedIn(300, 0, shots, evs));
}

// Of twelve still frames, those at 1, 4, 7 and 10 are left out.
TEST(StillFrames, AreThinnedToEightAndFusedByPipelineB) {
  const auto fuse = [](u32 initFlag, std::initializer_list<int> whiteFrames) {
    std::vector<Frame> frames(12, Frame(1280, 720));
    // The record is passed by value but points to the pixels of the frame, so this paints the
    // frame itself. Only luma is filled.
    const auto paint = [](ImageRecord image, u8 level) { fillPlane(lumaOf(image), level); };
    for (Frame& frame : frames) paint(frame.record(), 60);
    for (const int i : whiteFrames) paint(frames[i].record(), 255);
    Frame picture(1280, 720);
    CoreParams params{};
    // Success with this value under the flag of pipeline A shows that still frames go to pipeline
    // B regardless of the flag.
    params.lBrightness = -20;  // out of range in pipeline A
    const std::vector<float> evs = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    ImageRecord output = picture.record();
    EXPECT_EQ(runFusionPipeline(createCoreContext(nullptr, initFlag),
                                listOf(frames, evs, ListType::kStillFrames), output, params, {}),
              kOk);
    return picture;
  };
  const Frame plain = fuse(0, {});
  // White frames at the places left out must not change anything, while below a white frame at
  // place 0, which is kept, has to show.
  EXPECT_TRUE(fuse(kInitPipelineA, {1, 4, 7, 10}) == plain);
  EXPECT_FALSE(fuse(0, {0}) == plain);
}

}  // namespace
}  // namespace lowlux
