// Whole captures, as a camera process makes them. Mode 1 is pipeline A, mode 0 pipeline B.
#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <future>
#include <numeric>
#include <random>
#include <string>

#include "exports/shots.h"
#include "support/no_threads.h"

namespace lowlux::test {
namespace {

// The usual bracket of the night street, 1280 x 720, in the given layout.
Burst streetBurst(ImageShape shape = {}) {
  // The scene is shot once, at the first call, and every later burst is laid out from the same
  // shots. Two threads may arrive here together; the language lets one initialise the static while
  // the other waits.
  static auto shots = simulation::shootBurst(simulation::nightScene(1280, 720), kUsualEvs, kIso);
  return burstOf(shots, shape);
}

// Each test runs once per mode on a handle made for it alone, so nothing carries over in the
// handle from one test to the next.
class Capture : public testing::TestWithParam<uint32_t> {
 protected:
  // Any change to the picture changes these: look at it before you do.
  uint64_t streetChecksum() const {
    return GetParam() == 1 ? 11819781137162966073u : 2674908010289082767u;
  }

  const Handle handle{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(, Capture, testing::Values(1u, 0u),
                         [](const auto& mode) { return "Mode" + std::to_string(mode.param); });

TEST_P(Capture, GivesTheSameBytesEveryTimeAndWhateverCameBefore) {
  EXPECT_EQ(checksumOf(handle, streetBurst()), streetChecksum());
  EXPECT_EQ(checksumOf(handle, streetBurst()), streetChecksum());

  // A burst with a single brightest frame is refused, and the next one has another size. Neither
  // may leave anything in the handle that alters the street picture after them.
  Burst refused({0, 6});
  CameraImage output;
  EXPECT_EQ(handle.process(refused, output), CRV_LX_INVALID_ARGUMENT);
  pictureOf(handle, Burst({-6, 6, 6}, {1400, 730}), {1400, 730});
  EXPECT_EQ(checksumOf(handle, streetBurst()), streetChecksum());
}

TEST_P(Capture, GivesTheSameBytesOnOneProcessorWhileAnotherHandleWorks) {
  const Handle other(GetParam());
  // The launch policy matters: a deferred call would run inside get() on the test's own thread and
  // pin that one instead.
  auto onOneProcessor = std::async(std::launch::async, [&] {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    // Pid 0 is the calling thread. Threads it starts from here on inherit the mask, so this
    // capture's new workers share the one processor too.
    EXPECT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
    return checksumOf(other, streetBurst());
  });
  EXPECT_EQ(checksumOf(handle, streetBurst()), streetChecksum());
  EXPECT_EQ(onOneProcessor.get(), streetChecksum());
}

TEST_P(Capture, GivesTheSameBytesWhenNoThreadCanBeStarted) {
  // Built before threads are denied, so that only the capture has to do without them.
  Burst burst = streetBurst();
  const NoThreads noThreads;
  EXPECT_EQ(checksumOf(handle, std::move(burst)), streetChecksum());
}

TEST_P(Capture, GivesTheSameBytesForAnyPitchesAndOrderOfFrames) {
  const Burst narrow = streetBurst({.lumaPadding = 1, .chromaPadding = 6});
  const Burst wide = streetBurst({.lumaPadding = 128, .chromaPadding = 3});
  Burst mixed({});
  for (const int i : {4, 2, 5, 0, 6, 3, 7, 1}) {  // frames of one EV keep their order
    // Frames 1, 4 and 7 come from the wide burst and the other five from the narrow one, so luma
    // pitches of 1408 and 1281 meet in one capture.
    mixed.frames.push_back((i % 3 == 1 ? wide : narrow).frames[i]);
    mixed.evs.push_back(kUsualEvs[i]);
  }
  EXPECT_EQ(checksumOf(handle, mixed, {.lumaPadding = 7}), streetChecksum());
}

// The guide of the chroma denoising takes every pair for V, U, so colours differ by a trace.
TEST_P(Capture, GivesTheSamePictureInNv12) {
  const ImageShape nv12{.format = CRV_LX_FORMAT_NV12};
  Samples samples = pictureOf(handle, streetBurst(nv12), nv12).samples();
  // Swaps the bytes of each chroma pair, which start after the 1280 * 720 luma bytes, to bring
  // NV12 into the order of NV21.
  for (size_t i = 1280 * 720; i < samples.size(); i += 2) std::swap(samples[i], samples[i + 1]);
  const Samples expected = pictureOf(handle, streetBurst()).samples();
  const auto distance = [](int a, int b) { return std::abs(a - b); };
  // Adds up the absolute differences; the initial 0.0 makes the sum a double. The limit is a mean
  // of 0.1 levels per byte.
  const double sum = std::inner_product(samples.begin(), samples.end(), expected.begin(), 0.0,
                                        std::plus(), distance);
  EXPECT_LT(sum / samples.size(), 0.1);
}

TEST_P(Capture, MayWriteThePictureOverAnyOfItsFrames) {
  for (int i = 0; i < std::ssize(kUsualEvs); ++i) {
    // A new burst each round, since the capture overwrites frame i.
    Burst burst = streetBurst();
    ASSERT_EQ(handle.process(burst, burst.frames[i], kIso), CRV_LX_OK);
    EXPECT_EQ(checksum(burst.frames[i].samples()), streetChecksum()) << "frame " << i;
  }
}

// The mean of the luma, or of one byte of the chroma pairs, in a box given in luma pixels.
double meanOf(const CameraImage& image, FaceRect box, int plane = 0, int byte = 0) {
  double sum = 0;
  for (int y = box.top; y < box.bottom; ++y) {
    for (int x = box.left; x < box.right; ++x) {
      // Finds the chroma pair of a luma pixel: x = 230 and x = 231 both read byte 230 or, with
      // `byte` 1, byte 231. Chroma samples are thus counted once for each luma pixel, so the luma
      // area is the right divisor for both planes. The box must not be empty.
      sum += image.row(plane, y >> plane)[plane == 0 ? x : (x & ~1) + byte];
    }
  }
  return sum / ((box.right - box.left) * (box.bottom - box.top));
}

TEST_P(Capture, KeepsTheWallsBrightAndRecoversTheLightsWithoutACast) {
  constexpr FaceRect kLitWall{230, 400, 400, 520};
  constexpr FaceRect kShopWindow{490, 454, 690, 468};
  constexpr FaceRect kGreyWall{1200, 380, 1270, 420};
  const Burst burst = streetBurst();
  const CameraImage& normal = burst.frames[3];
  const CameraImage picture = pictureOf(handle, burst);

  EXPECT_GT(meanOf(picture, kLitWall), 1.05 * meanOf(normal, kLitWall));
  // Checks the input first: unless the window is nearly white in the normal frame, the next line
  // would prove no recovery.
  EXPECT_GT(meanOf(normal, kShopWindow), 245);  // its lettering is burnt out
  EXPECT_LT(meanOf(picture, kShopWindow), 230);
  for (const int byte : {0, 1}) {
    EXPECT_NEAR(meanOf(picture, kGreyWall, 1, byte), meanOf(normal, kGreyWall, 1, byte), 3);
  }
}

struct Oddity {
  const char* name;
  std::vector<float> evs;
  ImageShape shape{};
  int flatLevel = -1;  // -1: every frame is noise of its own
  int result = CRV_LX_OK;
};

std::vector<float> ladderOfEvs(int count) {
  std::vector<float> evs(count);
  // The last two frames share the top EV, since a lone brightest frame is refused: a count of 20
  // gives 0, 1, ... 17, 18, 18.
  for (int i = 0; i < count; ++i) evs[i] = std::min(i, count - 2);
  return evs;
}

// Fields left out mean 1280 x 720, noise and success. The last two entries are refused because
// just one frame has the highest EV.
const Oddity kOddities[] = {
    {"Black", {-6, 0, 6, 6}, {}, 0},
    {"White", {-6, 0, 6, 6}, {}, 255},
    {"FlatAndOddSized", {-6, 0, 6, 6}, {1295, 727}, 100},
    {"NothingInCommon", kUsualEvs, {1281, 721, 5, 0}},
    {"Upright", {0, 6, 6}, {1294, 2000}},
    {"Panorama", {0, 6, 6}, {4000, 720}},
    {"Largest", {0, 6, 6}, {8000, 6000}, 60},
    {"OneEvForAll", {3, 3}},
    {"TwentyWithoutEvs", std::vector<float>(20, 0)},
    {"TwentyEvs", ladderOfEvs(20)},
    {"OneFrame", {6}, {}, -1, CRV_LX_INVALID_ARGUMENT},
    {"OneBrightestFrame", {-6, 0, 0, 6}, {}, -1, CRV_LX_INVALID_ARGUMENT},
};

class OddCapture : public testing::TestWithParam<std::tuple<uint32_t, int>> {};

INSTANTIATE_TEST_SUITE_P(, OddCapture,
                         testing::Combine(testing::Values(1u, 0u),
                                          testing::Range<int>(0, std::size(kOddities))),
                         [](const auto& odd) {
                           // The brackets build a std::string first, as two char pointers cannot
                           // be added. A name reads "BlackInMode1".
                           return kOddities[get<1>(odd.param)].name +
                                  ("InMode" + std::to_string(get<0>(odd.param)));
                         });

TEST_P(OddCapture, GivesAPictureOrAClearCode) {
  const Oddity& odd = kOddities[get<1>(GetParam())];
  Burst burst(odd.evs, odd.shape);
  // Seeded alike in every run but shared by the frames, so the noise is repeatable and yet differs
  // from frame to frame.
  std::minstd_rand noise;
  for (CameraImage& frame : burst.frames) {
    frame.paint([&](int plane, int, int) {
      return odd.flatLevel < 0 ? noise() >> 8 : plane == 0 ? odd.flatLevel : 128;
    });
  }
  CameraImage output(odd.shape);
  ImageRecord record = output.record();

  EXPECT_EQ(Handle(get<0>(GetParam())).process(burst.list(), record), odd.result);
  EXPECT_EQ(record, output.record());
  EXPECT_EQ(output.untouched(), odd.result != CRV_LX_OK);
  EXPECT_TRUE(output.guardsIntact());
  EXPECT_TRUE(std::ranges::all_of(burst.frames, &CameraImage::guardsIntact));
  // Noise has no predictable picture; the limits below hold for flat scenes only.
  if (odd.flatLevel < 0) return;

  const Samples samples = output.samples();
  const auto chroma = samples.begin() + odd.shape.width * odd.shape.height;
  const auto [darkest, brightest] = std::minmax_element(samples.begin(), chroma);
  EXPECT_LE(*brightest - *darkest, 4);
  // For level 100 the luma must lie between 60 and 125, for 255 at 153 or above.
  EXPECT_GE(*darkest, odd.flatLevel * 0.6);  // a white scene counts as overexposed, and is dimmed
  EXPECT_LE(*brightest, odd.flatLevel + 25);
  EXPECT_TRUE(std::all_of(chroma, samples.end(), [](int c) { return std::abs(c - 128) <= 2; }));
}

// A refusal that only costs a thread still gives the picture.
TEST_P(Capture, LeaksNothingWhenTheHeapRefuses) {
  // Whenever a picture still comes out, it must have the usual checksum; a poorer one does not
  // count.
  refuseRequestsInTurn(handle, streetBurst(), {}, [&](const CameraImage& picture) {
    return checksum(picture.samples()) == streetChecksum();
  });
}

}  // namespace
}  // namespace lowlux::test
