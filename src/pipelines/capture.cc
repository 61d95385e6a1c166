/*
 * Sets up a capture: thins out the still frames, sorts the rest by EV and picks the reference. The
 * later stages count on that order, as they find the frame below the reference and its group by
 * index.
 */
#include "pipelines/capture.h"

#include <algorithm>

namespace lowlux {
namespace {

constexpr int kMostStillFrames = 8;

// Of too many still frames, evenly spaced ones are kept. They take the first EVs, not their own.
FrameList thinnedOut(FrameList list) {
  if (list.type != ListType::kStillFrames || list.count <= kMostStillFrames) return list;
  const double step = double(list.count - 1) / (kMostStillFrames - 1);
  for (int i = 0; i < kMostStillFrames; ++i) {
    // With 15 frames the step is 2 and frames 0, 2, ... 14 stay. The step is above 1, so no slot
    // is read after it has been overwritten.
    list.frames[i] = list.frames[truncateTo<int>(i * step + 0.5)];
  }
  list.count = kMostStillFrames;
  return list;
}

std::vector<Frame> darkestFirst(const FrameList& list, Size size) {
  std::vector<Frame> frames;
  frames.reserve(list.count);
  for (int i = 0; i < list.count; ++i) {
    const float ev = list.evComp[i];
    // upper_bound keeps frames of equal EV in the caller's order: EVs 0, -2, 0 become -2, 0, 0,
    // and refIndex is 1.
    frames.insert(std::ranges::upper_bound(frames, ev, {}, &Frame::evComp),
                  Frame{.image = withSize(list.frames[i], size), .evComp = ev});
  }
  return frames;
}

}  // namespace

Capture::Capture(MemoryManager* manager, const PipelineTraits& pipeline, const FrameList& list,
                 ImageRecord outputImage, const CoreParams& tuning,
                 std::optional<OrientationCode> face)
    : memory(manager),
      traits(pipeline),
      params(tuning),
      callersFace(face),
      listType(list.type),
      output(outputImage),
      size{roundDown(output.i32Width, 2 * kDownscaleFactor),
           roundDown(output.i32Height, kDownscaleFactor)},
      frames(darkestFirst(thinnedOut(list), size)),
      cropRect(Rect::of(size)) {
  const auto brightest = std::ranges::max_element(frames, {}, &Frame::evComp);
  refIndex = static_cast<int>(brightest - frames.begin());
}

ImageRecord& Capture::spareImage() {
  // Still frames leave no witness.
  if (!spare.record.ppu8Plane[0]) {
    // Made at the output's full size; only the record is then narrowed to `size`.
    spare = *wicken::imageCreate(memory, sizeOf(output), output.u32Format);
    spare.record = withSize(spare.record, size);
  }
  return spare.record;
}

}  // namespace lowlux
