/*
 * Draws the listed faces of a frame into one shared plane, working on a crop per face. A face
 * whose slot passed last time starts from the history mask and the slot's colours; otherwise its
 * mask is built from nothing. The mask is pasted first and judged afterwards, and the verdict
 * decides whether the slot learns or is emptied for the next frame. In landmark mode a full set of
 * points bypasses the slots. The history plane is only read here and may differ in size from the
 * image.
 */
#include "facemask/video/slots.h"

#include "facemask/face/builder.h"
#include "facemask/face/face_region.h"
#include "facemask/image/resampling.h"
#include "facemask/raster/measures.h"
#include "facemask/shapes/landmarks.h"
#include "facemask/video/landmark_mask.h"
#include "facemask/video/update.h"

namespace lowlux::facemask {
namespace {

constexpr int kAxisTolerance = 20;

// The last frame's mask as it falls into the new crop, moved along with the face by up to ten
// pixels.
MaskRaster<> earlierMask(MemoryManager* memory, ConstMask history, const Rect& region,
                         MaskPoint motion, Size crop) {
  constexpr u8 kFaceFrom = 121;
  // The region is in history pixels, so this is history pixels per crop pixel. A region 90 wide in
  // a crop of 180 gives 0.5, a step of 32768 and a limit of 5.
  const float ratio = static_cast<float>(region.width()) / static_cast<float>(crop.width);
  const i64 step = truncateTo<i64>(65536 * ratio);
  const int limit = truncateTo<int>(10 * ratio);
  // The motion is subtracted because the lookup runs backwards: a face that moved 3 to the right
  // is found 3 further left in the history.
  const MaskPoint start{region.left - std::clamp(motion.x, -limit, limit),
                        region.top - std::clamp(motion.y, -limit, limit)};
  MaskRaster<> mask = MaskRasterCreate(memory, crop);
  forEachPixel(crop, [&](MaskPoint pixel) {
    // The shift can carry a source outside the history, hence the clamp.
    const MaskPoint source = clampedInto(start + scaled(pixel, step, 65536), history.size());
    // Blending leaves graded values in the history. They are made two-valued again, or they would
    // count as change in the first round of updateUntilSettled.
    at(mask, pixel) = at(history, source) >= kFaceFrom ? kFace : 0;
  });
  return mask;
}

// The edge moves by at most a band a round.
FaceMaskStatus updateUntilSettled(MemoryManager* memory, const MaskImage& crop,
                                  const FaceMaskFaceInfo& face, const Slot& slot,
                                  MaskPlaneView earlier, MaskPlaneView mask) {
  constexpr int kRounds = 3;
  constexpr int kSettledPerPixel = 30;
  // Each round's result is the next round's earlier mask. With 1000 face pixels the loop ends
  // early once the summed change is 30000 or less. An empty mask settles only if the one before it
  // was empty too.
  for (int round = 0; round < kRounds; ++round) {
    if (const auto status = FaceMaskUpdateForFace(memory, crop, face, earlier, slot.colours, mask))
      return status;
    i64 change = 0;
    i64 area = 0;
    const auto takeOver = [&](u8 now, u8& before) {
      change += absoluteDifference(now, before);
      // Overwrites the caller's plane, so after each round `earlier` equals `mask`.
      before = now;
      area += now == kFace;
    };
    forEachSample(takeOver, mask, earlier);
    if (change <= kSettledPerPixel * area) break;
  }
  return FaceMaskOk;
}

// Neither tiny nor everything, and mostly in the face's rectangle or on the side of its neck.
bool isPlausible(ConstMask mask, const FaceMaskFaceInfo& face) {
  const auto countIn = [&](const Rect& rect) { return facePixelsIn(mask, rect); };
  const auto [left, top, right, bottom] = face.rect;
  const i64 total = countIn(Rect::of(mask.size()));
  // The rectangle's own edge lines and the corner areas outside it belong to none of the five
  // regions; their pixels count in the total alone.
  const i64 inside = countIn({left + 1, top + 1, right, bottom});
  const i64 above = countIn({left + 1, 0, right, top});
  const i64 below = countIn({left + 1, bottom + 1, right, mask.height});
  const i64 onLeft = countIn({0, top + 1, left, bottom});
  const i64 onRight = countIn({right + 1, top + 1, mask.width, bottom});
  const Chin chin = chinOf(face.angle, {.left = 225});
  // The neck lies on the side the chin points to. Its pixels are taken out of the sum below, so a
  // mask that runs down the neck is not held against the face.
  const i64 neck = chin == Chin::kRight  ? onRight
                   : chin == Chin::kUp   ? above
                   : chin == Chin::kLeft ? onLeft
                                         : below;
  const i64 area = face.rect.size().area();
  // A face of 100 x 120 in a crop of 200 x 200 needs a total between 2400 and 38000 pixels and at
  // least 1500 inside.
  return within(total, area / 5, truncateTo<i64>(0.95 * double(mask.size().area()))) &&
         inside >= area / 8 && above + below + onLeft + onRight - neck <= inside;
}

FaceMaskStatus learnColours(MemoryManager* memory, const MaskImage& crop, ConstMask mask,
                            Slot& slot) {
  constexpr int kEighthsKept = 7;
  MaskColourHistogramPairSet colours;
  if (const auto status =
          MaskColourHistogramPair(memory, crop, mask, {}, modelBinsFor(crop.format), colours)) {
    return status;
  }
  // Seven eighths of the old tables go into the new ones, so an entry of 80 still brings 70 and
  // colours no longer seen fade out. With other bins, as after a change of format, the new model
  // stands alone.
  if (slot.colours.a.bins == colours.a.bins) {
    addEighths(slot.colours.a, kEighthsKept, colours.a);
    addEighths(slot.colours.b, kEighthsKept, colours.b);
  }
  slot.colours = std::move(colours);
  return FaceMaskOk;
}

// Reads the points at the indices of the 95-point layout, so the caller must have checked their
// number, as FaceMaskRunSlots does. No slot is read or written, and the points go into a local
// array, so the face's own stay in image coordinates.
FaceMaskStatus drawFromLandmarks(MemoryManager* memory, const MaskImage& image,
                                 const ListedFace& face, MaskPlaneView plane) {
  constexpr CropRules kRules{.tolerance = kAxisTolerance, .scaleWeight = 10, .minimumScale = 1};
  using namespace of95;
  // Round the face: the jaw from left to right, then back along the brows.
  constexpr std::array<int, 11> kOutline{
      kLeftTemple,  kLeftCheek,      kChin - 3,       kChin,          kChin + 3,     kRightCheek,
      kRightTemple, kRightBrowOuter, kRightBrowInner, kLeftBrowInner, kLeftBrowOuter};
  CropPlacement place;
  if (const auto status = placeCrop(face.rect, face.angle, image.size, kRules, place))
    return status;
  OwnedMaskImage crop;
  if (const auto status = FaceMaskCropFace(memory, image, place.region, place.scale, crop))
    return status;
  std::array<MaskPoint, kOutline.size()> points;
  std::ranges::transform(kOutline, points.begin(),
                         [&](int i) { return place.toCrop(face.points[i], crop.size); });
  MaskRaster<> raster = MaskRasterCreate(memory, crop.size);
  const FaceMaskFaceInfo info{clampedInto(place.toCrop(face.rect), crop.size), face.angle, points};
  if (const auto status = FaceMaskBuildFromLandmarks(memory, crop, info, raster)) return status;
  MaskRasterPasteMax(raster, place.region, plane);
  return FaceMaskOk;
}

}  // namespace

// The ratio is a fixed-point factor with 8 fractional bits, rounded down: from 360 to 640 wide it
// is 455, and 100 becomes 177. Equal sizes give 256 and change nothing. Neither side of `from` may
// be zero.
Rect rescaled(const Rect& rect, Size from, Size to) {
  const auto x = [&](i64 value) {
    return clampTo<int>(value * (i64{to.width} * 256 / from.width) >> 8);
  };
  const auto y = [&](i64 value) {
    return clampTo<int>(value * (i64{to.height} * 256 / from.height) >> 8);
  };
  return {x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)};
}

