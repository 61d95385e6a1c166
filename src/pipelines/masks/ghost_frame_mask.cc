/*
 * Compares one frame with a baseline and returns a mask of the places where the scene itself seems
 * to have changed. Evidence from structure, brightness and colour is first reduced to marks, by a
 * rule that depends on the frame's index. Marks without motion are dropped, and the rest are
 * sorted by how solid or crowded they are and grown by amounts taken from the traits. Coloured
 * lights are cut out before the last growth.
 */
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

// The two darkest frames are mostly noise, so they need more evidence, and their colour is ignored.
constexpr int kDarkFrames = 2;
constexpr u8 kNoiseLevel = 16;
constexpr u8 kGhostScoreAbove = 30;

constexpr u8 maskOf(bool set) { return set ? 255 : 0; }
// Scales the census to 0 .. 170. By itself it passes kGhostScoreAbove from 47 on: 2 * 46 / 3 is
// 30, which is not enough, and 2 * 47 / 3 is 31.
constexpr u8 censusScore(u8 census) { return static_cast<u16>(2 * census) / 3; }

// Counts half where the frame is too dark, or the baseline too bright, to be trusted.
OwnedPlane<u8> lumaDifference(const GhostScene& scene, const View& frame, const View& baseline) {
  OwnedPlane<u8> difference = mappedPlane<u8>(
      scene.memory, [](u8 a, u8 b) { return absoluteDifference(a, b); }, frame.smoothLuma,
      baseline.smoothLuma);
  wicken::boxFilterU8(scene.memory, difference, difference, 2);
  const auto trusted = [bright = static_cast<u8>(scene.traits.halvingLevel)](u8 d, u8 luma,
                                                                             u8 baselineLuma) {
    // The difference is halved once even where both conditions hold: 40 counts as 20, not as 10.
    const bool halved = (luma < kNoiseLevel) | (baselineLuma >= bright);
    return halved ? static_cast<u8>(d >> 1) : d;
  };
  mapSamples(difference, trusted, difference, frame.luma, baseline.mappedLuma);
  return difference;
}

struct RgbRow {
  const u8 *r, *g, *b;

  RgbRow(const View& view, int y) : r(view.r.row(y)), g(view.g.row(y)), b(view.b.row(y)) {}
};

// Patches where the two RGB vectors, neither nearly black nor nearly white, point apart.
OwnedPlane<u8> colourChanges(MemoryManager* memory, const View& frame, const View& baseline) {
  constexpr float kCosineOfLimit = 0.764842187f;                    // of 0.7 radians
  constexpr float kDarkestSquare = 3276, kBrightestSquare = 98304;  // greys of 33 and 181
  constexpr int kSpeckRadius = 2;
  const auto isTelling = [](float square) {
    return (square > kDarkestSquare) & (square < kBrightestSquare);
  };
  OwnedPlane<u8> changes(memory, frame.r.size());
  for (int y = 0; y < changes.height; ++y) {
    const RgbRow own(frame, y), other(baseline, y);
    u8* changed = changes.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < changes.width; ++x) {
      const float r = own.r[x], g = own.g[x], b = own.b[x];
      const float otherR = other.r[x], otherG = other.g[x], otherB = other.b[x];
      const float square = r * r + g * g + b * b;
      const float otherSquare = otherR * otherR + otherG * otherG + otherB * otherB;
      // A black pixel makes this 0 / 0, but isTelling refuses a square of 0, so such a pixel
      // leaves no mark.
      const float cosine = (r * otherR + g * otherG + b * otherB) / std::sqrt(square * otherSquare);
      changed[x] = maskOf((cosine < kCosineOfLimit) & isTelling(square) & isTelling(otherSquare));
    }
  }
  // Shrinking first removes the specks for good; growing by the same radius then gives the
  // surviving patches roughly their former size.
  wicken::shrinkMask(changes, kSpeckRadius);
  wicken::growMask(changes, kSpeckRadius);
  return changes;
}

// Structure alone counts.
OwnedPlane<u8> markDarkestFrame(const GhostScene& scene, const View& baseline,
                                ConstPlane<u8> census) {
  constexpr u8 kBaselineLimit = 241;
  const auto mark = [](u8 changed, u8 luma, u8 baselineLuma, u8 coloured) {
    return maskOf((censusScore(changed) > kGhostScoreAbove) & (luma > kNoiseLevel) &
                  (baselineLuma <= kBaselineLimit) & (coloured == 0));
  };
  return mappedPlane<u8>(scene.memory, mark, census, scene.frames[0].luma, baseline.mappedLuma,
                         scene.colourMask);
}

OwnedPlane<u8> markSecondFrame(const GhostScene& scene, const View& baseline,
                               ConstPlane<u8> census) {
  const View& frame = scene.frames[1];
  const u8 limit = scene.traits.secondFrameLimit;
  OwnedPlane<u8> marks = lumaDifference(scene, frame, baseline);
  for (int y = 0; y < marks.height; ++y) {
    const u8 *changed = census.row(y), *luma = frame.luma.row(y);
    const u8 *baselineLuma = baseline.mappedLuma.row(y), *coloured = scene.colourMask.row(y);
    u8* mark = marks.row(y);  // holds the difference
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < marks.width; ++x) {
      // The sum just fits a u8, as 170 + 255 / 3 = 255. A census of 30 adds 20 and a difference of
      // 33 adds 11, so together they pass with 31 where neither would alone.
      const u8 score = censusScore(changed[x]) + mark[x] / 3;
      mark[x] = maskOf((score > kGhostScoreAbove) & (luma[x] > kNoiseLevel) &
                       (baselineLuma[x] <= limit) & (coloured[x] == 0));
    }
  }
  return marks;
}

