// Captures that end before a pipeline starts.
#include <gmock/gmock.h>

#include <climits>
#include <cmath>

#include "exports/camera.h"

namespace lowlux::test {
namespace {

// Far below the smallest size of 1280 x 720, so it reaches no pipeline.
constexpr ImageShape kSmall{32, 16};

// The arguments of one capture as records that a test may spoil. The pixels stay with the Burst
// and the CameraImage, which must outlive it.
struct Call {
  InputFrameList list;
  ImageRecord output;

  // Needs a frame count that fits the array, so take the last frame before spoiling the count.
  ImageRecord& last() { return list.frames[list.mInputFrameNum - 1]; }

  // Changes the unused slots of the list too. All images stay alike, so a mismatch between them
  // cannot be what gets refused.
  void changeAll(void (*change)(ImageRecord&)) {
    std::ranges::for_each(list.frames, change);
    change(output);
  }
};

struct BadImage {
  const char* name;
  // A plain function pointer, so the same change can go to one record or to changeAll.
  void (*spoil)(ImageRecord&);
};

// The absurd width raises both pitches along with it; otherwise the entry would only be another
// short pitch.
constexpr BadImage kBadImages[] = {
    {"grey", [](ImageRecord& r) { r.u32Format = 0x701; }},
    {"ten bits", [](ImageRecord& r) { r.u32Format = 0xF01; }},
    {"no luma", [](ImageRecord& r) { r.ppu8Plane[0] = nullptr; }},
    {"no chroma", [](ImageRecord& r) { r.ppu8Plane[1] = nullptr; }},
    {"short luma pitch", [](ImageRecord& r) { r.i32Pitch[0] = r.i32Width - 1; }},
    {"short chroma pitch", [](ImageRecord& r) { r.i32Pitch[1] = r.i32Width - 1; }},
    {"negative pitch", [](ImageRecord& r) { r.i32Pitch[0] = -r.i32Width; }},
    {"absurd luma pitch", [](ImageRecord& r) { r.i32Pitch[0] = INT_MAX; }},
    {"absurd chroma pitch", [](ImageRecord& r) { r.i32Pitch[1] = INT_MAX; }},
    {"absurd height", [](ImageRecord& r) { r.i32Height = INT_MAX; }},
    {"absurd width", [](ImageRecord& r) { r.i32Width = r.i32Pitch[0] = r.i32Pitch[1] = 60000; }},
};

class FrontDoor : public testing::Test {
 protected:
  // `reason` is how the log's one line begins.
  template <typename Spoil>
  void expectRefusal(int code, const std::string& reason, Spoil spoil) {
    SCOPED_TRACE(reason);
    // Starts from a valid capture each time, so the changes of earlier calls do not add up.
    Call call{burst_.list(), output_.record()};
    spoil(call);
    // Taken after the spoiling, which may change the output record itself; only the library's own
    // writes should show.
    const ImageRecord before = call.output;
    testing::internal::CaptureStderr();
    EXPECT_EQ(handle_.process(call.list, call.output), code);
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, testing::StartsWith("E/Lowlux: " + reason));
    EXPECT_EQ(std::ranges::count(log, '\n'), 1);
    EXPECT_EQ(call.output, before);
    // Holds across many refusals in one test because none of them may write a single byte.
    EXPECT_TRUE(output_.untouched());
  }

