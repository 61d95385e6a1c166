#include "pipelines/masks/ghost_scene.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "base/parallel.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/masks/distance_morph.h"

namespace lowlux {
namespace {

constexpr int kHaloCore = 2;
constexpr int kHaloRadius = 8;
// Marks arise only on what moved. The evidence for them reaches 10 pixels at most (the halo), and
// so does their growth in either pipeline. The wider margin lets the halo's window fit even when
// one pixel in a corner moved.
constexpr int kSearchMargin = 2 * kHaloRadius + 1;

// A dark pixel costs more the brighter it is at the anchor's brightness.
constexpr u8 fillCostOf(u8 luma, u8 peak, u8 mappedLuma) {
  constexpr u8 kClippedAbove = 240, kDarkBelow = 32, kHighestCost = 5;
  const u8 whenDark = 1 + static_cast<u8>(std::clamp<u8>(mappedLuma, 64, 96) - 64) / 8;
  const u8 unclipped = peak < kDarkBelow ? whenDark : u8{0};
  return luma > kClippedAbove ? kHighestCost : unclipped;
}

GhostScene::View viewOf(MemoryManager* memory, const Frame& frame, const Rect& area) {
  GhostScene::View view;
  view.luma = frame.work.luma.crop(area);
  view.mappedLuma = frame.mappedLuma.crop(area);
  view.r = frame.colourR.crop(area);
  view.g = frame.colourG.crop(area);
  view.b = frame.colourB.crop(area);
  view.smoothLuma = OwnedPlane<u8>(memory, area.size());
  wicken::boxFilterU8(memory, view.mappedLuma, view.smoothLuma, 1);
  view.peak = mappedPlane<u8>(
      memory, [](u8 y, u8 r, u8 g, u8 b) { return std::max(std::max(y, r), std::max(g, b)); },
      view.luma, view.r, view.g, view.b);
  view.fillCost = mappedPlane<u8>(
      memory, [](u8 luma, u8 peak, u8 mapped) { return fillCostOf(luma, peak, mapped); }, view.luma,
      view.peak, view.mappedLuma);
  return view;
}

// From the first sample that is not 0 to the last.
Range markedRange(const std::vector<u8>& marks) {
  Range range{0, static_cast<int>(marks.size())};
  while (range.size() > 0 && marks[range.begin] == 0) ++range.begin;
  while (range.size() > 0 && marks[range.end - 1] == 0) --range.end;
  return range;
}

}  // namespace

GhostScene::GhostScene(const Capture& capture, const Rect& area)
    : memory(capture.memory),
      traits(capture.traits.ghosts),
      motion(capture.motionBuffer.crop(area)),
      colourMask(capture.colourMask.crop(area)),
      halo(clonePlane(memory, colourMask)),
      frames(capture.frames.size()) {
  wicken::shrinkMask(halo, kHaloCore);
  wicken::boxFilterThreshold(memory, halo, halo, wicken::kGrownMask, kHaloRadius);
  runParts(frameCount(), [&](int k) { frames[k] = viewOf(memory, capture.frames[k], area); });
}

Rect ghostSearchArea(ConstPlane<u8> motion) {
  std::vector<u8> inColumn(motion.width), inRow(motion.height);
  for (int y = 0; y < motion.height; ++y) {
    const u8* row = motion.row(y);
    mapRow(inColumn.data(), motion.width, std::bit_or<u8>(), inColumn.data(), row);
    inRow[y] = std::accumulate(row, row + motion.width, u8{0}, std::bit_or<u8>());
  }
  const Range columns = markedRange(inColumn), rows = markedRange(inRow);
  if (rows.size() == 0) return {};
  return Rect::of(motion.size())
      .intersected({columns.begin - kSearchMargin, rows.begin - kSearchMargin,
                    columns.end + kSearchMargin, rows.end + kSearchMargin});
}

}  // namespace lowlux