// A coloured light and its halo change with the exposure, and are no ghosts for that.
OwnedPlane<u8> markBrightFrame(const GhostScene& scene, const View& frame, const View& baseline,
                               ConstPlane<u8> census) {
  constexpr u8 kGlaringFrom = 192, kHaloDifference = 29;
  const OwnedPlane<u8> differences = lumaDifference(scene, frame, baseline);
  OwnedPlane<u8> marks = colourChanges(scene.memory, frame, baseline);
  for (int y = 0; y < marks.height; ++y) {
    const u8 *changed = census.row(y), *difference = differences.row(y), *peak = frame.peak.row(y);
    const u8 *coloured = scene.colourMask.row(y), *halo = scene.halo.row(y);
    u8* mark = marks.row(y);  // holds the changes of colour
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < marks.width; ++x) {
      // Here the sum can reach 170 + 127 = 297, so it needs a u16; in a u8 that strongest evidence
      // would wrap to 41 and barely count.
      const u16 score = censusScore(changed[x]) + (difference[x] >> 1);
      const u8 glare = coloured[x] & maskOf(peak[x] >= kGlaringFrom);
      const u8 glow = halo[x] & maskOf(difference[x] <= kHaloDifference);
      // A change of colour is enough by itself, whatever the score. Glare and glow are taken off
      // last, so they veto both kinds of evidence. In a halo, a difference of 30 or more is no
      // longer excused as glow.
      mark[x] = (maskOf(score > kGhostScoreAbove) | mark[x]) & ~(glare | glow);
    }
  }
  return marks;
}

OwnedPlane<u8> markDifferences(const GhostScene& scene, int frame, const View& baseline,
                               ConstPlane<u8> census) {
  OwnedPlane<u8> marks = frame == 0 ? markDarkestFrame(scene, baseline, census)
                         : frame == 1
                             ? markSecondFrame(scene, baseline, census)
                             : markBrightFrame(scene, scene.frames[frame], baseline, census);
  // A difference is dropped where the motion map is 0, however strong it is.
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
  // Reduces 255 to 1, so that a window's sum is a count. The largest window used here, 37 by 37,
  // then sums to 1369 at most, while sums of 255 could overflow the u16.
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
  // Erosion leaves only the cores of thick parts. Growing those by kNear, which is more than
  // either radius used below, covers their lost rims again, and the marks outside that cover are
  // the slender ones.
  wicken::maskErode(parts, radius);
  wicken::maskDilate(parts, kNear);
  mapSamples(
      parts, [](u8 mark, u8 nearThick) { return mark & ~nearThick; }, marks, parts);
  return parts;
}

// Drops lone marks and grows the others: solid or dense ones far, since the thing that moved
// reaches beyond them, and slender ones, often just a misaligned edge, only a little.
OwnedPlane<u8> growMarks(const GhostScene& scene, ConstPlane<u8> marks, bool isDarkFrame) {
  // A radius of 18 makes a square of 37 * 37 = 1369 pixels, and 164 / 1369 is about 0.12.
  constexpr Crowd kDense{18, 164};  // 12% of the square
  constexpr Crowd kCompanyInDarkFrame{6, 5}, kCompany{6, 3};
  constexpr int kThinRadius = 1, kNarrowRadius = 3;
  const auto& growth = isDarkFrame ? scene.traits.darkFrameGrowth : scene.traits.brightFrameGrowth;

  OwnedPlane<u8> mask =
      crowdedMarks(scene.memory, marks, isDarkFrame ? kCompanyInDarkFrame : kCompany);
  OwnedPlane<u8> thin = slenderParts(scene.memory, mask, kThinRadius);
  // The wider erosion leaves less behind, so thin marks turn up here too and are grown once in
  // each plane.
  OwnedPlane<u8> narrow = slenderParts(scene.memory, mask, kNarrowRadius);
  subtractMask(mask, thin);
  subtractMask(mask, narrow);
  // This counts over the marks as they came in, not over what is left in the mask, so slender
  // marks in a dense crowd return to the solid ones and get their growth.
  addMask(mask, crowdedMarks(scene.memory, marks, kDense).view());

  // Each kind grows in its own plane before they are joined; otherwise the solid growth would
  // spread the slender marks as well.
  wicken::maskDilate(mask, growth.solid);
  wicken::maskDilate(thin, growth.thin);
  wicken::maskDilate(narrow, growth.narrow);
  addMask(mask, thin);
  addMask(mask, narrow);
  return mask;
}

}  // namespace

OwnedPlane<u8> ghostFrameMask(const GhostScene& scene, int frame, int baseline,
                              ConstPlane<u8> census) {
  OwnedPlane<u8> marks = markDifferences(scene, frame, scene.frames[baseline], census);
  // Without marks the plane is all zeros, which is already the answer, and the costlier steps are
  // skipped.
  if (!anyMarked(marks)) return marks;
  // This growth comes before the crowds are counted, so it also affects which marks have enough
  // company to survive.
  wicken::maskDilate(marks, scene.traits.firstGrowth);
  OwnedPlane<u8> mask = growMarks(scene, marks, frame < kDarkFrames);
  // The lights are removed before the last growth and not after it, so that growth can reach back
  // over their rims.
  subtractMask(mask, scene.colourMask);
  wicken::maskDilate(mask, scene.traits.lastGrowth);
  return mask;
}

}  // namespace lowlux
