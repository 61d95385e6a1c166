/*
 * Builds one face's mask in a single plane that changes its meaning on the way. It first holds
 * weights that say how strongly a pixel counts as a sample of skin, from a synthesis and, for an
 * untracked face, from an oval laid over it. The graph cut turns these weights into 0 or 255,
 * helped by distances measured from the landmarks. Smoothing, the choice of pieces and hole
 * filling then work on that hard mask. The forehead is graded after them, so its soft values do
 * not enter the choice of pieces.
 */
#include "facemask/face/builder.h"

#include <optional>

#include "facemask/cut/graph_cut.h"
#include "facemask/face/clean_up.h"
#include "facemask/face/synthesis.h"
#include "facemask/raster/components.h"
#include "facemask/raster/measures.h"
#include "facemask/raster/morphology.h"
#include "facemask/shapes/landmarks.h"

namespace lowlux::facemask {
namespace {

// How much a pixel of the face's oval counts as a sample of its colours, of 255.
constexpr u8 kOvalOfLandmarks = 100;
constexpr u8 kOvalOfRectangle = 50;

// A majority of a 5 x 5 window decides, unless it is close.
constexpr int kSmoothingRadius = 2;
constexpr int kClearBelow = 100;
constexpr int kSetAbove = 130;

// Brings 95 points down to the 16 that the room and the oval are built from. Four points or none
// give nullopt, and addOval then falls back on those points or on the rectangle.
std::optional<Landmarks16> shortSetOf(FaceMaskLandmarkSet points, Size size) {
  if (points.size() == kFullSet) return FaceMaskLandmarks16(points.first<kFullSet>(), size);
  if (points.size() != kShortSet) return std::nullopt;
  Landmarks16 copy;
  std::ranges::copy(points, copy.begin());
  return copy;
}

// How far each pixel lies outside the room that the landmarks leave for face and neck.
FaceMaskStatus measureFromLandmarks(MemoryManager* memory, const Landmarks16& points,
                                    Plane<i32> distances) {
  constexpr float kSlack = 0.2f;
  ThreePoints oval;
  if (const auto status = FaceMaskEllipsePoints(points, kSlack, kSlack, oval)) return status;
  MaskRaster<> room = MaskRasterCreate(memory, distances.size());
  // Disc and ellipse are drawn with one value into one raster, so the distance is taken from the
  // edge of their union.
  MaskFillDisc(room, FaceMaskChinDisc(points), kFace);
  MaskFillEllipse(room, oval, kFace);
  MaskRasterSignedDistance(room, distances, kFace, AtBorder::kRegionGoesOn);
  return FaceMaskOk;
}

void synthesizeInYuv(MemoryManager* memory, const MaskImage& crop, const FaceMaskFaceInfo& face,
                     MaskPlaneView mask) {
  if (crop.format != MaskFormat::kBgr) return FaceMaskSynthesize(crop, face, mask);
  OwnedMaskImage yuv(memory, MaskFormat::kYuv444, crop.size);
  MaskImageConvert(crop, yuv);
  FaceMaskSynthesize(yuv, face, mask);
}

// The side points are the eyes, moved a quarter of the way towards the mouth and outwards by a
// third of their distance. Eyes at (40, 50) and (100, 50) with the mouth's middle at (70, 110)
// give (20, 65) and (120, 65).
ThreePoints ovalOfFewPoints(FaceMaskLandmarkSet p) {
  const MaskPoint left = p[of4::kLeftEye];
  const MaskPoint right = p[of4::kRightEye];
  const MaskPoint mouth = midpoint(p[of4::kLeftOfMouth], p[of4::kRightOfMouth]);
  const MaskPoint down = mouth - midpoint(left, right);
  return {left + down / 4 + (left - right) / 3, advanced(mouth, 1.2, down),
          right + down / 4 + (right - left) / 3};
}

ThreePoints ovalOfRectangle(const Rect& rect, int angle) {
  const auto [x, y] = centreOf(rect);
  const auto [width, height] = rect.size();
  // For these angles the side points are drawn in by a tenth of the width and the middle one is
  // pushed out by a fifth of the height: a rectangle from (100, 100) to (200, 220) gives x = 110
  // on the left and y = 220 + 24 = 244 below.
  if (within(angle, 0, 45) || within(angle, 136, 224) || angle > 315) {
    return {
        {{rect.left + width / 10, y}, {x, rect.bottom + height / 5}, {rect.right - width / 10, y}}};
  }
  return {
      {{x, rect.bottom - height / 10}, {rect.right + width / 5, y}, {x, rect.top + height / 10}}};
}

// Makes the pixels of the face's oval count, a little, as samples of its colours.
FaceMaskStatus addOval(MemoryManager* memory, const FaceMaskFaceInfo& face,
                       const std::optional<Landmarks16>& shortSet, MaskPlaneView mask) {
  MaskRaster<> weights = MaskRasterCreate(memory, mask.size());
  if (shortSet) {
    constexpr float kWiden = 0.008f;
    constexpr float kLengthen = 0.01f;
    ThreePoints oval;
    if (const auto status = FaceMaskEllipsePoints(*shortSet, kWiden, kLengthen, oval))
      return status;
    MaskFillEllipse(weights, oval, kOvalOfLandmarks);
  } else if (face.points.size() == kFewPoints) {
    MaskFillEllipse(weights, ovalOfFewPoints(face.points), kOvalOfLandmarks);
  } else {
    MaskFillEllipse(weights, ovalOfRectangle(face.rect, face.angle), kOvalOfRectangle);
  }
  // Taking the larger weight keeps what the synthesis found wherever that is stronger than the
  // oval.
  return MaskPlaneMaxMerge(weights, mask);
}

MaskPoint betweenEyes(const Rect& rect, int angle) {
  constexpr double kDepth = 0.4;
  const Chin chin = chinOf(angle, {.right = 45, .up = 135, .left = 225});
  // The depth is measured down from the top of the mirrored rectangle, and the point is then
  // mirrored back with the same chin direction, so one formula serves all four directions.
  const Rect upright = mirrored(rect, chin);
  return mirrored(advanced({centreOf(upright).x, upright.top}, kDepth, {0, upright.height()}),
                  chin);
}

Disc discAroundEyes(const FaceMaskFaceInfo& face) {
  const FaceMaskLandmarkSet p = face.points;
  const auto share = [](double factor, MaskPoint span) {
    return truncateTo<int>(factor * fineLengthOf(span));
  };
  switch (p.size()) {
    case 0:
      // A rectangle of 100 by 120 gives a radius of 0.22 * 220, truncated to 48.
      return {betweenEyes(face.rect, face.angle),
              truncateTo<int>(0.22 * (face.rect.width() + face.rect.height()))};
    case kFewPoints:
      return {midpoint(p[of4::kLeftEye], p[of4::kRightEye]),
              share(0.8, p[of4::kRightEye] - p[of4::kLeftEye])};
    case kShortSet:
      return {centreOfEyes(p), share(0.65, p[of16::kLeftCheek] - p[of16::kRightCheek])};
    case kFullSet:
      return {centreOfEyes(p), share(0.6, p[of95::kRightTemple] - p[of95::kLeftTemple])};
    default:
      return {};
  }
}

// The half of the disc's square that holds the forehead; nothing for a face off the axes.
Rect foreheadHalf(const Disc& disc, int angle) {
  const auto [x, y] = disc.centre;
  const int r = disc.radius;
  // Each range reaches about 14 degrees to either side of an axis, so an angle such as 40 falls
  // through to the empty rectangle and no forehead is graded.
  if (within(angle, 76, 104)) return {x - r, y - r, x, y + r};
  if (within(angle, 166, 194)) return {x - r, y, x + r, y + r};
  if (within(angle, 256, 284)) return {x, y - r, x + r, y + r};
  if (!within(angle, 15, 345)) return {x - r, y - r, x + r, y};
  return {};
}

// Between brows and hair a cut is too hard: there a pixel gets the frequency of its colour in the
// face.
void gradeForehead(MemoryManager* memory, const MaskImage& crop, const FaceMaskFaceInfo& face,
                   MaskPlaneView mask) {
  constexpr BinCounts kBins{4, 16, 16};
  const Disc disc = discAroundEyes(face);
  const Rect half = cornersClampedInto(foreheadHalf(disc, face.angle), mask.size());
  const MaskColourBins skin = weightedColours(memory, crop, mask, kBins);
  // The level is a divisor below; when it is 0 the mask stays as the clean-up left it.
  if (skin.level == 0) return;
  const Components components = crop.components();
  forEachPixel(half.intersected(wholePairsOf(half)), [&](MaskPoint pixel) {
    if (at(mask, pixel) == kFace || squaredLength(pixel - disc.centre) > square(disc.radius))
      return;
    // A colour at half the level gets 50 * 255 / 100 = 127, and the clamp holds anything above the
    // level at 255.
    at(mask, pixel) = clampTo<u8>(skin[components.colour(pixel)] * kFace / skin.level);
  });
}

}  // namespace

FaceMaskStatus FaceMaskBuildForFace(MemoryManager* memory, const MaskImage& crop,
                                    const FaceMaskFaceInfo& face, MaskPlaneView mask,
                                    bool tracking) {
  if (!crop.planes[0] || !mask.data) return FaceMaskErrNull;
  if (mask.size() != crop.size) return FaceMaskErrBadValue;
  const std::optional<Landmarks16> shortSet = shortSetOf(face.points, mask.size());
  auto distances = MaskRasterCreate<i32>(memory, mask.size());
  // Only a layout that comes down to 16 points fills the distances; for other faces they go to the
  // cut as they were created.
  if (shortSet) {
    if (const auto status = measureFromLandmarks(memory, *shortSet, distances)) return status;
  }

  synthesizeInYuv(memory, crop, face, mask);
  if (!tracking) {
    if (const auto status = addOval(memory, face, shortSet, mask)) return status;
  }
  if (const auto status = MaskGraphCutRefine(memory, crop, distances, mask)) return status;

  MaskRasterSmoothThreshold(memory, mask, kSmoothingRadius, 1, kClearBelow, kSetAbove);
  MaskKeepFaceComponents(memory, mask, KeepMode::kWithNeck, kindOf(face), face);
  MaskFillHoles(memory, mask, 0);
  if (!tracking && crop.format == MaskFormat::kPacked422) gradeForehead(memory, crop, face, mask);
  MaskRasterClosePadded(memory, mask, 1);
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
