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
      return through(left, mouth + scaled(mouth - midpoint(left, right), 2, 5), right);
    }
    default:
      return std::nullopt;
  }
}

// The middle of the face from the eyes on, ending in a parabola at the chin. Returns its box.
Rect drawShield(const FaceMaskFaceInfo& face, MaskPlaneView mask) {
  constexpr i64 kOne = 4096;
  const Chin towards = chinOf(face.angle, {.up = 135, .left = 225});
  const bool lying = towards == Chin::kRight || towards == Chin::kLeft;
  const bool chinFirst = towards == Chin::kUp || towards == Chin::kLeft;
  // From here on y runs along the face's axis.
  const auto turned = [=](const Rect& r) {
    return lying ? Rect{r.top, r.left, r.bottom, r.right} : r;
  };
  const Rect rect = turned(face.rect);
  const Size size = turned(Rect::of(mask.size())).size();

  const int left = rect.left + rect.width() / 6;
  const int right = rect.right - rect.width() / 6;
  const int centre = (left + right) / 2;
  const int reach = lying ? left - centre : (right - left) / 2;
  if (reach == 0) return {};
  const int toEyes = truncateTo<int>(0.25f * static_cast<float>(rect.height()));
  const int toChin = truncateTo<int>(0.05f * static_cast<float>(rect.height()));
  const int first = rect.top + (chinFirst ? toChin : toEyes);
  const int end = rect.bottom - (chinFirst ? toEyes : toChin);
  const int inset = std::abs(right - left) / 6;
  const Rect box = clampedInto(
      Rect{std::min(left, right) + inset, first, std::max(left, right) - inset, end}, size);

  // Where a standing face leaves the mask its parabola is squeezed in; a lying one's is cut off.
  const int chin = chinFirst ? (lying ? first : box.top) : (lying ? end : box.bottom);
  const i64 depth = (lying ? end : box.bottom) - box.top;
  const i64 curvature = truncateTo<i64>(float(kOne * depth) / float(square(reach)));
  forEachPixel(box, [&](MaskPoint p) {
    const i64 fromChin = chinFirst ? p.y - chin : chin - p.y;
    if (fromChin * kOne <= curvature * square(p.x - centre)) return;
    (lying ? mask.at(p.y, p.x) : at(mask, p)) = kFace;
  });
  return turned(box);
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
  forEachPixel(paired ? wholePairsOf(box) : box, [&](MaskPoint pixel) {
    const Colour colour = components.colour(pixel);
    if (!isUsual(gate, colour) || (paired && colour[0] <= kBlack)) at(mask, pixel) = 0;
  });
}

struct Surroundings {
  Rect forehead;
  Rect neck;
};

Surroundings surroundingsOf(const Rect& box, const FaceMaskFaceInfo& face) {
  const auto [left, top, right, bottom] = box;
  const Size overlap{box.width() / 5, box.height() / 5};
  const Size neck{face.rect.width() * 3 / 5, face.rect.height() * 3 / 5};
  const Chin chin = chinOf(face.angle);
  if (chin == Chin::kRight) {
    return {{face.rect.left, top, left + overlap.width, bottom},
            {right, top, right + neck.width, bottom}};
  }
  if (chin == Chin::kUp) {
    return {{left, bottom - overlap.height, right, face.rect.bottom},
            {left, top - neck.height, right, top}};
  }
  if (chin == Chin::kLeft) {
    return {{right - overlap.width, top, face.rect.right, bottom},
            {left - neck.width, top, left, bottom}};
  }
  return {{left, face.rect.top, right, top + overlap.height},
          {left, bottom, right, bottom + neck.height}};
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
  if (status == FaceMaskOk) mask = std::move(drawn);
  return status;
}

}  // namespace lowlux::facemask
