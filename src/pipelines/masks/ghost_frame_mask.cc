#include "pipelines/masks/ghost_frame_mask.h"

#include <algorithm>
#include <cmath>

#include "imagelib/filters/box_filter.h"
#include "imagelib/masks/distance_morph.h"
#include "kernels/mask_ops.h"
#include "kernels/window_sums.h"

namespace lowlux {
namespace {

using View = GhostScene::View;

// The two darkest frames are mostly noise, so they need more evidence and their colour is none.
constexpr int kDarkFrames = 2;
constexpr u8 kNoiseLevel = 16;
constexpr u8 kGhostScoreAbove = 30;

constexpr u8 maskOf(bool set) { return set ? 255 : 0; }
constexpr u8 censusScore(u8 census) { return static_cast<u16>(2 * census) / 3; }

// Counts half where the frame is too dark, or the reference too bright, to be trusted.
OwnedPlane<u8> lumaDifference(const GhostScene& scene, const View& frame, const View& reference) {
  OwnedPlane<u8> difference = mappedPlane<u8>(
      scene.memory, [](u8 a, u8 b) { return absoluteDifference(a, b); }, frame.smoothLuma,
      reference.smoothLuma);
  wicken::boxFilterU8(scene.memory, difference, difference, 2);
  const auto trusted = [bright = static_cast<u8>(scene.traits.halvingLevel)](u8 d, u8 luma,
                                                                             u8 referenceLuma) {
    const bool halved = (luma < kNoiseLevel) | (referenceLuma >= bright);
    return halved ? static_cast<u8>(d >> 1) : d;
  };
  mapSamples(difference, trusted, difference, frame.luma, reference.mappedLuma);
  return difference;
}

// Patches where the two RGB vectors, neither nearly black nor nearly white, point apart.
OwnedPlane<u8> colourChanges(MemoryManager* memory, const View& frame, const View& reference) {
  constexpr float kCosineOfLimit = 0.764842187f;                    // of 0.7 radians
  constexpr float kDarkestSquare = 3276, kBrightestSquare = 98304;  // greys of 33 and 181
  constexpr int kSpeckRadius = 2;
  const auto differs = [](float r, float g, float b, float refR, float refG, float refB) {
    const auto isTelling = [](float square) {
      return (square > kDarkestSquare) & (square < kBrightestSquare);
    };
    const float square = r * r + g * g + b * b;
    const float refSquare = refR * refR + refG * refG + refB * refB;
    const float cosine = (r * refR + g * refG + b * refB) / std::sqrt(square * refSquare);
    return maskOf((cosine < kCosineOfLimit) & isTelling(square) & isTelling(refSquare));
  };
  OwnedPlane<u8> changes = mappedPlane<u8>(memory, differs, frame.r, frame.g, frame.b, reference.r,
                                           reference.g, reference.b);
  wicken::shrinkMask(changes, kSpeckRadius);
  wicken::growMask(changes, kSpeckRadius);
  return changes;
}

// Structure alone counts.
OwnedPlane<u8> markDarkestFrame(const GhostScene& scene, const View& reference,
                                ConstPlane<u8> census) {
  constexpr u8 kReferenceLimit = 241;
  const auto mark = [](u8 changed, u8 luma, u8 referenceLuma, u8 coloured) {
    return maskOf((censusScore(changed) > kGhostScoreAbove) & (luma > kNoiseLevel) &
                  (referenceLuma <= kReferenceLimit) & (coloured == 0));
  };
  return mappedPlane<u8>(scene.memory, mark, census, scene.frames[0].luma, reference.mappedLuma,
                         scene.colourMask);
}

OwnedPlane<u8> markSecondFrame(const GhostScene& scene, const View& reference,
                               ConstPlane<u8> census) {
  const View& frame = scene.frames[1];
  const auto mark = [limit = static_cast<u8>(scene.traits.secondFrameLimit)](
                        u8 changed, u8 difference, u8 luma, u8 referenceLuma, u8 coloured) {
    const u8 score = censusScore(changed) + difference / 3;
    return maskOf((score > kGhostScoreAbove) & (luma > kNoiseLevel) & (referenceLuma <= limit) &
                  (coloured == 0));
  };
  return mappedPlane<u8>(scene.memory, mark, census, lumaDifference(scene, frame, reference).view(),
                         frame.luma, reference.mappedLuma, scene.colourMask);
}

// A coloured light and its halo change with the exposure, and are no ghosts for that.
OwnedPlane<u8> markBrightFrame(const GhostScene& scene, const View& frame, const View& reference,
                               ConstPlane<u8> census) {
  constexpr u8 kGlaringFrom = 192, kHaloDifference = 29;
  const auto mark = [](u8 changed, u8 difference, u8 recoloured, u8 peak, u8 coloured, u8 halo) {
    const u16 score = censusScore(changed) + (difference >> 1);
    const u8 glare = coloured & maskOf(peak >= kGlaringFrom);
    const u8 glow = halo & maskOf(difference <= kHaloDifference);
    return (maskOf(score > kGhostScoreAbove) | recoloured) & ~(glare | glow);
  };
  return mappedPlane<u8>(scene.memory, mark, census, lumaDifference(scene, frame, reference).view(),
                         colourChanges(scene.memory, frame, reference).view(), frame.peak,
                         scene.colourMask, scene.halo);
}

OwnedPlane<u8> markDifferences(const GhostScene& scene, int frame, const View& reference,
                               ConstPlane<u8> census) {
  OwnedPlane<u8> marks = frame == 0 ? markDarkestFrame(scene, reference, census)
                         : frame == 1
                             ? markSecondFrame(scene, reference, census)
                             : markBrightFrame(scene, scene.frames[frame], reference, census);
  mapSamples(
      marks, [](u8 mark, u8 moved) { return mark & maskOf(moved != 0); }, marks, scene.motion);
  return marks;
}

bool anyMarked(ConstPlane<u8> marks) {
  u8 any = 0;
  forEachSample([&any](u8 mark) { any |= mark; }, marks);
  return any != 0;
}

// That many marks in a square of that radius.
struct Crowd {
  int radius;
  u16 count;
};

// The marks that stand in at least such a crowd, themselves counted.
OwnedPlane<u8> crowdedMarks(MemoryManager* memory, ConstPlane<u8> marks, Crowd crowd) {
  OwnedPlane<u8> crowded = mappedPlane<u8>(
      memory, [](u8 mark) { return mark & 1; }, marks);
  mapWindowSums<u16, u8>(
      memory, crowded, crowded, {crowd.radius, crowd.radius}, marks.height,
      [least = crowd.count](u16 count, u8 mark) { return maskOf((count >= least) & (mark != 0)); });
  return crowded;
}

// The marks that are far from any part of the mask that is thicker than 2 * radius.
OwnedPlane<u8> slenderParts(MemoryManager* memory, ConstPlane<u8> marks, int radius) {
  constexpr int kNear = 6;
  OwnedPlane<u8> parts = clonePlane(memory, marks);
  wicken::maskErode(parts, radius);
  wicken::maskDilate(parts, kNear);
  mapSamples(
      parts, [](u8 mark, u8 nearThick) { return mark & ~nearThick; }, marks, parts);
  return parts;
}

// Drops lone marks and grows the others: solid or dense ones far, since the thing that moved
// reaches beyond them, and slender ones, often just a misaligned edge, only a little.
OwnedPlane<u8> growMarks(const GhostScene& scene, ConstPlane<u8> marks, bool isDarkFrame) {
  constexpr Crowd kDense{18, 164};  // 12% of the square
  constexpr Crowd kCompanyInDarkFrame{6, 5}, kCompany{6, 3};
  constexpr int kThinRadius = 1, kNarrowRadius = 3;
  const auto& growth = isDarkFrame ? scene.traits.darkFrameGrowth : scene.traits.brightFrameGrowth;

  OwnedPlane<u8> mask =
      crowdedMarks(scene.memory, marks, isDarkFrame ? kCompanyInDarkFrame : kCompany);
  const OwnedPlane<u8> thin = slenderParts(scene.memory, mask, kThinRadius);
  const OwnedPlane<u8> narrow = slenderParts(scene.memory, mask, kNarrowRadius);
  subtractMask(mask, thin);
  subtractMask(mask, narrow);
  addMask(mask, crowdedMarks(scene.memory, marks, kDense).view());

  wicken::maskDilate(mask, growth.solid);
  wicken::maskDilate(thin, growth.thin);
  wicken::maskDilate(narrow, growth.narrow);
  addMask(mask, thin);
  addMask(mask, narrow);
  return mask;
}

}  // namespace

OwnedPlane<u8> ghostFrameMask(const GhostScene& scene, int frame, int reference,
                              ConstPlane<u8> census) {
  OwnedPlane<u8> marks = markDifferences(scene, frame, scene.frames[reference], census);
  if (!anyMarked(marks)) return marks;
  wicken::maskDilate(marks, scene.traits.firstGrowth);
  OwnedPlane<u8> mask = growMarks(scene, marks, frame < kDarkFrames);
  subtractMask(mask, scene.colourMask);
  wicken::maskDilate(mask, scene.traits.lastGrowth);
  return mask;
}

}  // namespace lowlux
