/*
 * Changes an existing mask by drawing shapes into it, by comparing it with another mask or by
 * dropping colours. The landmark and contour routines fill a region first and prune by colour
 * afterwards, so the pruning also covers what was just drawn. The template and reference routines
 * line two masks up by a shift of their centres and read the other mask at coordinates clamped to
 * its edge. The template's contribution comes back as a raster of its own, while the other
 * routines write into the caller's mask.
 */
#include "facemask/face/editing.h"

#include <cstdlib>

#include "facemask/colour/colour_models.h"
#include "facemask/raster/components.h"
#include "facemask/raster/measures.h"
#include "facemask/raster/morphology.h"
#include "facemask/raster/runs.h"

namespace lowlux::facemask {
namespace {

constexpr int kMildPruning = 1;

// By column, the row of the jaw line; -1 where it has none.
Buffer<int> jawRows(MemoryManager* memory, std::span<const MaskPoint> jaw, int width) {
  Buffer<int> rows(memory, width);
  std::ranges::fill(rows, -1);
  for (std::size_t i = 0; i + 1 < jaw.size(); ++i) {
    const MaskPoint from = jaw[i];
    const MaskPoint to = jaw[i + 1];
    const int end = std::min(std::max(from.x, to.x), width);
    // Each segment leaves out its right end, so a vertical one, whose zero width would be the
    // divisor, writes nothing. From (10, 40) to (20, 60), column 15 gets 40 + 20 * 5 / 10 = 50.
    for (int x = std::max(std::min(from.x, to.x), 0); x < end; ++x) {
      rows[x] = from.y + scaled(to - from, x - from.x, to.x - from.x).y;
    }
  }
  return rows;
}

u8 nearestSample(ConstMask mask, MaskPoint point) {
  return at(mask, clampedInto(point, mask.size()));
}

}  // namespace

FaceMaskStatus MaskAddLandmarkBandAndCap(ConstColourPlane colours, MaskPlaneView mask,
                                         const Rect& face, const Landmarks16& points, Rect& box) {
  using namespace of16;
  constexpr i64 kOne = 4096;
  if (face.empty() || cornersClampedInto(face, colours.size()) != face) return FaceMaskErrBadValue;
  const int eyeWidth = points[kLeftEyeInner].x - points[kLeftEyeOuter].x;
  const int browHeight = points[kLeftEyeInner].y - points[kLeftBrowInner].y;
  const MaskPoint nose = points[kNose];
  const MaskPoint chin = points[kChin];
  const Rect band = boxOf(std::array{
      MaskPoint{points[kLeftEyeOuter].x + eyeWidth / 5, points[kLeftEyeInner].y + browHeight / 3},
      MaskPoint{
          points[kRightEyeOuter].x - (points[kRightEyeOuter].x - points[kRightEyeInner].x) / 5,
          nose.y}});
  forEachPixel(clippedTo(band, mask.size()), [&](MaskPoint pixel) { at(mask, pixel) = kFace; });

  // The nearer cheek sets the half width for both sides: with the chin at column 100, cheeks at 40
  // and 150 and eyes 30 wide, it is 50 - 5 = 45.
  const int reach =
      std::abs(std::min(points[kRightCheek].x - chin.x, chin.x - points[kLeftCheek].x)) -
      eyeWidth / 6;
  // Fixed point in 4096ths, where the + 1 keeps the divisor above 0. A nose at row 80, a chin at
  // row 150 and a reach of 45 give -70 * 4096 / 2026 = -141, so the parabola climbs from the
  // chin's row to row 80 at 45 columns aside.
  const i64 curvature = (nose.y - chin.y) * kOne / (square(reach) + 1);
  box = {chin.x - reach, band.top, chin.x + reach + 1, chin.y};
  const Rect cap{box.left, points[kLeftEyeInner].y + browHeight / 2, box.right, box.bottom};
  forEachPixel(clippedTo(cap, mask.size()), [&](MaskPoint pixel) {
    if ((pixel.y - chin.y) * kOne <= curvature * square(pixel.x - chin.x)) at(mask, pixel) = kFace;
  });
  MaskColourGaussianPrune(colours, mask, kMildPruning);
  return FaceMaskOk;
}

void MaskAddContourRegion(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask,
                          std::span<MaskPoint, kContourPoints> contour, Rect& box) {
  constexpr std::size_t kChin = kContourPoints / 2;
  for (std::size_t i = 0; i < kChin; ++i) {
    MaskPoint& opposite = contour[kContourPoints - 1 - i];
    // The first nine points are paired with the last nine, and the middle one stays. Ends at
    // columns 40 and 140 move by 5, to 45 and 135, in the caller's own array.
    const int pull = (opposite.x - contour[i].x) / 20;
    contour[i].x += pull;
    opposite.x -= pull;
  }
  const std::span jaw = contour.subspan(1, kContourPoints - 2);
  box = {jaw.front().x, jaw.front().y, jaw.back().x, contour[kChin].y};
  const Buffer<int> lowest = jawRows(memory, jaw, mask.width);
  forEachPixel(clippedTo(box, mask.size()), [&](MaskPoint pixel) {
    // Columns without a jaw hold -1, which no row reaches, so they stay unfilled.
    if (pixel.y <= lowest[pixel.x]) at(mask, pixel) = kFace;
  });
  MaskColourGaussianPrune(colours, mask, kMildPruning);
}

MaskRaster<> MaskTransferTemplate(MemoryManager* memory, const Rect& limits, ConstMask pattern,
                                  ConstMask target) {
  constexpr int kRim = 5;
  MaskRaster<> result = MaskRasterCreate(memory, target.size());
  MeanPosition centre;
  forEachPixel(pattern.size(), [&](MaskPoint pixel) {
    if (at(pattern, pixel) != 0) centre.add(pixel);
  });
  if (centre.count == 0) return result;

  const Rect box = MaskRasterBoundingBox(target);
  // Only columns are aligned, not rows. A template centred at column 60 and a target box centred
  // at 50 give a shift of 10, so column 50 reads the template's column 60.
  const MaskPoint shift{centre.value().x - centreOf(box).x, 0};
  forEachPixel(box.intersected({box.left, limits.top, box.right, limits.bottom}),
               [&](MaskPoint pixel) {
                 if (at(target, pixel) != kFace)
                   at(result, pixel) = nearestSample(pattern, pixel + shift);
               });
  OwnedPlane<u8> core = clonePlane(memory, pattern);
  MaskRasterErodeCross(memory, core, kRim);
  forEachPixel(target.size(), [&](MaskPoint pixel) {
    // Skipping pixels that the copy above has filled keeps their template values from being
    // replaced by undecided.
    if (at(target, pixel) == 0 && at(result, pixel) == 0 &&
        nearestSample(core, pixel + shift) == kFace) {
      at(result, pixel) = kUndecided;
    }
  });
  return result;
}

void MaskFillFromReference(MemoryManager* memory, ConstMask reference, MaskPlaneView mask) {
  constexpr int kThickestSliver = 5;
  constexpr int kSlack = 4;
  const MaskPoint there = MaskRasterCentroid(reference, kFace);
  const MaskPoint here = MaskRasterCentroid(mask, kFace);
  if (there == kNowhere || here == kNowhere) return;
  OwnedPlane<u8> missing(memory, mask.size());
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    // The clamp leaves what the mask lacks and drops what it has beyond the reference: 255 - 0
    // stays 255, while 0 - 255 becomes 0.
    at(missing, pixel) =
        clampTo<u8>(nearestSample(reference, pixel + there - here) - at(mask, pixel));
  });
  MaskRemoveThinRuns(missing, kThickestSliver);

  const Pieces blobs(memory, missing);
  const Rect box = MaskRasterBoundingBox(mask);
  for (const MaskComponent& blob : blobs.list) {
    const bool inside = blob.box.left >= box.left - kSlack &&
                        blob.box.right <= box.right + kSlack && blob.box.top > box.top &&
                        blob.box.bottom < box.bottom;
    // In a box of 100 by 120, a blob of 2400 pixels or more is left out.
    if (inside && blob.area < box.size().area() / 5) blobs.paint(blob, mask, kFace);
  }
}

FaceMaskStatus MaskPruneByColorStats(MemoryManager* memory, const MaskImage& image,
                                     ConstMask source, MaskPlaneView mask) {
  constexpr int kRim = 2;
  constexpr int kPruning = 2;
  if (image.format != MaskFormat::kBgr) return FaceMaskErrFormat;
  if (source.size() != image.size || mask.size() != image.size) return FaceMaskErrBadValue;
  OwnedMaskImage yuv(memory, MaskFormat::kYuv444, image.size);
  OwnedPlane<Colour> colours(memory, image.size);
  MaskImageConvert(image, yuv);
  MaskImageToRaster(yuv, colours.view());
  copyPlane(source, mask);
  MaskRasterErodeCross(memory, mask, kRim);
  MaskColourBoxPrune(colours, mask, kPruning);
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
