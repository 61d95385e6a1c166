#pragma once

#include "base/image.h"
#include "support/planes.h"

namespace lowlux::test {

// Random pixels in any format. Each plane is a padded block of its own, with chroma for odd sizes.
struct TestImage {
  TestImage(PixelFormat format, Size size, u32 seed = 1)
      : record{format, size.width, size.height, {}, {}} {
    const FormatLayout layout = *layoutOf(format);
    const Size even{roundUp(size.width, 2), roundUp(size.height, 2)};
    for (int i = 0; i < layout.planes; ++i) {
      const Size held = i == 0 ? size : even;
      const int rows = layout.chromaStepY == 1 || i == 0 ? size.height : even.height / 2;
      planes[i] =
          randomPlane<u8>({int(layout.rowBytes(i, held.width)), rows}, 0, 255, seed + i, 3 + i);
      record.ppu8Plane[i] = planes[i].data;
      record.i32Pitch[i] = planes[i].pitch;
    }
  }

  // The padding between the rows too.
  std::vector<u8> bytes() const {
    std::vector<u8> all;
    for (const auto& plane : planes) {
      if (!plane.empty())
        all.insert(all.end(), plane.row(0), plane.row(plane.height - 1) + plane.width);
    }
    return all;
  }

  ImageRecord record;
  std::array<OwnedPlane<u8>, 3> planes;
};

}  // namespace lowlux::test
