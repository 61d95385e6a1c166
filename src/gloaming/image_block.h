// What the engine's allocators of images share. They differ in the formats that they take, and in
// how they round sizes and choose pitches.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>

#include "base/image.h"

namespace lowlux::gloaming {

inline constexpr PixelFormat kNv61 = 0x804;  // as kNv16, with V before U; known only in this room
inline constexpr int kPitchAlignment = 4;

using Pitches = std::array<i64, 3>;  // in bytes

inline bool isAmong(PixelFormat format, std::initializer_list<PixelFormat> formats) {
  return std::ranges::find(formats, format) != formats.end();
}

// The format must have a layout, or be kNv61.
inline FormatLayout engineLayoutOf(PixelFormat format) {
  return layoutOf(format == kNv61 ? kNv16 : format).value();
}

// Lays uncleared planes out back to back. kInvalidArgument for a pitch shorter than its row,
// kOutOfMemory; `image` is then as it was.
[[nodiscard]] Result allocateImage(MemoryManager* memory, Size size, PixelFormat format,
                                   const Pitches& pitches, Image& image);

}  // namespace lowlux::gloaming
