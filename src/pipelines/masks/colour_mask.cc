/*
 * Turns the YUV planes of the active frames into RGB planes kept in each frame, then compares
 * those with the luma of the first two frames to find lights of strong colour. Marking reads the
 * RGB planes, so the conversion has to finish first. The marks gather in one mask, which is grown
 * at the end.
 */
#include "pipelines/masks/colour_mask.h"

#include <algorithm>

#include "base/parallel.h"
#include "imagelib/filters/box_filter.h"
#include "kernels/colour.h"

namespace lowlux {
namespace {

// Lights show their colour in the darkest frames; in the others they are white.
constexpr int kJudgedFrames = 2;
constexpr u8 kDimmestLight = 61;
constexpr int kGrowth = 2;

void convertToRgb(MemoryManager* memory, Frame& frame) {
  const auto channel = [&](auto pick) {
    const auto sample = [pick](u8 y, u8 u, u8 v) {
      return clampTo<u8>(pick(yuvToRgbQ15(y, u, v)));
    };
    return mappedPlane<u8>(memory, sample, frame.work.luma, frame.work.u, frame.work.v);
  };
  frame.colourR = channel([](Rgb colour) { return colour.r; });
  frame.colourG = channel([](Rgb colour) { return colour.g; });
  frame.colourB = channel([](Rgb colour) { return colour.b; });
}

// Marks the pixels with a channel more than 2.2 times their luma.
void markColouredLights(const Frame& frame, Plane<u8> mask) {
  for (int y = 0; y < mask.height; ++y) {
    const u8 *luma = frame.work.luma.row(y), *r = frame.colourR.row(y);
    const u8 *g = frame.colourG.row(y), *b = frame.colourB.row(y);
    u8* mark = mask.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < mask.width; ++x) {
      const u8 peak = std::max(std::max(r[x], g[x]), b[x]);
      // In whole numbers this is peak > 2.2 * luma: at luma 40 a peak of 88 gives 440 < 440 and
      // fails, while 89 gives 440 < 445 and passes. The largest product, 11 * 255 = 2805, fits an
      // i16.
      const bool coloured = static_cast<i16>(11 * luma[x]) < static_cast<i16>(5 * peak);
      // A pixel that fails keeps its old mark, so a light found in one frame is not erased by the
      // next. This is why the mask must start at 0.
      mark[x] = ((peak >= kDimmestLight) & coloured) ? 255 : mark[x];
    }
  }
}

}  // namespace

void buildColourMask(Capture& capture) {
  runParts(capture.activeCount(), [&](int k) { convertToRgb(capture.memory, capture.frames[k]); });

  capture.colourMask = OwnedPlane<u8>(capture.memory, capture.workSize(), 0);
  for (int k = 0; k < std::min(kJudgedFrames, capture.activeCount()); ++k) {
    markColouredLights(capture.frames[k], capture.colourMask);
  }
  wicken::boxFilterThreshold(capture.memory, capture.colourMask, capture.colourMask,
                             wicken::kGrownMask, kGrowth);
}

}  // namespace lowlux