FaceMaskStatus FaceMaskBuildSlot(FaceMaskContext& context, const MaskImage& image,
                                 const ListedFace& face, Slot& slot, MaskPlaneView plane) {
  constexpr int kMostFrames = 5;
  MemoryManager* memory = context.memory;
  CropPlacement place;
  if (const auto status = placeCrop(face.rect, face.angle, image.size,
                                    {kAxisTolerance, context.scaleWeight, 1}, place)) {
    return status;
  }
  OwnedMaskImage crop;
  if (const auto status = FaceMaskCropFace(memory, image, place.region, place.scale, crop))
    return status;
  // Rewrites the points where the list keeps them, although the face is const. A second call with
  // the same face would convert them twice.
  for (MaskPoint& point : face.points) point = place.toCrop(point, crop.size);
  const FaceMaskFaceInfo info{clampedInto(place.toCrop(face.rect), crop.size), face.angle,
                              face.points};

  MaskRaster<> raster = MaskRasterCreate(memory, crop.size);
  const ConstMask history = context.track.historyPlane;
  // The update needs all three: the slot's learnt colours, its rectangle to measure the motion
  // from, and a history to take the mask from.
  if (slot.passed && slot.rect && history.data) {
    // The slot's rectangle was stored at the history's size, so the new one is brought there
    // before the centres are compared.
    const MaskPoint motion =
        centreOf(rescaled(face.rect, image.size, history.size())) - centreOf(*slot.rect);
    MaskRaster<> earlier = earlierMask(
        memory, history, rescaled(place.region, image.size, history.size()), motion, crop.size);
    if (const auto status = updateUntilSettled(memory, crop, info, slot, earlier, raster))
      return status;
  } else if (const auto status = FaceMaskBuildForFace(memory, crop, info, raster, true)) {
    return status;
  }

  // Pasting by maximum keeps overlapping faces from erasing each other.
  MaskRasterPasteMax(raster, place.region, plane);
  if (!isPlausible(raster, info)) {
    // Clears `passed` as well, which sends this slot's next face to FaceMaskBuildForFace unless
    // another slot is moved here first.
    slot = {};
    return FaceMaskOk;
  }
  if (const auto status = learnColours(memory, crop, raster, slot)) return status;
  // Set only after the colours are learnt, so a slot that passes for the first time has a model to
  // update with.
  slot.rect = face.rect;
  slot.passed = true;
  slot.frames = std::min(slot.frames + 1, kMostFrames);
  return FaceMaskOk;
}

FaceMaskStatus FaceMaskRunSlots(FaceMaskContext& context, const MaskImage& image,
                                std::span<const ListedFace> faces, MaskPlaneView plane) {
  // Faces index the slots directly, so a longer list must stop here.
  if (faces.size() > kSlotCount) return FaceMaskErrState;
  Track& track = context.track;
  track.trackState = false;
  for (std::size_t i = 0; i < faces.size(); ++i) {
    const bool byLandmarks = track.landmarkMode && faces[i].points.size() == kFullSet;
    const auto status = byLandmarks
                            ? drawFromLandmarks(context.memory, image, faces[i], plane)
                            : FaceMaskBuildSlot(context, image, faces[i], track.slots[i], plane);
    // Leaves the faces before this one drawn and their slots already changed.
    if (status != FaceMaskOk) return status;
    // A face drawn from its landmarks counts as tracked without a test of plausibility.
    track.trackState |= byLandmarks || track.slots[i].passed;
  }
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
