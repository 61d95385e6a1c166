// Pyramids, and the corrections that travel down them. A level has half the size of
// the one before it, rounded down.
#pragma once

#include <array>

#include "base/owned_plane.h"

namespace lowlux::gloaming {

inline constexpr int kMaxLevels = 4;

constexpr Size levelSize(Size full, int level) {
  return {full.width >> level, full.height >> level};
}

// Whether a pyramid of that many levels may lead from `src` to `dst`.
constexpr bool isPyramidJob(Size src, Size dst, std::ptrdiff_t levels) {
  return src == dst && src.width > 0 && src.height > 0 && 1 <= levels && levels <= kMaxLevels;
}

// `wanted`, or fewer where the coarsest level would be under 2 x 2.
constexpr int levelsThatFit(Size full, int wanted) {
  while (wanted > 1 && std::min(full.width, full.height) >> (wanted - 1) < 2) --wanted;
  return wanted;
}

// Fills the outer `border` samples on every side of `padded` from the nearest inner one.
void ReplicateBorder(Plane<u8> padded, int border);

// A level with a frame around it, for the filters that read beyond a plane's edge.
class PaddedLevel {
 public:
  static constexpr int kBorder = 8;

  PaddedLevel() = default;
  PaddedLevel(MemoryManager* memory, Size size)
      : whole_(memory, {size.width + 2 * kBorder, size.height + 2 * kBorder}) {}
  // A copy of `plane`, its frame filled.
  PaddedLevel(MemoryManager* memory, ConstPlane<u8> plane) : PaddedLevel(memory, plane.size()) {
    copyPlane(plane, inner());
    fillFrame();
  }

  Plane<u8> whole() { return whole_; }
  Plane<const u8> whole() const { return whole_; }
  Plane<u8> inner() { return whole_.crop(interior()); }
  Plane<const u8> inner() const { return whole_.crop(interior()); }
  bool exists() const { return whole_.data != nullptr; }
  void fillFrame() { ReplicateBorder(whole_, kBorder); }

 private:
  Rect interior() const { return interiorOf(whole_.size(), kBorder); }

  OwnedPlane<u8> whole_;
};

// [1 2 1] x [1 2 1] at every second pixel, edges repeating. A pixel is 1 or 2 samples.
void PyramidReduceLevel(ConstPlane<u8> fine, Plane<u8> coarse, int channels = 1);
inline constexpr auto& PyramidReduceBands = PyramidReduceLevel;

// A plane, which stays its owner's, and its reductions by Downsample2xParallel. The levels of an
// empty plane, and those too small to have a sample, are empty.
template <typename T>
class LowPassPyramid {
 public:
  LowPassPyramid(MemoryManager* memory, ConstPlane<T> full, int levels);

  ConstPlane<T> operator[](int level) const {
    return level == 0 ? full_ : ConstPlane<T>(reduced_[level - 1]);
  }

 private:
  ConstPlane<T> full_;
  std::array<OwnedPlane<T>, kMaxLevels - 1> reduced_;
};

inline LowPassPyramid<u8> BuildLowPassPyramid(MemoryManager* memory, ConstPlane<u8> full,
                                              int levels) {
  return {memory, full, levels};
}

// Doubling by midpoints; see enlargeByMidpoints.
void PyramidExpand(ConstPlane<u8> coarse, Plane<u8> fine);

// a - b + 128 and a + b - 128, clamped. `out` may be either.
void BandDetailOp(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> out);
void BandAddBackOp(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> out);

// PyramidExpand of a correction and BandAddBackOp onto `base` in one pass. `out` may be `base`.
void addCoarseCorrection(ConstPlane<u8> correction, ConstPlane<u8> base, Plane<u8> out);

}  // namespace lowlux::gloaming
