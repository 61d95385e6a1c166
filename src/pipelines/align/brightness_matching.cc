#include "pipelines/align/brightness_matching.h"

#include <optional>

#include "base/parallel.h"
#include "core/motion/warp.h"
#include "pipelines/align/highlight_transfer.h"
#include "pipelines/align/registration.h"

namespace lowlux {
namespace {

void copyFrame(const ImageRecord& src, const ImageRecord& dst) {
  parallelFor({0, src.i32Height / 2}, partsFor(sizeOf(src)), [&](Range chromaRows) {
    const Range lumaRows{2 * chromaRows.begin, 2 * chromaRows.end};
    copyPlane(lumaOf(src).rows(lumaRows), lumaOf(dst).rows(lumaRows));
    copyPlane(chromaOf(src).rows(chromaRows), chromaOf(dst).rows(chromaRows));
  });
}

// `scratch` is made by the first frame that has moved, and serves the others too.
void alignFrame(Capture& capture, Frame& frame, std::optional<Image>& scratch) {
  if (frame.model == MotionModel{}) return;
  if (!scratch) scratch = wicken::imageCreate(capture.memory, capture.size, frame.image.u32Format);
  copyFrame(frame.image, scratch->record);
  const Rect valid = warpImage(scratch->record, frame.image, frame.model.scaled(kDownscaleFactor),
                               Rect::of(capture.size));
  capture.cropRect = capture.cropRect.intersected(valid);
}

void takeHighlightsFromReference(const Capture& capture, Frame& frame) {
  const Frame& reference = capture.reference();
  const BrightnessLut table =
      smoothedByCubic(buildBrightnessMapLut(reference.sampledLuma, frame.sampledLuma));
  transferHighlights(capture.memory, lumaOf(reference.image), lumaOf(frame.image), table,
                     capture.traits.transfer);
}

void matchFrame(Capture& capture, Frame& frame, std::optional<Image>& scratch) {
  alignFrame(capture, frame, scratch);
  if (&frame == capture.belowReference()) takeHighlightsFromReference(capture, frame);
  frame.work = prepareFrameChroma(capture.memory, frame.image);
  frame.mappedLuma = withMatchedBrightness(capture.memory, frame.work.luma, frame);
}

}  // namespace

void matchBrightness(Capture& capture) {
  std::optional<Image> scratch;
  // From the top, so that the reference is in place before the frame below needs it.
  for (int i = capture.activeCount() - 1; i >= 0; --i)
    matchFrame(capture, capture.frames[i], scratch);
  for (Frame& frame : capture.frames) frame.sampledLuma = {};
}

void matchBrightness(Capture& capture, int selector) {
  if (selector == kAllFrames) return matchBrightness(capture);
  std::optional<Image> scratch;
  Frame& frame = capture.frames[selector];
  matchFrame(capture, frame, scratch);
  Frame* below = capture.belowReference();
  if (below && below != &frame && !capture.traits.road.registersBelowReference) {
    takeHighlightsFromReference(capture, *below);
  }
}

}  // namespace lowlux
