// Brings a frame's work-size mask to full size along the edges of its luma: the mask is fitted as
// a straight line of the luma at work size, and the lines are applied to the full-size luma.
#pragma once

#include "base/owned_plane.h"

namespace lowlux {

// mask = (slope * luma + offset) / 1024 around each sample.
struct GuideCoefs {
  OwnedPlane<i16> slope;
  OwnedPlane<i32> offset;
  // If false, |slope| < 11 * 1024 and |offset| < 3000 * 1024, which is quicker to apply.
  bool steep = false;
};

struct GuideFit {
  int radius = 4;  // at most 90
  float eps = 40;  // luma whose variance is below this counts as flat
};

// Fits a line in every window, with a slope within +-32 and an offset within +-4096, and averages
// the lines over the same windows; edges repeat. Runs on the calling thread.
// Also: runWindowSumJob, initDataStep.
GuideCoefs fitGuideCoefs(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> mask,
                         GuideFit fit = {});

// Those columns of row y of an i16 or i32 plane enlarged S = 2^shift times, bilinear and rounded.
// Rows S r .. S r + S - 1 go from row r - 1 toward row r, but the first and the last row stand
// alone. From the last column on, the value before it repeats. A shift of 0 is a plain copy.
// Also: interpolateCoefRowS16, interpolateCoefRowS32.
template <typename T>
void interpolateCoefRow(ConstPlane<T> coefs, int shift, int y, Range columns, T* row);

// The weights, 0 .. kFullWeight, of single rows of a frame eight times the size of `coefs`, which
// must outlive this. The width is even. Rows 2j and 2j + 1 share work when they follow each other.
class GuidedWeightRows {
 public:
  GuidedWeightRows(MemoryManager* memory, const GuideCoefs& coefs, int width);

  void weigh(int y, const u8* luma, u8* weights);

 private:
  const GuideCoefs& coefs_;
  int halfWidth_;
  int halfY_ = -1;
  Buffer<i16> slopes_;
  Buffer<i32> offsets_;
};

// The same for a whole frame.
void applyGuidedWeights(MemoryManager* memory, const GuideCoefs& coefs, ConstPlane<u8> luma,
                        Plane<u8> weights);

}  // namespace lowlux
