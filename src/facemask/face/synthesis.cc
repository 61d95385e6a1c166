/*
 * Draws the first mask of a face and corrects it by colour. The shape is half an ellipse through
 * the landmarks, or a shield placed by rectangle and angle when the number of landmarks is not a
 * known one. Its colours are then used twice: pixels that differ too much are erased, and the
 * statistics of the remainder admit similar pixels from forehead and neck. The box returned with
 * the shape limits the erasing and places those two areas. The steps share one mask, so their
 * order matters.
 */
#include "facemask/face/synthesis.h"

#include <optional>

#include "facemask/colour/colour_stats.h"
#include "facemask/shapes/landmarks.h"

namespace lowlux::facemask {
namespace {

// Squared deviations of the first channel that pass, in variances.
struct Tolerances {
  double kept;
  double forehead;
  double neck;
};
constexpr double kKeptChroma = 3;
constexpr double kGrownChroma = 2;

Tolerances tolerancesOf(MaskFormat format) {
  if (format == MaskFormat::kBgr) return {3, 2, 2};
  return {format == MaskFormat::kYuv444 ? 4.0 : 6.0, 2.5, 3};
}

// From a little beyond the eyes down to the chin.
std::optional<ThreePoints> lowerFaceOf(FaceMaskLandmarkSet p) {
  // Moves both eye corners outward by a sixth of their distance: corners at x 30 and 90 become 20
  // and 100.
  const auto through = [](MaskPoint left, MaskPoint chin, MaskPoint right) {
    return ThreePoints{left + (left - right) / 6, chin, right + (right - left) / 6};
  };
  switch (p.size()) {
    case kShortSet:
      return through(p[of16::kLeftEyeOuter], p[of16::kChin], p[of16::kRightEyeOuter]);
    case kFullSet:
      return through(p[of95::kLeftEyeOuter], p[of95::kChin], p[of95::kRightEyeOuter]);
    case kFewPoints: {
      const MaskPoint left = p[of4::kLeftEye];
      const MaskPoint right = p[of4::kRightEye];
      const MaskPoint mouth = midpoint(p[of4::kLeftOfMouth], p[of4::kRightOfMouth]);
      // Four points include no chin, so one is set below the mouth by two fifths of the way from
      // eyes to mouth: eyes at y 40 and a mouth at 90 give 110.
      return through(left, mouth + scaled(mouth - midpoint(left, right), 2, 5), right);
    }
    default:
      return std::nullopt;
  }
}

// For a face that stands upright.
Rect boxOfShield(const Rect& face) {
  // A face from 0 to 60 is narrowed to 10 and 50, and then by a sixth of that width to 16 and 44.
  const int sixth = face.width() / 6;
  const auto [left, right] = std::minmax({face.left + sixth, face.right - sixth});
  const int inset = (right - left) / 6;
  const auto height = static_cast<float>(face.height());
  return {left + inset, face.top + truncateTo<int>(0.25f * height), right - inset,
          face.bottom - truncateTo<int>(0.05f * height)};
}

// The middle of the face from the eyes on, ending in a parabola at the chin. Returns its box.
Rect drawShield(const FaceMaskFaceInfo& face, MaskPlaneView mask) {
  constexpr i64 kOne = 4096;
  const Chin chin = chinOf(face.angle, {.up = 135, .left = 225});
  const Rect shield = mirrored(boxOfShield(mirrored(face.rect, chin)), chin);
  const Rect box = clampedInto(shield, mask.size());

  // Where a standing face leaves the mask its parabola is squeezed in; a lying one's is cut off,
  // and its half height is rounded like its centre.
  const bool standing = chin == Chin::kDown || chin == Chin::kUp;
  const auto [width, height] = face.rect.size();
  const MaskPoint centre = centreOf(face.rect);
  const int reach = standing ? width / 2 - width / 6 : centre.y - face.rect.top - height / 6;
  const i64 depth = standing ? box.height() : shield.right - box.left;
  const MaskPoint tip{mirrored(centre, chin).x, mirrored(standing ? box : shield, chin).bottom};
  // A face one pixel wide has no half width, and the next line would divide by zero. The mask
  // stays blank and the box empty.
  if (reach == 0) return {};
  // Fixed point with 12 fractional bits, chosen so that the parabola climbs the whole depth at
  // `reach`. A reach of 20 and a depth of 70 give 286720 / 400 = 716; ten pixels beside the middle
  // the mask then begins 18 rows above the tip.
  const i64 curvature = truncateTo<i64>(float(kOne * depth) / float(square(reach)));
  forEachPixel(box, [&](MaskPoint pixel) {
    const auto [x, y] = tip - mirrored(pixel, chin);
    if (y * kOne > curvature * square(x)) at(mask, pixel) = kFace;
  });
  return box;
}

Rect drawShape(const FaceMaskFaceInfo& face, MaskPlaneView mask) {
  const std::optional<ThreePoints> lowerFace = lowerFaceOf(face.points);
  if (!lowerFace) return drawShield(face, mask);
  MaskFillHalfEllipse(mask, *lowerFace, kFace);
  return clampedInto(boxOf(*lowerFace), mask.size());
}

void pruneUnusualColours(const MaskImage& image, const Rect& box, const ColourGate& gate,
                         MaskPlaneView mask) {
  constexpr u8 kBlack = 14;
  const bool paired = image.format == MaskFormat::kPacked422;
  const Components components = image.components();
  // In packed 4:2:2 two neighbouring pixels share their chroma, so the box is taken in whole
  // pairs.
  forEachPixel(paired ? wholePairsOf(box) : box, [&](MaskPoint pixel) {
    const Colour colour = components.colour(pixel);
    if (!isUsual(gate, colour) || (paired && colour[0] <= kBlack)) at(mask, pixel) = 0;
  });
}

struct Surroundings {
  Rect forehead;
  Rect neck;
};

// Worked out with the chin down, then mirrored back. A face from y 0 to 100 with a box from 25 to
// 95 has its forehead in 0 to 39 and its neck in 95 to 155. The neck may reach beyond the image;
// growInto clamps it.
Surroundings surroundingsOf(const Rect& box, const FaceMaskFaceInfo& face) {
  const Chin chin = chinOf(face.angle);
  const Rect upright = mirrored(face.rect, chin);
  const auto [left, top, right, bottom] = mirrored(box, chin);
  return {mirrored(Rect{left, upright.top, right, top + (bottom - top) / 5}, chin),
          mirrored(Rect{left, bottom, right, bottom + upright.height() * 3 / 5}, chin)};
}

}  // namespace

void FaceMaskSynthesize(const MaskImage& image, const FaceMaskFaceInfo& face, MaskPlaneView mask) {
  fillPlane(mask, 0);
  const Rect box = drawShape(face, mask);
  if (!isPacked(image.format)) return;

  const Tolerances tolerances = tolerancesOf(image.format);
  MaskColourMoments skin;
  MaskColourStats(image, mask, skin);
  pruneUnusualColours(image, box, gateOf(skin, {tolerances.kept, kKeptChroma, kKeptChroma}), mask);
  // Measured again because the first statistics still contain the colours just erased. Forehead
  // and neck both use this one result, so what the forehead adds does not shift the gate for the
  // neck.
  MaskColourStats(image, mask, skin);

  const auto growInto = [&](const Rect& rect, double tolerance) {
    const auto grow = hasTriples(image.format) ? MaskGrowByColour : MaskGrowByColourYuyv;
    grow(image, cornersClampedInto(rect, image.size),
         gateOf(skin, {tolerance, kGrownChroma, kGrownChroma}), mask);
  };
  const auto [forehead, neck] = surroundingsOf(box, face);
  growInto(forehead, tolerances.forehead);
  growInto(neck, tolerances.neck);
}

FaceMaskStatus FaceMaskSynthesizeWithBins(MemoryManager* memory, const MaskImage& image,
                                          const FaceMaskFaceInfo& face, int binsPerChannel,
                                          MaskColourHistogramPairSet& bins, MaskRaster<>& mask) {
  MaskRaster<> drawn = MaskRasterCreate(memory, image.size);
  FaceMaskSynthesize(image, face, drawn);
  const auto status = MaskColourHistogramPair(memory, image, drawn, {}, binsPerChannel, bins);
  // Handed over only on success, so after an error the caller's raster is still the one it had.
  if (status == FaceMaskOk) mask = std::move(drawn);
  return status;
}

}  // namespace lowlux::facemask
