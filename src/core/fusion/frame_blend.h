// Lays frames over one another by per-pixel weights, in 128ths.
#pragma once

#include <span>

#include "base/image.h"

namespace lowlux {

inline constexpr int kFullWeight = 128;
// From this weight on a frame replaces what is below.
inline constexpr int kReplacingWeight = 127;

// One byte over another, truncated.
// Also: blendValueY, blendValueC.
constexpr u16 blendValue(u16 below, u16 value, u16 weight) {
  const u16 share = weight < kReplacingWeight ? weight : kFullWeight;
  return static_cast<u16>(kFullWeight * below + share * (value - below)) / kFullWeight;
}

// One row of a frame over the picture so far. `width` counts pixels. A chroma pair takes the weight
// of its top left pixel, so its `weights` are those of the even luma row.
void blendLumaRow(const u8* luma, const u8* weights, u8* picture, int width);
void blendChromaRow(const u8* pairs, const u8* weights, u8* picture, int width);

// These luma rows, and the chroma rows of the even ones. Both images are NV12, or both NV21, of the
// weights' size, which is even.
void blendRows(const ImageRecord& frame, ConstPlane<u8> weights, ImageRecord picture, Range rows);

// Lays frames[1], frames[2], ... over frames[0] in turn. weights[0] is not read.
// Also: fillPlaneTable.
void blendFramesByMasks(std::span<ImageRecord> frames, std::span<const ConstPlane<u8>> weights);

}  // namespace lowlux
