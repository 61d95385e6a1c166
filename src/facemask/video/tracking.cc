/*
 * Carries face masks from one frame to the next. A frame is reduced to a width of 360, its faces
 * are scaled along and matched to the slots of the frame before, and the slots are run into a
 * fresh plane. That plane is blended with the history, from which the caller's mask is sampled.
 * Matching and running must come before the blend, since both use the history plane as the last
 * frame left it.
 */
#include <cstdlib>

#include "facemask/image/resampling.h"
#include "facemask/video/slots.h"
#include "facemask/video/video.h"

namespace lowlux::facemask {
namespace {

constexpr int kWorkWidth = 360;

// Sums the shifts of all four edges, so a change of size counts as well as a change of place.
int edgeDistance(const Rect& a, const Rect& b) {
  return std::abs(a.left - b.left) + std::abs(a.top - b.top) + std::abs(a.right - b.right) +
         std::abs(a.bottom - b.bottom);
}

// Moves to slot i the nearest of the slots from i on, if it is near enough to be face i. The others
// are emptied.
void associate(Track& track, std::span<const ListedFace> faces, Size work) {
  std::array<Slot, kSlotCount> last = std::exchange(track.slots, {});
  // Without a history there is no size to bring the stored rectangles from, so every slot stays
  // empty.
  if (!track.historyPlane.data) return;
  const auto rectOf = [&](const Slot& slot) {
    return rescaled(*slot.rect, track.historyPlane.size(), work);
  };
  for (std::size_t i = 0; i < faces.size(); ++i) {
    const Rect& face = faces[i].rect;
    Slot* best = nullptr;
    for (Slot& slot : std::span(last).subspan(i)) {
      if (slot.rect &&
          (!best || edgeDistance(rectOf(slot), face) < edgeDistance(rectOf(*best), face)))
        best = &slot;
    }
    // A face of 90 x 120 accepts a slot whose centre is less than 70 away.
    if (best &&
        lengthOf(centreOf(rectOf(*best)) - centreOf(face)) < (face.width() + face.height()) / 3) {
      // The slot taken is left without a rectangle, so no later face can match it.
      track.slots[i] = std::exchange(*best, {});
    }
  }
}

// What is new shows at once; what has gone keeps a quarter.
void blendIntoHistory(MaskRaster<> plane, MaskRaster<>& history) {
  if (history.size() == plane.size()) {
    // Raising the history to the new plane first keeps the soft minimum from dimming what has just
    // appeared.
    MaskPlaneMaxInto(plane, history);
    MaskPlaneSoftMin(history, plane);
  }
  history = std::move(plane);
}

FaceMaskStatus runFrame(FaceMaskContext& context, const MaskImage& image,
                        const FaceMaskFaceList& faces, Size work, MaskPlaneView& mask) {
  FaceListCopy list;
  // The axes differ slightly because the working height is rounded down: 1280 x 720 becomes 360 x
  // 202, with divisors of about 3.556 and 3.564.
  const Point<float> divisor{float(image.size.width) / float(work.width),
                             float(image.size.height) / float(work.height)};
  if (const auto status = FaceMaskFaceListScale(context.memory, faces, divisor, list))
    return status;
  FaceMaskFaceListNormalise(list, work);
  if (!mask.data) {
    int widest = 0;
    for (const ListedFace& face : list.faces) widest = std::max(widest, face.rect.width());
    mask = context.lendMask(maskSizeFor(work, widest));
  }
  // Cleared before the slots run, so a failure there leaves an empty mask.
  fillPlane(mask, 0);

  const OwnedMaskImage small(context.memory, image.format, work);
  resizeNearest(image, small);
  associate(context.track, list.faces, work);
  MaskRaster<> plane = MaskRasterCreate(context.memory, work);
  if (const auto status = FaceMaskRunSlots(context, small, list.faces, plane)) return status;
  blendIntoHistory(std::move(plane), context.track.historyPlane);
  MaskPlaneSampleRect(context.track.historyPlane, mask, Rect::of(mask.size()),
                      float(work.width) / float(mask.width));
  return FaceMaskOk;
}

}  // namespace

FaceMaskStatus FaceMaskRunTracked(FaceMaskContext& context, const MaskImage& image,
                                  const FaceMaskFaceList& faces, MaskPlaneView& mask) {
  // Comes before the check of the picture, so an empty list resets the slots whatever the image
  // holds.
  if (faces.rects.empty()) {
    FaceMaskResetSlots(context);
    return FaceMaskErrEmptyList;
  }
  if (const auto status = checkPicture(image)) return status;
  if (faces.rects.size() > kSlotCount) return FaceMaskErrState;
  // The maximum keeps the division defined for a width of zero, which is turned away below. So is
  // a picture too flat for this width: 400 x 1 would get no row.
  const Size work{kWorkWidth, clampTo<int>(i64{image.size.height} * kWorkWidth /
                                           std::max(image.size.width, 1))};
  if (image.size.width < 1 || work.height < 1) return FaceMaskErrBadValue;
  // After the first frame the mask may be a lent one, which need be no whole fraction.
  const bool usable = context.track.frameCount == 0 ? fitsPicture(mask, image.size)
                                                    : !mask.empty() && mask.pitch >= mask.width;
  if (mask.data && !usable) return FaceMaskErrSizeMismatch;
  ++context.track.frameCount;
  return reportingNoMemory([&] { return runFrame(context, image, faces, work, mask); });
}

FaceMaskStatus FaceMaskSlotRelease(FaceMaskContext& context, std::size_t slot) {
  if (slot >= kSlotCount) return FaceMaskErrState;
  context.track.slots[slot] = {};
  return FaceMaskOk;
}

void FaceMaskResetSlots(FaceMaskContext& context) {
  Track& track = context.track;
  track.trackState = false;
  track.slots = {};
  track.historyPlane = {};
  track.previousSkinMap = {};
}

}  // namespace lowlux::facemask
