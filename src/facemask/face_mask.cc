/*
 * Takes face rectangles all the way to one finished mask. FaceMaskRun checks its arguments,
 * borrows a plane if the caller brought none, clears it, and sends a normalised copy of the faces
 * one by one through drawFace. There each face gets a crop and a raster of its own, which is
 * pasted into the shared mask. The first failure ends the run.
 */
#include "facemask/face_mask.h"

#include "facemask/context.h"
#include "facemask/face/builder.h"
#include "facemask/face/face_list.h"
#include "facemask/face/face_region.h"
#include "facemask/image/resampling.h"

namespace lowlux::facemask {
namespace {

constexpr int kAxisTolerance = 15;
constexpr int kPasteBits = 10;

i64 widestOf(std::span<const FaceRect> rects) {
  i64 widest = 0;
  for (const FaceRect& rect : rects) widest = std::max(widest, i64{rect.right} - rect.left);
  return widest;
}

// All faces are taken to lean like the first, and to have landmarks only if it has. The face's
// points are left in the coordinates of its crop.
FaceMaskStatus drawFace(const FaceMaskContext& context, const MaskImage& image,
                        const ListedFace& face, const ListedFace& first, MaskPlaneView mask) {
  // Picture pixels per mask pixel: 4 for a picture 1920 wide and a mask of 480. Passed as the
  // minimum scale, it asks for a crop no finer than the mask.
  const float ratio = static_cast<float>(image.size.width) / static_cast<float>(mask.width);
  const CropRules rules{kAxisTolerance, context.scaleWeight, ratio};
  CropPlacement place;
  if (const auto status = placeCrop(face.rect, face.angle, image.size, rules, place)) return status;
  OwnedMaskImage crop;
  if (const auto status =
          FaceMaskCropFace(context.memory, image, place.region, place.scale, crop)) {
    return status;
  }

  FaceMaskFaceInfo info{.rect = place.toCrop(face.rect), .angle = first.angle};
  if (!first.points.empty() && !face.points.empty()) {
    // This overwrites the points of the first face too, which does no harm to later ones: they
    // only ask whether `first` has points.
    for (MaskPoint& point : face.points) point = place.toCrop(point, crop.size);
    info.points = face.points;
    info.rect = cornersClampedInto(info.rect, crop.size);
  }
  MaskRaster<> raster = MaskRasterCreate(context.memory, crop.size);
  if (const auto status = FaceMaskBuildForFace(context.memory, crop, info, raster, false))
    return status;
  MaskRasterPasteMax(raster, place.regionIn(ratio), mask, kPasteBits);
  return FaceMaskOk;
}

}  // namespace

FaceMaskStatus FaceMaskRun(FaceMaskContext& context, const MaskImage& image,
                           const FaceMaskFaceList& faces, MaskPlaneView& mask) {
  // Tested before the count, so a list without data gives FaceMaskErrNull even when its count is
  // 0.
  if (!faces.rects.data()) return FaceMaskErrNull;
  if (faces.rects.empty()) return FaceMaskErrEmptyList;
  if (const auto status = checkPicture(image)) return status;
  if (mask.data && !fitsPicture(mask, image.size)) return FaceMaskErrSizeMismatch;

  return reportingNoMemory([&] {
    // `mask` is the caller's own view, so it refers to the borrowed plane afterwards, even if a
    // later step fails.
    if (!mask.data) mask = context.lendMask(maskSizeFor(image.size, widestOf(faces.rects)));
    fillPlane(mask, 0);
    FaceListCopy list;
    if (const auto status = FaceMaskFaceListCopy(context.memory, faces, list)) return status;
    // Has to come before drawing, because the angle it derives from landmarks decides the margins,
    // the scale and the shape.
    FaceMaskFaceListNormalise(list, image.size);
    for (const ListedFace& face : list.faces) {
      if (const auto status = drawFace(context, image, face, list.faces[0], mask)) return status;
    }
    return FaceMaskOk;
  });
}

}  // namespace lowlux::facemask
