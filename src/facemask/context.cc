/*
 * Makes and deletes the context behind a handle, and holds the checks and the choice of mask size
 * that entries need before they work on a picture.
 */
#include "facemask/context.h"

namespace lowlux::facemask {

FaceMaskStatus FaceMaskCreate(MemoryManager* memory, FaceMaskHandle& out) {
  return reportingNoMemory([&] {
    out.reset(new FaceMaskContext{memory});
    return FaceMaskOk;
  });
}

void FaceMaskDestroy::operator()(FaceMaskContext* context) const { delete context; }

FaceMaskStatus checkPicture(const MaskImage& image) {
  // This comes first because the layout is dereferenced below without a test.
  if (!isSubsampled(image.format)) return FaceMaskErrFormat;
  for (const ComponentLayout& component : layoutOf(image.format)->components) {
    if (!image.planes[component.plane]) return FaceMaskErrNull;
  }
  return FaceMaskOk;
}

bool fitsPicture(MaskPlaneView mask, Size picture) {
  // An empty mask is ruled out before its sides become divisors. A 160 x 120 mask fits a 640 x 480
  // picture, as both quotients are 4.
  return !mask.empty() && mask.pitch >= mask.width &&
         picture.width / mask.width == picture.height / mask.height;
}

Size maskSizeFor(Size picture, i64 widestFace) {
  constexpr float kFaceWidth = 70;
  // A face 140 wide gives a scale of 2, so 640 x 480 becomes 320 x 240. The lower bound of 1 keeps
  // small faces from enlarging the mask.
  const float scale = std::max(static_cast<float>(widestFace) / kFaceWidth, 1.0f);
  const auto reduced = [=](int side) { return std::max(truncateTo<int>(float(side) / scale), 0); };
  return {reduced(picture.width), reduced(picture.height)};
}

}  // namespace lowlux::facemask
