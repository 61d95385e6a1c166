/*
 * Builds the levels of a pyramid, each from the one before, and carries corrections between them
 * as bytes centred on 128. A correction is taken with BandDetailOp and put back with
 * BandAddBackOp, or enlarged and put back at once with addCoarseCorrection.
 */
#include "gloaming/denoise/resample/levels.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/resample/two_times.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/binomial.h"
#include "kernels/byte_pair.h"
#include "kernels/enlarge.h"

namespace lowlux::gloaming {

void ReplicateBorder(Plane<u8> padded, int border) {
  // Without an inner sample there is nothing to repeat, and the plane stays as it is.
  const Rect inner = interiorOf(padded.size(), border);
  if (border > 0 && !inner.empty()) extendPlane(padded, inner, Border::kRepeat);
}

void PyramidReduceLevel(ConstPlane<u8> fine, Plane<u8> coarse, int channels) {
  assert(channels == 1 || channels == 2);
  if (channels == 1) return Downsample2xParallel8(fine, coarse);
  forBands({0, coarse.height},
           [&](Range rows) { binomialRows<3, 2, 2>(fine, coarse, rows, kRepeatedBorders); });
}

template <typename T>
LowPassPyramid<T>::LowPassPyramid(MemoryManager* memory, ConstPlane<T> full, int levels)
    : full_(full) {
  assert(levels <= kMaxLevels);
  for (int level = 1; level < levels; ++level) {
    const Size size = levelSize(full.size(), level);
    // Later levels keep their default empty planes. A 5 x 3 plane gets a level of 2 x 1, then
    // stops at 1 x 0.
    if (size.area() <= 0) return;
    reduced_[level - 1] = OwnedPlane<T>(memory, size);
    Downsample2xParallel<T>((*this)[level - 1], reduced_[level - 1]);
  }
}

template class LowPassPyramid<u8>;
template class LowPassPyramid<u16>;

void PyramidExpand(ConstPlane<u8> coarse, Plane<u8> fine) { Upsample2xParallel(coarse, fine); }

void BandDetailOp(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> out) {
  // Changes beyond -128 to 127 are lost: 200 against 10 is stored as 255, and adding that back to
  // 10 gives 137.
  mapInParts(out, kCorrectionOf<u8>, a, b);
}

void BandAddBackOp(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> out) {
  mapInParts(out, kCorrected<u8>, a, b);
}

void addCoarseCorrection(ConstPlane<u8> correction, ConstPlane<u8> base, Plane<u8> out) {
  forRows({0, out.height}, [&](int y) {
    // A change of 128 leaves the sample alone; 140 turns 100 into 112.
    combineWithMidpoints(
        coarseRowsOf<u8>(y, correction), correction.width, base.row(y), out.row(y), out.width,
        [](i16 sample, i16 change) { return clampToByte(sample + change - Depth<u8>::kNoChange); });
  });
}

}  // namespace lowlux::gloaming
