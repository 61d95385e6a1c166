// Three-dimensional colour histograms of two classes of pixels.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

using BinCounts = std::array<int, 3>;

struct MaskColourBins {
  BinCounts bins{};
  i64 level = 0;  // after a soft fill the largest bin, after a count the number of pixels
  Buffer<i64> table{};

  // The bin that a colour falls into.
  i64& operator[](Colour colour) { return table[indexOf(colour)]; }
  i64 operator[](Colour colour) const { return table[indexOf(colour)]; }

  i64 indexOf(Colour colour) const {
    const auto index = [&](int c) { return i64{colour[c]} * bins[c] >> 8; };
    return (index(0) * bins[1] + index(1)) * bins[2] + index(2);
  }
};

// All 0; without a table when there are no bins.
MaskColourBins MaskColourBinsAlloc(MemoryManager* memory, BinCounts bins);
inline void MaskColourBinsFree(MaskColourBins& bins) { bins.table = {}; }

// Shares the weight among the eight bins whose centres surround the colour; what would fall outside
// the table is lost. Returns the largest of them. Does nothing unless a bin's volume is a power
// of 2.
i64 MaskColourBinsSplat(Colour colour, i64 weight, MaskColourBins& bins);

// Adds so many eighths of another histogram of the same shape.
void addEighths(const MaskColourBins& other, int eighths, MaskColourBins& bins);

// The fills clear both tables first. FaceMaskErrBadValue for another format than theirs, a missing
// table or tables of different shapes. Those without a suffix take packed 4:2:2.
struct TwoLabels {
  u8 a = kFace;
  u8 b = 0;
};
// Splat each pixel of either label, with a weight of 255, or 800 for BGR.
FaceMaskStatus MaskColourBinsByLabel(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                     MaskColourBins& a, MaskColourBins& b);
FaceMaskStatus MaskColourBinsByLabelBgr(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                        MaskColourBins& a, MaskColourBins& b);
// Splat each pixel into `a` with its weight and into `b` with the rest of 255.
FaceMaskStatus MaskColourBinsByWeight(const MaskImage& image, ConstMask weights, MaskColourBins& a,
                                      MaskColourBins& b);
FaceMaskStatus MaskColourBinsByWeightBgr(const MaskImage& image, ConstMask weights,
                                         MaskColourBins& a, MaskColourBins& b);
// Counts each pixel of either label in its bin. Does nothing for a format of several planes.
FaceMaskStatus MaskColourBinsCount(const MaskImage& image, ConstMask labels, TwoLabels classes,
                                   MaskColourBins& a, MaskColourBins& b);

// Splats each pixel of a packed image into a new table, with its weight.
MaskColourBins weightedColours(MemoryManager* memory, const MaskImage& image, ConstMask weights,
                               BinCounts bins);

// As a face's colour model: the face in `a`, its surroundings in `b`.
struct MaskColourHistogramPairSet {
  MaskColourBins a;
  MaskColourBins b;
};

// Counts into new tables of so many bins a channel. FaceMaskErrFormat unless the image is packed.
FaceMaskStatus MaskColourHistogramPair(MemoryManager* memory, const MaskImage& image,
                                       ConstMask labels, TwoLabels classes, int binsPerChannel,
                                       MaskColourHistogramPairSet& pair);

// The bins a channel with which a face's colours are modelled.
constexpr int modelBinsFor(MaskFormat format) { return format == MaskFormat::kBgr ? 16 : 32; }

}  // namespace lowlux::facemask
