/*
 * Checks a burst and decides what becomes of it. Of tiny frames the first is copied. Larger ones
 * must pass canMerge; then denoise level 0 copies the reference, while other levels go through
 * fuseInto to GloamingFuseFrames. The caller's params receive the reference index, and without an
 * output the copies are skipped.
 */
#include "gloaming/control/run_entry.h"

#include <algorithm>
#include <cstring>

#include "gloaming/control/fuse_frames.h"
#include "gloaming/denoise/engine_image.h"

namespace lowlux::gloaming {
namespace {

constexpr int kSmallestMergedSide = 100;

i64 bytesOfPlane(const ImageRecord& image, int plane) {
  if (!image.ppu8Plane[plane]) return 0;
  // The second plane has half the rows: a pitch of 128 and 90 rows give 11520 and 5760 bytes. The
  // product is formed in 64 bits so that it cannot overflow.
  return i64{image.i32Pitch[plane]} * image.i32Height / (plane + 1);
}

Result copyTinyFrame(const ImageRecord& frame, ImageRecord& output) {
  // Both planes are checked before anything is written, so a refusal leaves the output as it was.
  // This has to precede withSize, since the output's capacity is derived from its old height.
  for (const int plane : {0, 1}) {
    const i64 bytes = bytesOfPlane(frame, plane);
    if (bytes < 0 || bytes > bytesOfPlane(output, plane)) return kInvalidArgument;
  }
  output = withSize(output, sizeOf(frame));
  for (const int plane : {0, 1}) {
    output.i32Pitch[plane] = frame.i32Pitch[plane];
    const i64 bytes = bytesOfPlane(frame, plane);
    // memmove allows the output to share memory with the frame.
    if (bytes > 0) std::memmove(output.ppu8Plane[plane], frame.ppu8Plane[plane], bytes);
  }
  return kOk;
}

bool canMerge(GloamingFrameList frames, const ImageRecord* output) {
  const ImageRecord& first = frames.front();
  const auto isLikeFirst = [&](const ImageRecord& image) {
    return image.u32Format == first.u32Format && sizeOf(image) == sizeOf(first) &&
           image.ppu8Plane[0] && image.ppu8Plane[1];
  };
  return frames.size() >= 2 && frames.size() <= kGloamingMaxFrames &&
         std::ranges::all_of(frames, isLikeFirst) && (!output || isLikeFirst(*output)) &&
         (isSemiPlanar420(first.u32Format) || first.u32Format == kP010Lsb) && isEven(sizeOf(first));
}

FaceRect clampedInto(const FaceRect& rect, Size size) {
  const auto column = [&](int x) { return std::clamp(x, 0, size.width - 1); };
  const auto row = [&](int y) { return std::clamp(y, 0, size.height - 1); };
  return {column(rect.left), row(rect.top), column(rect.right), row(rect.bottom)};
}

Result fuseInto(GloamingContext& context, GloamingParams& params, GloamingFrameList frames,
                ImageRecord* output) {
  // The engine gets a copy, so the clamped face stays out of the caller's params, and a failure
  // there changes neither the reference index nor the rectangle.
  GloamingParams run = params;
  run.face.rect = clampedInto(run.face.rect, sizeOf(frames.front()));
  if (const Result failure = GloamingFuseFrames(context, frames, output, run)) return failure;
  params.refIndex = run.refIndex;
  params.validRect = run.validRect;
  return kOk;
}

}  // namespace

Result GloamingProcessChecked(GloamingContext& context, GloamingParams& params,
                              GloamingFrameList frames, ImageRecord* output) {
  if (frames.empty() || !frames.front().ppu8Plane[0]) return kInvalidArgument;
  const int count = static_cast<int>(frames.size());
  const Size size = sizeOf(frames.front());
  // This comes before canMerge, so a single tiny frame, or tiny frames of unlike formats, can
  // pass.
  if (std::min(size.width, size.height) < kSmallestMergedSide) {
    params.refIndex = 0;
    params.frameCountOut = count;
    return output ? copyTinyFrame(frames.front(), *output) : kOk;
  }
  if (!canMerge(frames, output)) return kInvalidArgument;

  params.validRect = Rect::of(size);
  if (params.denoiseLevel != 0) return fuseInto(context, params, frames, output);
  // The default of -10 becomes 0, and 15 with 8 frames becomes 7.
  params.refIndex = std::clamp(params.refIndex, 0, count - 1);
  return output ? GloamingImageCopy(frames[params.refIndex], *output) : kOk;
}

}  // namespace lowlux::gloaming
