#include "facemask/image/draw_face.h"

namespace lowlux::facemask {

FaceMaskStatus MaskImageDrawFace(MemoryManager* memory, MaskImage image,
                                 const FaceMaskFaceInfo& face, int thickness) {
  constexpr Colour kGreen{0, 255, 0};
  OwnedMaskImage bgr(memory, MaskFormat::kBgr, image.size);
  if (const auto status = MaskImageConvert(image, bgr)) return status;
  const Components canvas = bgr.components();
  const auto paint = [&](const Rect& rect) {
    forEachPixel(clippedTo(rect, image.size),
                 [&](MaskPoint pixel) { canvas.setColour(pixel, kGreen); });
  };
  const auto [left, top, right, bottom] = face.rect;
  paint({left, top, right, top + thickness});
  paint({left, bottom - thickness, right, bottom});
  paint({left, top, left + thickness, bottom});
  paint({right - thickness, top, right, bottom});
  for (const MaskPoint point : face.points) {
    paint(Rect::at(point - MaskPoint{thickness, thickness} / 2, {thickness, thickness}));
  }
  return MaskImageConvert(bgr, image);
}

}  // namespace lowlux::facemask
