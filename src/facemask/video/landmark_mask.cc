/*
 * Builds a face mask by growing skin colour outward from landmarks. The shrunk landmark polygon is
 * certain and goes straight into the mask; forehead, neck and a band around the polygon go into a
 * prior, which says how likely a pixel is to belong. Skin-coloured samples, weighted by the prior,
 * become seeds, and these spread through pixels of similar colour where the prior is neither 0 nor
 * certain. The prior has to be complete before sampling starts.
 */
#include "facemask/video/landmark_mask.h"

#include <tuple>

#include "facemask/colour/colour_stats.h"
#include "facemask/colour/skin_table.h"
#include "facemask/raster/morphology.h"
#include "facemask/roi/flood.h"
#include "facemask/roi/roi_plane.h"
#include "facemask/shapes/fills.h"

namespace lowlux::facemask {
namespace {

// The jaw takes the first points of the set: index 0 is one end, 3 the chin and 6 the other end.
constexpr std::size_t kJawPoints = 7;
constexpr std::size_t kMaxSeeds = 4096;

struct Seed {
  MaskPoint position;
  Colour colour;
  u8 weight;
  i64 distance = 0;
};

// How likely each pixel beyond the landmarks is to be forehead or neck.
void drawForeheadAndNeck(MaskImage yuv, FaceMaskLandmarkSet points, MaskPlaneView prior) {
  constexpr u8 kForehead = 250;
  constexpr u8 kNeck = 200;
  constexpr int kForeheadRefinement = 40;
  constexpr int kNeckRefinement = 128;
  yuv.format = MaskFormat::kSkinLookup;
  const MaskPoint left = points[0];
  const MaskPoint chin = points[kJawPoints / 2];
  const MaskPoint right = points[kJawPoints - 1];
  const MaskPoint middle = midpoint(left, right);

  // For a jaw from (30,100) to (170,100) with the chin at (100,200), the ends move out by a
  // seventh to (10,100) and (190,100), and the top lies at (100,15), 0.85 of the jaw's height
  // above.
  const ThreePoints forehead{left + (left - right) / 7, advanced(middle, 0.85, middle - chin),
                             right + (right - left) / 7};
  // The fill is an argument, so the forehead is drawn before the refinement starts, and its box
  // says where to refine.
  MaskRefineBySkinTable(yuv, MaskFillHalfEllipseGraded(prior, forehead, kForehead),
                        kForeheadRefinement, prior);
  const Disc neck{advanced(chin, 0.3, chin - middle),
                  truncateTo<int>(0.7 * fineLengthOf(left - right))};
  MaskFillDiscGraded(prior, neck, chin, kNeck);
  const Rect neckBox = Rect::at(neck.centre - MaskPoint{neck.radius, neck.radius},
                                {2 * neck.radius, 2 * neck.radius});
  MaskRefineBySkinTable(yuv, neckBox, kNeckRefinement, prior);
}

void drawShrunkPolygon(MemoryManager* memory, FaceMaskLandmarkSet points, MaskPlaneView mask) {
  MeanPosition mean;
  for (const MaskPoint point : points) mean.add(point);
  Buffer<MaskPoint> shrunk(memory, points.size());
  std::ranges::transform(points, shrunk.begin(), [centre = mean.value()](MaskPoint point) {
    return advanced(centre, 0.9, point - centre);
  });
  MaskFillPolygon(memory, mask, boxOf(shrunk), shrunk, kFace);
}

// Next to the certain part the face is likely to go on.
void raiseBand(MemoryManager* memory, MaskPlaneView prior) {
  constexpr u8 kBand = 180;
  const int arm = std::clamp(prior.width / 20, 3, 7);
  const Rect interior = interiorOf(prior.size(), arm);
  OwnedPlane<u8> dilated = clonePlane(memory, prior);
  MaskRasterDilateCross(memory, dilated, arm);
  const auto isCertain = [=](MaskPoint p) {
    return contains(Rect::of(prior.size()), p) && at(prior, p) == kFace;
  };
  // Near the border the pixel looks `arm` further in instead of at the dilated plane: with an arm
  // of 5, from x = 2 to x = 7. Where only one axis is near the border, the look along the other
  // finds the pixel itself, which is 0 and so not certain.
  const auto inward = [=](int i, int begin, int end) {
    return i < begin ? arm : i >= end ? -arm : 0;
  };
  forEachPixel(prior.size(), [&](MaskPoint p) {
    const bool raised =
        contains(interior, p)
            ? at(dilated, p) == kFace
            : at(prior, p) == 0 &&
                  (isCertain({p.x + inward(p.x, interior.left, interior.right), p.y}) ||
                   isCertain({p.x, p.y + inward(p.y, interior.top, interior.bottom)}));
    // Written while the scan still reads the plane. A raised pixel does not pass for a certain
    // one, as kBand is not kFace, and the maximum leaves certain pixels as they are.
    if (raised) at(prior, p) = std::max(at(prior, p), kBand);
  });
}

std::span<Seed> sampleSkin(const Components& yuv, ConstMask prior, Size step,
                           std::span<Seed> room) {
  std::size_t count = 0;
  for (int y = 0; y < prior.height; y += step.height) {
    for (int x = 2 * step.width; x < prior.width - 2 * step.width && count < room.size();
         x += step.width) {
      const Seed seed{{x, y}, yuv.colour({x, y}), prior.at(x, y)};
      if (seed.weight != 0 && mayBeSkin(seed.colour)) room[count++] = seed;
    }
  }
  return room.first(count);
}

// The most typical samples first, then the highlights among the others.
std::span<Seed> chooseSeeds(std::span<Seed> samples) {
  constexpr u8 kBright = 230;
  constexpr u8 kHighlight = 240;
  constexpr i64 kTypical = 600;
  ColourSums all;
  ColourSums matt;
  for (const Seed& seed : samples) {
    all.add(seed.colour, seed.weight);
    if (seed.colour[0] < kBright) matt.add(seed.colour, seed.weight);
  }
  const Colour mean = (matt.count() > 0 ? matt : all).mean();
  // Likely samples count as closer: a weight of 199 leaves the distance as it is, one of 49 makes
  // it four times as large.
  for (Seed& seed : samples)
    seed.distance = MaskColourDistanceYuv(seed.colour, mean) * 200 / (seed.weight + 1);
  std::ranges::sort(samples, {}, [](const Seed& seed) {
    return std::tuple(seed.distance, seed.position.y, seed.position.x);
  });
  // Drops the most distant tenth, rounded up: 10 samples leave 9, and a single one leaves none.
  const std::span<Seed> best = samples.first(9 * samples.size() / 10);
  const auto rest = std::ranges::remove_if(best, [](const Seed& seed) {
    return seed.distance > kTypical && seed.colour[0] <= kHighlight;
  });
  return {best.begin(), rest.begin()};
}

// Seeds after the first third count for less and less.
void growFromSeeds(MemoryManager* memory, const Components& yuv, ConstMask prior,
                   std::span<const Seed> seeds, MaskPlaneView mask) {
  constexpr int kSettled = 220;
  constexpr int kFaint = 63;
  Flood flood(memory, mask.size());
  for (i64 rank = 1; const Seed& seed : seeds) {
    // With 29 seeds the first ten have the full 256, the 20th has 128 and the last 88.
    const i64 trust = std::min<i64>(256, (std::ssize(seeds) + 1) * 256 / (3 * rank++));
    const i64 reached = flood.spread(seed.position, [&](MaskPoint pixel) {
      u8& value = at(mask, pixel);
      if (value >= kSettled || !within(at(prior, pixel), 1, kFace - 1)) return false;
      const i64 likeness = 255 - MaskColourDistanceYuv2(yuv.colour(pixel), seed.colour);
      // A likeness of 235 and a prior of 180 offer 211 at full trust, and 105 at a trust of 128. A
      // likeness of 255 with a prior of 250 offers 318, hence the clamp below.
      const i64 offer = likeness * at(prior, pixel) / 200 * trust >> 8;
      if (offer < value || offer <= kFaint) return false;
      value = clampTo<u8>(offer);
      return true;
    });
    if (reached > 1) flood.forget();
  }
}

}  // namespace

FaceMaskStatus FaceMaskBuildFromLandmarks(MemoryManager* memory, const MaskImage& image,
                                          const FaceMaskFaceInfo& face, MaskPlaneView mask) {
  constexpr int kSamplesAcross = 16;
  constexpr int kClosingArm = 3;
  if (!mask.data || mask.size() != image.size || face.points.size() < kJawPoints)
    return FaceMaskErrBadValue;
  const OwnedMaskImage yuv(memory, MaskFormat::kYuv444, image.size);
  if (const auto status = MaskImageConvert(image, yuv)) return status;

  MaskRaster<> prior = MaskRasterCreate(memory, mask.size());
  fillPlane(mask, 0);
  drawForeheadAndNeck(yuv, face.points, prior);
  drawShrunkPolygon(memory, face.points, mask);
  // raiseBand looks for kFace in the prior, so the polygon has to be merged in first.
  MaskPlaneMaxMerge(mask, prior);
  raiseBand(memory, prior);

  // The errors below leave the shrunk polygon in the mask.
  if (face.rect.empty()) return FaceMaskErrEmptyGrid;
  const Size step{ceilDiv(face.rect.width(), kSamplesAcross),
                  ceilDiv(face.rect.height(), kSamplesAcross)};
  // The sampler leaves out two steps on either side, so a mask this narrow would give no sample.
  if (mask.width <= 4 * step.width) return FaceMaskErrEmptyGrid;
  Buffer<Seed> room(memory, kMaxSeeds);
  const std::span<Seed> samples = sampleSkin(yuv.components(), prior, step, room);
  if (samples.empty()) return FaceMaskErrNoSkin;
  growFromSeeds(memory, yuv.components(), prior, chooseSeeds(samples), mask);
  return MaskRoiPlaneCloseCross(memory, mask, kClosingArm);
}

}  // namespace lowlux::facemask