  Handle handle_;
  Burst burst_{{0, 6, 6}};
  CameraImage output_;
};

TEST_F(FrontDoor, RefusesABadImageWhereverItStands) {
  for (const BadImage& bad : kBadImages) {
    SCOPED_TRACE(bad.name);
    expectRefusal(2, "frame 2 ", [&](Call& c) { bad.spoil(c.last()); });
    expectRefusal(2, "the output ", [&](Call& c) { bad.spoil(c.output); });
    // With every image spoiled alike, the output is the one named, so it is judged before the
    // frames.
    expectRefusal(2, "the output ", [&](Call& c) { c.changeAll(bad.spoil); });
  }
}

TEST_F(FrontDoor, RefusesImagesThatDoNotBelongTogether) {
  // 1278 is still even and within the pitch, which leaves the mismatch as the only fault.
  expectRefusal(2, "frame 2 is 1278 x 720", [](Call& c) { c.last().i32Width -= 2; });
  expectRefusal(2, "frame 0 is 1280 x 720 in format 0x802, the output 1280 x 718",
                [](Call& c) { c.output.i32Height -= 2; });
  expectRefusal(2, "frame 2 is 1280 x 720 in format 0x801",
                [](Call& c) { c.last().u32Format = CRV_LX_FORMAT_NV12; });
  expectRefusal(2, "frames 0 and 2 share a plane", [](Call& c) { c.last() = c.list.frames[0]; });
  // One shared plane is enough, even when the luma planes differ.
  expectRefusal(2, "frames 0 and 2 share a plane",
                [](Call& c) { c.last().ppu8Plane[1] = c.list.frames[0].ppu8Plane[1]; });
  // The burst fills slots 0 to 2 and list() leaves the others zero, so the check stops at slot 3
  // in spite of the huge count.
  expectRefusal(2, "frame 3 has format 0x0", [](Call& c) { c.list.mInputFrameNum = INT_MAX; });
  expectRefusal(2, "frame 0 has EV nan", [](Call& c) { c.list.fEvCompVal[0] = NAN; });
  expectRefusal(2, "frame 0 has EV -inf", [](Call& c) { c.list.fEvCompVal[0] = -INFINITY; });
}

TEST_F(FrontDoor, SizeAndDeviceAreJudgedFirst) {
  expectRefusal(3, "0 frames", [](Call& c) { c.list.mInputFrameNum = 0; });
  expectRefusal(3, "0 frames", [](Call& c) { c.list.mInputFrameNum = INT_MIN; });
  expectRefusal(3, "3 frames of 1280 x -720", [](Call& c) {
    c.changeAll([](ImageRecord& r) { r.i32Height = r.i32Pitch[0] = r.i32Pitch[1] = -720; });
  });
  // Two faults at once: the missing chroma plane would be refused as well, but the size is
  // reported.
  expectRefusal(3, "3 frames of 64 x 720; the smallest size is 1280 x 720", [](Call& c) {
    c.changeAll([](ImageRecord& r) { r.i32Width = 64, r.ppu8Plane[1] = nullptr; });
  });
  for (const uint32_t device : {0, 3}) {
    // Any number is accepted here and judged at the next capture. The blank last frame shows that
    // the device comes before the images. The handle keeps the device, so these calls stand at the
    // end of the test.
    EXPECT_EQ(CRV_LX_SetDeviceID(handle_.get(), device), 0);
    expectRefusal(3, "device " + std::to_string(device), [](Call& c) { c.last() = {}; });
  }
}

TEST(SmallFrames, GiveTheReferenceFrameInTheOutputsOwnPitches) {
  constexpr int kNone = -1;
  const struct {
    std::vector<float> evs;
    ImageShape shape;
    // In these cases it is the last frame of EV 0, or frame 3 where no frame has EV 0; a burst of
    // three then has none. Of 25 frames only the first 20 count, which gives 19.
    int reference;
  } kCases[] = {
      {{-12, 0, 0, 6}, {1280, 719}, 2}, {{0, 6}, {1279, 720, 9, 1}, 0},
      {{0, 0, 0, 0, 0, 0}, kSmall, 5},  {{-6, 6, 6, 6, 6}, kSmall, 3},
      {{-6, 6, 6}, kSmall, kNone},      {std::vector<float>(25, 0), kSmall, 19},
  };
  const Handle handle;
  for (const auto& [evs, shape, reference] : kCases) {
    SCOPED_TRACE(reference);
    Burst burst(evs, shape);
    // Paddings of 4 and 6 differ from those of the frames, so a copy of whole planes in one piece
    // would fail.
    CameraImage output({shape.width, shape.height, 4, 6});
    ImageRecord record = output.record();
    // The code says unsupported even where a picture is delivered.
    EXPECT_EQ(handle.process(burst.list(), record), CRV_LX_UNSUPPORTED);
    EXPECT_EQ(record, output.record());
    EXPECT_TRUE(reference == kNone ? output.untouched()
                                   : output.samples() == burst.frames[reference].samples());
    EXPECT_TRUE(output.guardsIntact());
  }
}

TEST(Bypass, CopiesTheFirstFrameAndIgnoresAllElse) {
  // Stands before the handle, which must be made while the property is set.
  const ScopedProperty bypass(kBypassProperty, "A");
  const Handle handle;
  Burst burst({-6, 0}, kSmall);
  const InputFrameList list = burst.list();
  CameraImage output(kSmall);
  ImageRecord record = output.record();
  EXPECT_EQ(CRV_LX_Process(nullptr, 100, &list, &record, nullptr), 0);
  EXPECT_EQ(output.samples(), burst.frames[0].samples());

  EXPECT_EQ(CRV_LX_Process(handle.get(), 100, &list, nullptr, nullptr), 0);
  // An empty list counts as success too, unlike outside bypass, where 0 frames are refused.
  EXPECT_EQ(handle.process(InputFrameList{}, record), 0);
  EXPECT_EQ(CRV_LX_SetFaceParam(nullptr, nullptr), 0);
  DefaultParam tuning{7, 7, 7};
  EXPECT_EQ(CRV_LX_GetDefaultParam(&tuning, 100, 0, 1, 0), 0);
  // Success does not mean the defaults were filled in: the 7 is still there.
  EXPECT_EQ(tuning.lBrightness, 7);
}

TEST(Bypass, ReportsAFailedCopyAndLeavesTheOutputAlone) {
  const ScopedProperty bypass(kBypassProperty, "A");
  const Handle handle;
  Burst burst({0}, kSmall);
  // Two rows more than the frame, so the sizes do not match.
  CameraImage output({32, 18, 8, 8});
  EXPECT_EQ(handle.process(burst, output), CRV_LX_INVALID_ARGUMENT);

  Call call{burst.list(), output.record()};
  // Height 16 makes the output fit the frame again, so that only the format is at fault and the
  // other code appears.
  call.changeAll([](ImageRecord& r) { r.u32Format = 0xD01, r.i32Height = 16; });
  const ImageRecord before = call.output;
  EXPECT_EQ(handle.process(call.list, call.output), CRV_LX_UNSUPPORTED);
  EXPECT_EQ(call.output, before);
  EXPECT_TRUE(output.untouched());
}

TEST(Bypass, EndsForAllHandlesWhenOneIsMadeWithoutExactlyA) {
  Burst burst({0}, kSmall);
  CameraImage output(kSmall);
  for (const char* value : {"AB", "a", ""}) {
    const ScopedProperty on(kBypassProperty, "A");
    const Handle withoutCore;
    // Reports success but stores nothing while in bypass, as the first capture below shows.
    EXPECT_EQ(CRV_LX_SetDeviceID(withoutCore.get(), 2), 0);

    const ScopedProperty off(kBypassProperty, value);
    // Making this handle ends bypass for `withoutCore` as well, although that one was made
    // earlier.
    const Handle other;
    EXPECT_EQ(withoutCore.process(burst, output), CRV_LX_UNSUPPORTED) << "no device was stored";
    EXPECT_EQ(CRV_LX_SetDeviceID(withoutCore.get(), 2), 0);
    // With device 2 now stored, the capture gets past the device check, but a handle made in
    // bypass still cannot serve it, and the code changes.
    EXPECT_EQ(withoutCore.process(burst, output), CRV_LX_INVALID_ARGUMENT);
    EXPECT_TRUE(output.untouched());
  }
}

}  // namespace
}  // namespace lowlux::test
