#include "pipelines/faces/portrait.h"

#include <utility>

#include "drova/mask/nn_mask.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/resample/resize_bilinear.h"
#include "pipelines/faces/face_search.h"

namespace lowlux {
namespace {

constexpr int kSofteningRadius = 5;

FaceRect atFullSize(const FaceRect& onThumbnail) {
  const auto [left, top, right, bottom] = onThumbnail;
  constexpr int k = kDownscaleFactor;
  return {k * left, k * top, k * right, k * bottom};
}

}  // namespace

Result findPortrait(Capture& capture) {
  if (!capture.traits.road.findsFaces) return kOk;
  MemoryManager* memory = capture.memory;
  const ImageRecord& frame = capture.reference().image;
  const std::optional<facedetect::DetectedFace> face =
      findFace(memory, thumbnailOf(memory, frame).record);
  if (!face) {
    capture.personScore = OwnedPlane<u8>(memory, capture.workSize(), 0);
    return kOk;
  }
  OwnedPlane<u8> mask(memory, capture.size);
  // On a checked frame the built-in network fails only when memory runs out. The code that it then
  // returns depends on the layer; one is kUnsupported, by which a camera knows a copied frame.
  if (drova::ComputeNnMask(memory, frame, mask, face->lfaceOrient) != kOk) return kOutOfMemory;
  keepPortrait(capture, {atFullSize(face->rcFace), face->lfaceOrient, std::move(mask)});
  return kOk;
}

void keepPortrait(Capture& capture, Portrait portrait) {
  const Plane<u8> mask = portrait.personMask;
  wicken::boxFilterU8(capture.memory, mask, mask, kSofteningRadius);
  capture.personScore = wicken::resizeBilinearU8(capture.memory, mask, capture.workSize());
  capture.portrait = std::move(portrait);
}

}  // namespace lowlux
