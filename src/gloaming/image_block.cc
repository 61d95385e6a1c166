/*
 * Checks the pitches, computes where each plane starts, and makes one buffer for all of them.
 */
#include "gloaming/image_block.h"

#include <climits>

namespace lowlux::gloaming {

Result allocateImage(MemoryManager* memory, Size size, PixelFormat format, const Pitches& pitches,
                     Image& image) {
  const FormatLayout layout = engineLayoutOf(format);
  ImageRecord record{format, size.width, size.height, {}, {}};
  std::array<u64, 4> starts{};
  for (int i = 0; i < layout.planes; ++i) {
    // Pitches arrive in 64 bits but are recorded as int, hence the upper limit.
    if (pitches[i] < layout.rowBytes(i, size.width) || pitches[i] > INT_MAX)
      return kInvalidArgument;
    record.i32Pitch[i] = static_cast<int>(pitches[i]);
    // Each entry is the end of the plane before it, and the last one used is the total size.
    starts[i + 1] = starts[i] + pitches[i] * layout.rows(i, size.height);
  }
  return reportingOutOfMemory([&] {
    Buffer<u8> pixels(memory, starts[layout.planes]);
    for (int i = 0; i < layout.planes; ++i) record.ppu8Plane[i] = pixels.data() + starts[i];
    // Assigned only once the buffer exists, so a failure leaves `image` untouched.
    image = {record, std::move(pixels)};
    return kOk;
  });
}

}  // namespace lowlux::gloaming
