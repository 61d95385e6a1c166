#pragma once

#include "base/image.h"

namespace lowlux::gloaming::align {

// `alignment` is a power of two.
constexpr int AlignUp(int value, int alignment) { return (value + alignment - 1) & -alignment; }

// An uncleared grey or YUV image, all planes in one block. Except for grey, the size is rounded up
// to even. Pitches are in bytes; 0 chooses one. kInvalidArgument for an empty size or a pitch
// shorter than its row, kUnsupported, kOutOfMemory; `image` is then as it was.
[[nodiscard]] Result AlignImageAlloc(MemoryManager* memory, Size size, PixelFormat format,
                                     Image& image, int pitch = 0, int chromaPitch = 0);

// Gives the pixels back before the image ends.
inline void AlignImageFree(Image& image) { image = {}; }

}  // namespace lowlux::gloaming::align
