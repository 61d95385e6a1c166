// Filters that look along four lines through each pixel and smooth along the calm ones; see
// gloaming/denoise/line_weights.h. A strength is the variance, in levels squared, that counts as
// half structure. All planes of a call have one size.
#pragma once

#include "gloaming/denoise/resample/levels.h"

namespace lowlux::gloaming {

// From lines of nine pixels: how much structure `guide` has around each pixel, 0 to 128, and
// `level` smoothed along the guide's calm lines. The outer four rows and columns are not written,
// and the next four are no good.
// Also: DetailFilterPassAPlanes.
void DetailFilterPassA(MemoryManager* memory, ConstPlane<u8> level, ConstPlane<u8> guide,
                       Plane<u8> structure, Plane<u8> smoothed, float strength);

// Keeps `src` where there is structure and takes `smoothed` where there is none. `dst` may be
// `src`.
// Also: DetailFilterPassBPlanes.
void DetailFilterPassB(ConstPlane<u8> src, Plane<u8> dst, ConstPlane<u8> structure,
                       ConstPlane<u8> smoothed);

// What the first pass finds at one level of a pyramid, kept for the second, there or further down.
class LineFindings {
 public:
  LineFindings() = default;
  // The frames of both must be filled.
  LineFindings(MemoryManager* memory, const PaddedLevel& level, const PaddedLevel& guide,
               float strength);

  // For the next finer level. No findings stay none.
  LineFindings enlarged(MemoryManager* memory, Size size) const;
  // DetailFilterPassB; without findings, a copy.
  void blend(ConstPlane<u8> src, Plane<u8> dst) const;

 private:
  PaddedLevel structure_;
  PaddedLevel smoothed_;
};

// From lines of seven pixels: range-weighted means along each, mixed by how calm it is in `guide`.
// `dst` is a plane of its own, whose outer three rows and columns are not written.
void DirectionalWeightFilter(ConstPlane<u8> src, ConstPlane<u8> guide, Plane<u8> dst,
                             float strength);

}  // namespace lowlux::gloaming
