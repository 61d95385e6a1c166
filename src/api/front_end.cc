/*
 * Turns one capture call into one pipeline run, or copies a single frame in bypass. ProcessFrames
 * derives the tuning and the faces from one copy of the settings, then calls fuse, with dumps
 * around it when the handle has a dump folder. fuse unpacks the burst, refuses small frames, has
 * checkBurst judge the rest and only then starts the pipeline. passThrough needs no handle.
 */
#include "api/front_end.h"

#include <chrono>
#include <tuple>

#include "api/burst.h"
#include "api/dumps.h"
#include "api/image_copy.h"
#include "api/tuning.h"
#include "base/log.h"

namespace lowlux {
namespace {

constexpr Size kSmallestFrame{1280, 720};

long long wallClockMilliseconds() {
  return std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
}

Result fuse(const ApiHandle& handle, const InputFrameList& frames, ImageRecord output,
            CoreParams params, const FaceList& faces) {
  const FrameList list = frameListOf(frames);
  const ImageRecord& first = list.frames[0];
  // Width and height are tested separately, so a portrait frame of 720 x 1280 is refused as well.
  if (first.i32Width < kSmallestFrame.width || first.i32Height < kSmallestFrame.height) {
    // checkBurst has not run yet, so the copy relies on its own checks. Its failure is ignored
    // because the call gives kUnsupported either way. If index 3 falls on an empty record of a
    // short list, the copy is refused for want of a plane.
    std::ignore = copyKeepingPitches(list.frames[normalExposureOf(frames)], output);
    return refuse(kUnsupported, "%d frames of %d x %d; the smallest size is %d x %d", list.count,
                  first.i32Width, first.i32Height, kSmallestFrame.width, kSmallestFrame.height);
  }
  if (const Result refusal = checkBurst(list, output)) return refusal;
  const Result result = runFusionPipeline(*handle.coreContext, list, output, params, faces);
  if (result != kOutOfMemory) return result;
  return refuse(kOutOfMemory, "%d frames of %d x %d need more memory than there is", list.count,
                first.i32Width, first.i32Height);
}

}  // namespace

Result ProcessFrames(const ApiHandle& handle, i32 iso, const InputFrameList& frames,
                     ImageRecord output) {
  // Setters that run from here on affect the next capture, not this one.
  const Settings settings = copySettings(handle);
  if (!isKnownDevice(settings.deviceId)) {
    return refuse(kUnsupported, "device %u is neither 1 nor 2", settings.deviceId);
  }
  // A bypass handle starts with device 0, so the check above stops it first unless
  // CRV_LX_SetDeviceID has been called.
  if (!handle.coreContext) return refuse(kInvalidArgument, "the handle was made in bypass");
  const TuningRecord tuning =
      GetDefaultTuning(iso, handle.initMode, settings.deviceId, settings.processMode);
  // Points into the local settings, which must therefore outlive the dumps and the fusion.
  const FaceList faces = facesOf(settings);
  if (handle.dumpFolder.empty()) return fuse(handle, frames, output, tuning.params, faces);

  // Taken once, so that all files of a capture share the timestamp in their names.
  const DumpPlace place{handle.dumpFolder.c_str(), wallClockMilliseconds()};
  // Has to precede fuse, since fusion overwrites the frames.
  DumpInputFrames(frames, place);
  DumpTuningIni(frames.frames[0], tuning, place);
  DumpMetadataIni(frames.frames[0], {iso, tuning.lProcessMode, faces, frames}, place);
  const Result result = fuse(handle, frames, output, tuning.params, faces);
  DumpResultImage(output, handle.initMode, tuning, place);
  return result;
}

Result passThrough(const ImageRecord& frame, ImageRecord& output) {
  if (!frame.ppu8Plane[0] || frame.ppu8Plane[0] == output.ppu8Plane[0]) return kOk;
  // Copies the record, not the pixels. CopyImageByFormat can change pitches and still fail, so the
  // caller's record is replaced only after success.
  ImageRecord copy = output;
  if (const Result failure = CopyImageByFormat(frame, copy)) {
    return refuse(failure, "bypass cannot copy a frame of %d x %d in format 0x%x to the output",
                  frame.i32Width, frame.i32Height, frame.u32Format);
  }
  output = copy;
  return kOk;
}

}  // namespace lowlux
