/*
 * Drives the exported C functions and checks their results, their settings and their answers to
 * null pointers and refused memory. Where the picture matters, a test sums the bytes of one
 * capture, changes one thing and compares the sum of the next. A setting belongs to one handle and
 * has to be made before the capture that it is meant for, while the version, the defaults and the
 * log level need no handle.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "exports/camera.h"
#include "exports/shots.h"
#include "support/refusing_heap.h"

extern "C" int32_t defaultSharpnessSeenFromC();

namespace lowlux::test {
namespace {

using testing::FieldsAre;
using testing::MatchesRegex;

TEST(Handle, WorksFromC) { EXPECT_EQ(defaultSharpnessSeenFromC(), 13); }

TEST(Handle, VersionTextAgreesWithItsNumbers) {
  const VersionInfo& info = *CRV_LX_GetVersion();
  const std::string numbers = std::to_string(info.build) + "." + std::to_string(info.revision);
  EXPECT_EQ(info.major, 3);
  EXPECT_EQ(info.minor, 0);
  EXPECT_THAT(info.version, MatchesRegex(".+_LOWLUX_3.0." + numbers + "_.+_NORMAL"));
  EXPECT_THAT(info.buildDate, MatchesRegex("[0-9]{2}/[0-9]{2}/[0-9]{4}"));
}

TEST(Handle, DefaultsNeedNoHandleAndAreZeroForAnUnknownMode) {
  // Starts with ones, and later holds the first call's values, so a call that returns 0 without
  // writing is noticed.
  DefaultParam tuning{1, 1, 1};
  EXPECT_EQ(CRV_LX_GetDefaultParam(&tuning, 800, 2, 1, 1), 0);
  EXPECT_THAT(tuning, FieldsAre(-20, 0, 30));
  EXPECT_EQ(CRV_LX_GetDefaultParam(&tuning, 800, 3, 1, 1), 0);
  EXPECT_THAT(tuning, FieldsAre(0, 0, 0));
}

TEST(Handle, TheProcessModeChoosesTheTuning) {
  const Handle handle(2);
  const Burst burst({-6, 6, 6});
  const uint64_t usual = checksumOf(handle, burst);
  EXPECT_EQ(CRV_LX_SetProcessMode(handle.get(), 5), CRV_LX_OK);
  // checksumOf takes its burst by value, so both captures start from the same frames and only the
  // mode differs.
  EXPECT_NE(checksumOf(handle, burst), usual);
}

TEST(Handle, ACaptureKeepsTheFacesThatItStartedWith) {
  const Handle handle;
  // The parameter points at locals that end with this call, so no later capture may depend on
  // those pointers.
  const auto setFace = [&](int32_t degrees) {
    FaceRect rect{};
    const FaceParam face{&rect, &degrees, 1};
    EXPECT_EQ(CRV_LX_SetFaceParam(handle.get(), &face), CRV_LX_OK);
  };
  const Burst burst({0, 6, 6});
  setFace(90);
  const uint64_t usual = checksumOf(handle, burst);

  std::atomic<bool> done = false;
  // Comes after the handle and the flag, so that its destructor has waited for the thread before
  // either of them goes.
  const auto preview = std::async(std::launch::async, [&] {
    while (!done) {
      setFace(45);
      setFace(90);
    }
  });
  CameraImage output;
  int result;
  do {  // until it starts with the 90 degrees
    Burst frames = burst;
    // A try that starts during the 45 degrees is refused and repeated. One that starts with 90
    // must give the usual bytes, although the angle keeps changing under it.
    result = handle.process(frames, output, kIso);
  } while (result == CRV_LX_INVALID_ARGUMENT);
  done = true;
  EXPECT_EQ(result, CRV_LX_OK);
  EXPECT_EQ(checksum(output.samples()), usual);
}

TEST(Handle, TakesACallbackAndALogLevel) {
  const Handle handle;
  EXPECT_EQ(CRV_LX_SetCallback(handle.get(), nullptr, nullptr), CRV_LX_OK);
  EXPECT_EQ(CRV_LX_SetLogLevel(-1), CRV_LX_OK);
}

TEST(Handle, NullArgumentsAreRefused) {
  const Handle handle;
  ApiHandle* none = nullptr;
  const InputFrameList frames{};
  ImageRecord output{};
  FaceRect rect{};
  int32_t orientation = 0;
  const FaceParam face{&rect, &orientation, 1};
  const FaceParam noRects{nullptr, &orientation, 1};
  const FaceParam noOrientations{&rect, nullptr, 1};
  const std::vector results = {
      CRV_LX_Init(0, nullptr),
      CRV_LX_Uninit(nullptr),
      CRV_LX_Uninit(&none),
      CRV_LX_GetDefaultParam(nullptr, 100, 0, 1, 0),
      CRV_LX_SetDeviceID(nullptr, 1),
      CRV_LX_SetProcessMode(nullptr, 1),
      CRV_LX_SetCallback(nullptr, nullptr, nullptr),
      CRV_LX_SetFaceParam(nullptr, &face),
      CRV_LX_SetFaceParam(handle.get(), nullptr),
      CRV_LX_SetFaceParam(handle.get(), &noRects),
      CRV_LX_SetFaceParam(handle.get(), &noOrientations),
      CRV_LX_Process(nullptr, 100, &frames, &output, kReservedParam),
      CRV_LX_Process(handle.get(), 100, nullptr, &output, kReservedParam),
      CRV_LX_Process(handle.get(), 100, &frames, nullptr, kReservedParam),
      CRV_LX_Process(handle.get(), 100, &frames, &output, nullptr),
  };
  EXPECT_THAT(results, testing::Each(CRV_LX_INVALID_ARGUMENT));
}

TEST(Handle, AnyRefusedAllocationFailsInitCleanlyOrCostsOnlyADump) {
  const ScopedProperty dumps(kDumpProperty, "A");
  constexpr ImageShape kSmall{16, 8};
  Burst burst({0, 6}, kSmall);
  const InputFrameList frames = burst.list();
  int failedInits = 0;
  int failedDumps = 0;

  // Refuses the first request, then the second and so on, until a round makes too few requests to
  // meet a refusal.
  for (long request = 0;; ++request) {
    SCOPED_TRACE(request);
    CameraImage output(kSmall);
    ImageRecord record = output.record();
    // Any value but null will do: it shows that a failed Init clears the pointer.
    auto* handle = static_cast<ApiHandle*>(kReservedParam);
    int result;
    long leaked;
    {
      const RefusingHeap heap(request);
      result = CRV_LX_Init(0, &handle);
      if (result == CRV_LX_OK) {
        result = CRV_LX_Process(handle, 100, &frames, &record, kReservedParam);
        CRV_LX_Uninit(&handle);
      }
      if (!heap.hasRefused()) break;
      // Has to be read while the heap is still in place. The checks wait until it is gone, so that
      // their own memory is not counted.
      leaked = heap.liveBlocks();
    }
    EXPECT_EQ(leaked, 0);
    EXPECT_EQ(handle, nullptr);
    // A refusal before the picture is written must report the lack of memory; one that comes later
    // hits a dump and gives the other code.
    EXPECT_EQ(result, output.untouched() ? CRV_LX_OUT_OF_MEMORY : CRV_LX_UNSUPPORTED);
    ++(output.untouched() ? failedInits : failedDumps);
  }
  // Without these floors the loop could end in its first round and prove nothing.
  EXPECT_GE(failedInits, 2);
  EXPECT_GE(failedDumps, 1);
}

}  // namespace
}  // namespace lowlux::test
