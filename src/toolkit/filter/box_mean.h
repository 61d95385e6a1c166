// Means over squares, at the same cost for any size. Edge samples repeat outward.
#pragma once

#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// The sums of 2 * radius + 1 samples along a row; the second reads every other byte.
void ImgBoxSumRow(const u8* row, LooseU16* sums, int radius, int width);
void ImgBoxSumRowEven(const u8* row, LooseU16* sums, int radius, int width);

constexpr i64 boxMeanScratchBytes(int side, int width) { return (4 + i64{2} * side) * width; }

// Truncates, so that a flat 100 gives 99. The planes are at least 4 x 4 and apart. `side` is odd,
// from 3 to 257, after it has been lowered to fit the width.
ImgStatus ImgBoxMean(ConstPlane<u8> src, Plane<u8> dst, Scratch scratch, int side);
// The same in place on the luma of an even number of YUYV pixels.
ImgStatus ImgBoxMeanYuyvLuma(Plane<u8> image, Scratch scratch, int side);

inline constexpr int kLargestBoxRadius = 2051;  // a window's sum has 32 bits

// `prefixes` has width + 2 * radius + 1 entries. Entry i sums the first i samples of the window's
// rows, each extended by `radius` on both sides.
void ImgBoxPrefixAddRow(u32* prefixes, const u8* row, int width, int radius);
void ImgBoxPrefixSwapRow(u32* prefixes, const u8* entering, const u8* leaving, int width,
                         int radius);
// The fraction bits of a window's reciprocal area: enough for a flat plane to keep its value.
constexpr int boxReciprocalBits(int radius) { return radius < 49 ? 22 : 44; }
// Each window's sum times `multiplier`, which has that many fraction bits, rounded.
void ImgBoxPrefixOutputRow(u8* out, const u32* prefixes, int width, int radius, u32 multiplier);

// Those rows of the rounded mean. `prefixes` need not be cleared.
void ImgBoxMeanBand(ConstPlane<u8> src, Plane<u8> dst, Range rows, int radius, u32* prefixes);
// All rows, in bands (see runParts). A radius above the width is lowered to fit.
// ImgErrUnsupported for one above kLargestBoxRadius.
ImgStatus ImgBoxMeanThreaded(ConstPlane<u8> src, Plane<u8> dst, int radius);

// Replaces Y, U and V of a YUYV image by their rounded means over squares of 2^n pixels a side,
// except within half a side of the image's edges. The three planes receive the channels' integral
// images, and are at least one entry wider and higher than their channel.
ImgStatus ImgBoxMeanYuyvPow2(Plane<u8> image, Plane<u32> ySums, Plane<u32> uSums, Plane<u32> vSums,
                             int n);

}  // namespace lowlux::toolkit
