// One level of the dense flow. The reference is cut into overlapping patches; patch (j, i) starts
// at pixel (j, i) * stride, and the stride x stride pixels there are its cell.
#pragma once

#include <array>
#include <cstring>

#include "base/function_ref.h"
#include "base/owned_plane.h"
#include "gloaming/align/types/cow_array.h"

namespace lowlux::gloaming::align {

inline constexpr int kPatchSize = 8;
inline constexpr int kPatchStride = 4;  // the usual stride, and the longest
inline constexpr int kPatchArea = kPatchSize * kPatchSize;
// The repeated pixels around a frame's levels, which patches may slide into.
inline constexpr int kFrameMargin = 16;

// A displacement in the pixels of its level, in Q14.
using FixedFlow = Point<i32>;
inline constexpr int kFlowBits = 14;
inline constexpr i32 kOnePixel = 1 << kFlowBits;

constexpr Size patchGridOf(Size level, int stride = kPatchStride) {
  const auto count = [=](int length) { return (length - kPatchSize) / stride + 1; };
  return {count(level.width), count(level.height)};
}

// kRows rows of a patch's width, in one run for plain loops to work on.
template <int kRows = kPatchSize, typename T>
auto patchAt(Plane<T> plane, Point<int> corner) {
  std::array<std::remove_const_t<T>, kRows * kPatchSize> samples;
  const T* row = &plane.at(corner.x, corner.y);
  for (int y = 0; y < kRows; ++y) {
    std::memcpy(&samples[y * kPatchSize], row + y * plane.pitch, kPatchSize * sizeof(T));
  }
  return samples;
}

// What the descent needs of a patch's Sobel slopes.
struct PatchStatistics {
  // Their structure tensor, inverted with a regularised determinant, in Q30.
  i32 invH11, invH12, invH22;
  i16 sumIx, sumIy;
};

struct ReferenceLevel {
  int stride;
  OwnedPlane<u8> image;
  OwnedPlane<i16> dx;
  OwnedPlane<i16> dy;
  OwnedPlane<PatchStatistics> patches;
};

// The image is at least a patch in size.
ReferenceLevel prepareReferenceLevel(MemoryManager* memory, OwnedPlane<u8> image, int stride);

// Column and row of the patches that are searched, in reading order.
using ActivePatches = CowArray<Point<int>>;

// Calls `band` on runs of entries. The search depends on the cut, so that is always the same.
void forPatchBands(int count, FunctionRef<void(Range)> band);

// One frame on one level.
struct FlowLevel {
  const ReferenceLevel& reference;
  Plane<const u8> frame;  // with its margin
  Plane<FixedFlow> pixelFlow;
  Plane<FixedFlow> patchFlow;
};

// Finds the active patches in the frame, in a pass forward from the pixels' flow and one backward.
// In each, a patch takes over a better flow from two neighbours and then descends `iterations`
// steps at most.
void PatchInverseSearch(const FlowLevel& level, const ActivePatches& active, int iterations);

// Each pixel of an active cell takes the mean flow of the patches over it, weighted by how well
// they match there.
void Densify(const FlowLevel& level, const ActivePatches& active);
void DensifyCells(const FlowLevel& level, const ActivePatches& active, Range entries);

// 2^shift / i, truncated; for 0 and 1, 2^shift - 1.
template <int kCount>
constexpr std::array<u16, kCount> BuildReciprocalTable(int shift) {
  std::array<u16, kCount> table;
  table[0] = table[1] = static_cast<u16>((1 << shift) - 1);
  for (int i = 2; i < kCount; ++i) {
    table[i] = truncateTo<u16>(static_cast<float>(1 << shift) * static_cast<float>(1.0 / i));
  }
  return table;
}

}  // namespace lowlux::gloaming::align
