// The frames of one run, as every step of it takes them.
#pragma once

#include <span>

#include "base/image.h"
#include "gloaming/denoise/engine_image.h"

namespace lowlux::gloaming {

// The records stay as they are, and so do the pixels unless an operation says otherwise.
using GloamingFrameList = std::span<const ImageRecord>;

// Frames of one format and one even size, and which of them the others are moved onto.
struct Burst {
  GloamingFrameList frames;
  int refIndex = 0;

  int count() const { return static_cast<int>(frames.size()); }
  const ImageRecord& reference() const { return frames[refIndex]; }
  Size size() const { return sizeOf(reference()); }
};

constexpr bool isEven(Size size) { return size.width % 2 == 0 && size.height % 2 == 0; }

}  // namespace lowlux::gloaming
