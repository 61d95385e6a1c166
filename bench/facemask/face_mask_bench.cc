/*
 * Times the drawing of a face mask on a synthetic picture with one skin-coloured ellipse, beside
 * eight copies of a full-size frame.
 */
#include <cstdlib>

#include "facemask/face_mask.h"
#include "harness.h"

namespace lowlux::bench {
namespace {

// One face on a picture of work size.
BENCHMARK(faceMask) {
  using namespace facemask;
  constexpr Size kWorkSize{500, 374};
  constexpr std::array kFaces{FaceRect{190, 90, 310, 240}};
  const OwnedMaskImage image(memory(), MaskFormat::kUv420, kWorkSize);
  const OwnedPlane<u8> luma = photoPlane(kWorkSize);
  const Components components = image.components();
  forEachPixel(kWorkSize, [&](MaskPoint p) {
    // An ellipse around (250, 165) with half axes 300 / 5 = 60 and 300 / 4 = 75, which just fills
    // the face's box.
    const int skin = square((p.x - 250) * 5) + square((p.y - 165) * 4) < square(300) ? 20 : 0;
    const int grain = at(luma, p) % 5;
    // Inside the ellipse U is 106 to 110 and V 146 to 150; outside they are 126 to 130 and 126 to
    // 130.
    components.setColour(p, {at(luma, p), u8(126 - skin + grain), u8(130 + skin - grain)});
  });
  OwnedPlane<u8> mask(memory(), kWorkSize);
  const auto draw = [&] {
    FaceMaskHandle handle;
    if (FaceMaskCreate(memory(), handle) || FaceMaskRun(*handle, image, {kFaces}, mask))
      std::abort();
  };

  const OwnedPlane<u8> frame = photoPlane({kFullSize.width, kFullSize.height * 3 / 2});
  OwnedPlane<u8> copy(memory(), frame.size());
  const auto copyBurst = [&] {
    for (int i = 0; i < 8; ++i) copyPlane(frame, copy);
  };
  report(measure("face mask", draw), measure("copy of eight frames", copyBurst), 2);
}

}  // namespace
}  // namespace lowlux::bench
