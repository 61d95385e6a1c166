/*
 * Brings the frames of a capture into line with its reference: each is warped if it has a motion
 * model, then its working planes and its brightness-matched luma are made. The frame below the
 * reference also goes through a highlight transfer. Either all active frames are done or a chosen
 * one.
 */
#include "pipelines/align/brightness_matching.h"

#include "core/motion/warp.h"
#include "pipelines/align/highlight_transfer.h"
#include "pipelines/align/registration.h"

namespace lowlux {
namespace {

void alignFrame(Capture& capture, Frame& frame) {
  if (frame.model == MotionModel{}) return;
  const Rect valid =
      warpFrame(frame.image, capture.spareImage(), frame.model.scaled(kDownscaleFactor));
  // Only ever shrinks, so the crop ends up inside the valid area of every frame warped.
  capture.cropRect = capture.cropRect.intersected(valid);
}

void takeHighlightsFromReference(const Capture& capture, Frame& frame) {
  const Frame& reference = capture.reference();
  const BrightnessLut table =
      smoothedByCubic(buildBrightnessMapLut(reference.sampledLuma, frame.sampledLuma));
  transferHighlights(capture.memory, lumaOf(reference.image), lumaOf(frame.image), table,
                     capture.traits.transfer);
}

void matchFrame(Capture& capture, Frame& frame) {
  alignFrame(capture, frame);
  // Comes after the warp, so that both images line up, and before the working planes are made from
  // this image.
  if (&frame == capture.belowReference()) takeHighlightsFromReference(capture, frame);
  frame.work = prepareFrameChroma(capture.memory, frame.image);
  frame.mappedLuma = withMatchedBrightness(capture.memory, frame.work.luma, frame);
}

}  // namespace

void matchBrightness(Capture& capture) {
  // From the top, so that the reference is in place before the frame below needs it.
  for (int i = capture.activeCount() - 1; i >= 0; --i) matchFrame(capture, capture.frames[i]);
  // Waits for the loop to end, because the highlight table needs the samples of two frames.
  for (Frame& frame : capture.frames) frame.sampledLuma = {};
}

void matchBrightness(Capture& capture, int selector) {
  if (selector == kAllFrames) return matchBrightness(capture);
  Frame& frame = capture.frames[selector];
  matchFrame(capture, frame);
  Frame* below = capture.belowReference();
  // matchFrame has already done the transfer if the chosen frame is the one below.
  if (below && below != &frame && capture.traits.road.alwaysCarriesHighlights) {
    takeHighlightsFromReference(capture, *below);
  }
}

}  // namespace lowlux
