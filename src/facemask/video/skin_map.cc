/*
 * Turns a picture into a plane of skin likelihoods: it is reduced by nearest neighbour and every
 * pixel's colour is looked up in a table. The smoothed variant runs the plain one first and mixes
 * its map with the one kept in the context's track, so its outcome depends on earlier calls.
 */
#include "facemask/colour/skin_table.h"
#include "facemask/context.h"
#include "facemask/image/resampling.h"
#include "facemask/video/video.h"

namespace lowlux::facemask {
namespace {

// The smallest whole divisor that leaves at most 512 * 512 pixels: 1920 x 1080 still has 518400 at
// 2 and passes at 3, which gives 640 x 360.
Size mapSizeFor(Size picture) {
  constexpr i64 kMostPixels = 512 * 512;
  int divisor = 1;
  while (picture.area() / square(divisor) > kMostPixels) ++divisor;
  return {std::max(picture.width / divisor, 0), std::max(picture.height / divisor, 0)};
}

}  // namespace

FaceMaskStatus FaceMaskSkinMap(FaceMaskContext& context, const MaskImage& image,
                               MaskPlaneView& mask) {
  if (const auto status = checkPicture(image)) return status;
  if (mask.data &&
      (!fitsPicture(mask, image.size) || mask.pitch != MaskRoiAlignStride(mask.width))) {
    return FaceMaskErrSizeMismatch;
  }
  return reportingNoMemory([&] {
    if (!mask.data) mask = context.lendMask(mapSizeFor(image.size));
    const OwnedMaskImage small(context.memory, image.format, mask.size());
    if (const auto status = MaskImageResizeNearest(image, small)) return status;
    fillPlane(mask, 0);
    forEachColour(small, [&](MaskPoint pixel, Colour colour) {
      at(mask, pixel) = MaskColourLikelihoodTable(colour);
    });
    return FaceMaskOk;
  });
}

FaceMaskStatus FaceMaskSkinMapSmoothed(FaceMaskContext& context, const MaskImage& image,
                                       MaskPlaneView& mask) {
  if (const auto status = FaceMaskSkinMap(context, image, mask)) return status;
  return reportingNoMemory([&] {
    MaskRaster<>& previous = context.track.previousSkinMap;
    // Maps of different sizes cannot be blended, so a change of size restarts the memory from the
    // current map.
    if (previous.size() == mask.size()) {
      MaskPlaneSoftMin(previous, mask);
    } else {
      MaskPlaneViewCopy(context.memory, mask, previous);
    }
    return FaceMaskOk;
  });
}

}  // namespace lowlux::facemask
