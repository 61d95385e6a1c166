/*
 * Turns a face found in the reference into three soft masks, which later steps use to keep the
 * person as the reference shows it. The pool from takeFaceMemory goes to protectFaces, which
 * searches the work image, has a protection drawn around the face and passes it to
 * combineFaceMasks. That last step also reads personScore, which must be filled by then. Without a
 * pool or a face the masks are left untouched.
 */
#include "pipelines/faces/face_protection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <optional>
#include <tuple>
#include <utility>

#include "core/fusion/frame_blend.h"
#include "facemask/face_mask.h"
#include "imagelib/filters/guided_filter.h"
#include "pipelines/faces/face_search.h"

namespace lowlux {
namespace {

constexpr std::size_t kFaceMemoryBytes = 30 << 20;
constexpr u8 kCertainAbove = 128;
constexpr wicken::GuidedFilterParams<u8> kPersonSmoothing{.radius = 20, .eps = 8};
constexpr wicken::GuidedFilterParams<u8> kFaceSmoothing{.radius = 8, .eps = 8};
constexpr int kHighlightFrom = 224;
constexpr double kHighlightSpread = 144;

// By luma: the share of its protection that a sample keeps.
std::array<float, 256> highlightAttenuation() {
  std::array<float, 256> shares;
  for (int luma = 0; luma < 256; ++luma) {
    const int excess = std::max(luma - kHighlightFrom, 0);
    // Up to luma 224 the share is 1. At 236 the excess is 12 and the share exp(-144 / 144) = 0.37;
    // at 255 it is nearly 0.
    shares[luma] = static_cast<float>(std::exp(-excess * excess / kHighlightSpread));
  }
  return shares;
}

// A face that cannot be drawn leaves the mask empty; the person is still protected.
OwnedPlane<u8> drawProtection(const Capture& capture, MemoryManager* faceMemory,
                              const ImageRecord& nv12, const facedetect::DetectedFace& face) {
  using namespace facemask;
  // Starts at 0, so an early return or a painter that draws nothing means no protection.
  OwnedPlane<u8> protection(capture.memory, capture.workSize(), 0);
  FaceMaskHandle painter;
  if (FaceMaskCreate(faceMemory, painter) != FaceMaskOk) return protection;
  const MaskImage image{.format = MaskFormat::kUv420,
                        .size = sizeOf(nv12),
                        .planes = std::to_array(nv12.ppu8Plane),
                        .pitches = std::to_array(nv12.i32Pitch)};
  const std::array rects{face.rcFace};
  const std::array angles{degreesOf(face.lfaceOrient)};
  // The NV12 image is cut to an even size and can be a row or column smaller than the work size.
  // The painter gets the matching part, and the remainder stays 0.
  MaskPlaneView view = protection.crop(Rect::of(image.size));
  std::ignore = FaceMaskRun(*painter, image, {rects, angles}, view);
  return protection;
}

}  // namespace

std::unique_ptr<MemoryPool> takeFaceMemory(const Capture& capture) {
  if (!capture.traits.road.findsFaces) return nullptr;
  try {
    // The pool is one large block, and lacking it costs the face protection but not the picture,
    // so the exception ends here.
    return std::make_unique<MemoryPool>(capture.memory, kFaceMemoryBytes);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void protectFaces(Capture& capture, const MemoryPool* faceMemory) {
  if (!faceMemory) return;
  // Detector and painter work inside the pool. The masks that stay in the capture come from
  // capture.memory instead, so they do not depend on the pool's lifetime.
  MemoryManager* const manager = faceMemory->manager();
  const Image image = workImageToSemiPlanar(capture.memory, capture.reference().work);
  if (const std::optional<facedetect::DetectedFace> face = findFace(manager, image.record)) {
    combineFaceMasks(capture, drawProtection(capture, manager, image.record, *face).view());
  }
}

void combineFaceMasks(Capture& capture, ConstPlane<u8> protection) {
  MemoryManager* memory = capture.memory;
  const ConstPlane<u8> luma = capture.reference().work.luma;

  // Both the drawing and the person score must exceed 128. This keeps background inside the drawn
  // shape out of the face, and body outside it as well.
  const auto onFace = [](u8 a, u8 b) { return std::min(a, b) > kCertainAbove ? 255 : 0; };
  capture.faceArea = mappedPlane<u8>(memory, onFace, protection, capture.personScore);
  // The mask is hard until here. Guided by the luma, the filter softens it along the edges of the
  // picture.
  wicken::guidedFilterU8(memory, luma, capture.faceArea, capture.faceArea, kFaceSmoothing);

  const auto onPerson = [](u8 score) { return score > kCertainAbove ? kFullWeight : 0; };
  OwnedPlane<u8> person = mappedPlane<u8>(memory, onPerson, capture.personScore);
  wicken::guidedFilterU8(memory, luma, person, person, kPersonSmoothing);

  const auto attenuated = [shares = highlightAttenuation()](u8 weight, u8 y) {
    // The cap follows the attenuation: a filtered weight of 140 at a share of 0.5 gives 70, not
    // half of the capped 128.
    return truncateTo<u8>(double{std::min<float>(shares[y] * weight, kFullWeight)} + 0.5);
  };
  const auto capped = [](u8 weight) { return std::min<u8>(weight, kFullWeight); };
  // Needs `person` as the filter left it, so it comes before the capping in place and before the
  // move.
  capture.personProtection = mappedPlane<u8>(memory, attenuated, person, luma);
  mapSamples(person, capped, person);
  capture.personWeight = std::move(person);
}

}  // namespace lowlux
