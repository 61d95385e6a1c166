// What a scene mask says about a place. The scene check marks a region; the per-frame aligner
// then marks the face inside it.
#pragma once

#include "base/plane.h"
#include "kernels/min_max_filter.h"

namespace lowlux::gloaming::align {

inline constexpr u8 kMaskedValue = 255;
inline constexpr u8 kFaceValue = 128;

enum class Label : u8 { kNone, kMasked, kFace };

// Positions are truncated; those outside the mask take its edge.
inline Label labelAt(ConstPlane<u8> mask, Point<float> position) {
  const u8 value = mask.clampedAt(truncateTo<int>(position.x), truncateTo<int>(position.y));
  return value == kMaskedValue ? Label::kMasked : value == kFaceValue ? Label::kFace : Label::kNone;
}

// The same for a position in an image of another scale, which the heights tell.
inline Label labelAt(ConstPlane<u8> mask, Point<float> position, Size image) {
  return labelAt(mask, position * (static_cast<float>(mask.height) / image.height));
}

// Widens a mask by one sample all round.
inline void Max3x3Padded(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  maxFilterU8(memory, src, dst, 1);
}
inline void Max3x3InPlace(MemoryManager* memory, Plane<u8> mask) {
  Max3x3Padded(memory, mask, mask);
}

}  // namespace lowlux::gloaming::align
