// Regions of pixels that touch at an edge or a corner. Sample is u8 or i32.
#pragma once

#include <optional>

#include "facemask/raster/raster.h"

namespace lowlux::facemask {

struct MaskComponent {
  i32 label = 0;  // counted from 1; in a labelling's work table, the parent
  Rect box;       // inclusive
  // These two leave out the raster's last row and column.
  i32 area = 0;
  MaskPoint centre{};
};

// Numbers the regions of pixels other than `background` in the order of their first pixels;
// `labels` gets the numbers, and the background elsewhere. The first row and column count as
// background. A mask of too many specks (1023, or one for 32 pixels) has no components at all.
template <typename Sample, typename Label>
Buffer<MaskComponent> MaskComponentLabels(MemoryManager* memory, ConstPlane<Sample> source,
                                          Sample background, Plane<Label> labels);
// Its centres are sums of single-precision shares, and can fall one short.
Buffer<MaskComponent> MaskComponentLabels64(MemoryManager* memory, ConstPlane<i64> source,
                                            i64 background, Plane<i64> labels);

// The labelling itself, with 0 for the background. Nothing once capacity - 1 labels were started.
template <typename Sample>
std::optional<Buffer<MaskComponent>> labelRegions(MemoryManager* memory, ConstPlane<Sample> source,
                                                  Sample background, Plane<i32> labels,
                                                  i64 capacity);

// A mask's pieces, the regions that are not 0, with the plane of their numbers.
struct Pieces {
  Pieces(MemoryManager* memory, ConstMask mask);

  // Sets the mask's pixels of that piece which `which(value)` accepts.
  template <typename Which>
  void paint(const MaskComponent& piece, MaskPlaneView mask, u8 value, Which which) const {
    forEachPixel(exclusive(piece.box), [&](MaskPoint pixel) {
      if (at(labels, pixel) == piece.label && which(at(mask, pixel))) at(mask, pixel) = value;
    });
  }
  void paint(const MaskComponent& piece, MaskPlaneView mask, u8 value) const {
    paint(piece, mask, value, [](u8) { return true; });
  }
  i64 pixelsIn(const MaskComponent& piece, const Rect& rect) const;

  OwnedPlane<i32> labels;
  Buffer<MaskComponent> list;
};

// Points the chain of parents from `label` at `root`, whose box takes in that of the old root.
void MaskLabelSetRoot(std::span<MaskComponent> table, i32 label, i32 root);
// Joins two labels' sets under the smaller root, and returns that.
i32 MaskLabelMerge(std::span<MaskComponent> table, i32 a, i32 b);

// Regions other than 255 - fillValue that stay two pixels clear of the border become 255; in the
// guided form only where the guide is 255.
template <typename Sample>
void MaskFillHoles(MemoryManager* memory, Plane<Sample> mask, int fillValue);
template <typename Sample>
void MaskFillHolesGuided(MemoryManager* memory, Plane<Sample> mask, int fillValue, ConstMask guide);

// Keeps one component, as 255: a much larger one wins, and among similar ones the nearest to the
// centre of `rect`. The rest becomes 0, or 64 in the 64-bit form. Returns the pixels kept and
// writes their inclusive box; with nothing to choose, returns 0 and changes nothing.
i64 MaskKeepBestComponent(MemoryManager* memory, Plane<i32> mask, i32 background, const Rect& rect,
                          Rect& box);
i64 MaskKeepBestComponent64(MemoryManager* memory, Plane<i64> mask, i64 background,
                            const Rect& rect, Rect& box);

}  // namespace lowlux::facemask
