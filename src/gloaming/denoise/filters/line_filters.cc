/*
 * Smooths along straight lines of pixels where a guide is calm and keeps the source where the
 * guide has structure. The first pass measures each direction into scratch planes, then fuseLines
 * mixes the findings of the directions and of the pixels along them. The second pass blends source
 * and smoothed samples by that result. LineFindings holds the planes between the passes, so that
 * they can be enlarged for a finer level instead of measured again. DirectionalWeightFilter does
 * its work in one pass over shorter lines, without scratch.
 */
#include "gloaming/denoise/filters/line_filters.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/line_weights.h"

namespace lowlux::gloaming {
namespace {

constexpr int kLines = kLineSteps.size();
constexpr int kLongReach = 4;
constexpr int kShortReach = 3;

// The pixels along a line through one of them, which is number 0.
struct Line {
  const u8* centre;
  std::ptrdiff_t step;

  // The step depends on the plane's pitch, so a Line fits only the plane it was made from. Nothing
  // checks k: the pixel must lie at least the line's reach from every edge.
  Line(ConstPlane<u8> plane, int x, int y, int direction)
      : centre(&plane.at(x, y)), step(offsetOf(kLineSteps[direction], plane)) {}

  int operator[](int k) const { return centre[k * step]; }
};

// Calls visit(x, y) for all pixels at least `margin` from the edges.
template <typename Visit>
void forInnerPixels(Size size, int margin, Visit visit) {
  // The range counts inner rows from 0 and the margin is added back in the call: a height of 20
  // with a margin of 4 visits rows 4 to 15.
  forRows({0, size.height - 2 * margin}, [&](int row) {
    const Visit local = visit;  // no store to a pixel can then change what it has captured
    const int end = size.width - margin;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = margin; x < end; ++x) local(x, row + margin);
  });
}

// The count times the sum of squares, less the squared sum, is the variance times the squared
// count. The strength is scaled alike, so the integers need no division. Six pixels of 10 and one
// of 17 give 7 x 889 - 77 x 77 = 294, a variance of 6, which is half structure at a strength of 6.
// Nine bytes stay far below the limit of an int.
template <int kReach>
int weightOf(Line line, float strength) {
  constexpr int kCount = 2 * kReach + 1;
  int sum = 0;
  int squares = 0;
  for (int k = -kReach; k <= kReach; ++k) {
    sum += line[k];
    squares += line[k] * line[k];
  }
  return lineWeight(kCount * squares - sum * sum, kCount * kCount * strength);
}

int bellMeanOf(Line line) {
  constexpr int kBell[] = {1, 2, 4, 6, 9, 6, 4, 2, 1};
  // The sum of the bell's weights, to be changed along with them. Starting the sum at half of it,
  // 17, rounds the quotient to the nearest level.
  constexpr int kTotal = 35;
  int sum = kTotal / 2;
  for (int k = -kLongReach; k <= kLongReach; ++k) sum += kBell[k + kLongReach] * line[k];
  return sum / kTotal;
}

// Pixels that differ from the centre by 25 levels or more do not count.
int rangeMeanOf(Line line) {
  constexpr float kFalloff = 0.0016384f;
  float sum = static_cast<float>(line[0]);
  // The centre has weight 1 from the start, so the division below never meets a zero.
  float total = 1;
  for (int k = -kShortReach; k <= kShortReach; ++k) {
    if (k == 0) continue;
    const int difference = line[k] - line[0];
    // A difference of 10 weighs about 0.58 once cubed. At 25 this is 1 - 1.024, below zero; the
    // cube keeps the sign, so the clamp makes it 0. An even power would let distant levels count
    // again.
    const float nearness = 1 - kFalloff * static_cast<float>(difference * difference);
    const float weight = std::clamp(nearness * nearness * nearness, 0.f, 1.f);
    sum += weight * static_cast<float>(line[k]);
    total += weight;
  }
  return static_cast<int>(sum / total + 0.5);
}

using PlanePerLine = std::array<ConstPlane<u8>, kLines>;

// Each line's own findings at its nine pixels, mixed by their calmness.
void fuseLines(PlanePerLine weights, PlanePerLine means, Plane<u8> structure, Plane<u8> smoothed) {
  // With equal calmness the centre has 4 of the 12 shares of a line, a third.
  constexpr int kCentreCount = 4;
  // Reads findings up to four pixels away, while the scratch planes were written no closer than
  // four to an edge. Results less than eight pixels from an edge therefore mix in scratch without
  // findings.
  forInnerPixels(structure.size(), kLongReach, [=](int x, int y) {
    int total = 0;
    int weightSum = 0;
    int meanSum = 0;
#pragma GCC unroll 4
    for (int d = 0; d < kLines; ++d) {
      const Line weight(weights[d], x, y, d);
      const Line mean(means[d], x, y, d);
#pragma GCC unroll 9
      for (int k = -kLongReach; k <= kLongReach; ++k) {
        const int share = (k == 0 ? kCentreCount : 1) * calmness(weight[k]);
        total += share;
        weightSum += share * weight[k];
        meanSum += share * mean[k];
      }
    }
    structure.at(x, y) = static_cast<u8>(roundedQuotient(weightSum, total));
    smoothed.at(x, y) = static_cast<u8>(roundedQuotient(meanSum, total));
  });
}

}  // namespace

void DetailFilterPassA(MemoryManager* memory, ConstPlane<u8> level, ConstPlane<u8> guide,
                       Plane<u8> structure, Plane<u8> smoothed, float strength) {
  // The scratch planes are stacked in one block: direction d has its weights in plane 2d and its
  // means in plane 2d + 1. With 100 rows to a plane, the means of direction 1 fill rows 300 to
  // 399.
  OwnedPlane<u8> scratch(memory, {level.width, 2 * kLines * level.height}, 0);
  const auto scratchPlane = [&](int i) {
    return scratch.rows({i * level.height, (i + 1) * level.height});
  };
  PlanePerLine weights;
  PlanePerLine means;
  for (int d = 0; d < kLines; ++d) {
    const Plane<u8> weight = scratchPlane(2 * d);
    const Plane<u8> mean = scratchPlane(2 * d + 1);
    forInnerPixels(level.size(), kLongReach, [=](int x, int y) {
      weight.at(x, y) = static_cast<u8>(weightOf<kLongReach>({guide, x, y, d}, strength));
      mean.at(x, y) = static_cast<u8>(bellMeanOf({level, x, y, d}));
    });
    weights[d] = weight;
    means[d] = mean;
  }
  // Must wait until all directions are finished, because it reads neighbours in rows that other
  // bands have written.
  fuseLines(weights, means, structure, smoothed);
}

void DetailFilterPassB(ConstPlane<u8> src, Plane<u8> dst, ConstPlane<u8> structure,
                       ConstPlane<u8> smoothed) {
  mapInParts(
      dst, [](auto... samples) { return blendByStructure(samples...); }, src, smoothed, structure);
}

LineFindings::LineFindings(MemoryManager* memory, const PaddedLevel& level,
                           const PaddedLevel& guide, float strength)
    : structure_(memory, level.inner().size()), smoothed_(memory, level.inner().size()) {
  // Runs over the frames too, so that the rim the pass cannot fill begins at the outer edge of the
  // frame and not at that of the picture.
  DetailFilterPassA(memory, level.whole(), guide.whole(), structure_.whole(), smoothed_.whole(),
                    strength);
}

LineFindings LineFindings::enlarged(MemoryManager* memory, Size size) const {
  LineFindings finer;
  if (!structure_.exists()) return finer;
  finer.structure_ = PaddedLevel(memory, size);
  finer.smoothed_ = PaddedLevel(memory, size);
  // No frame is filled here: `blend` and a further `enlarged` work from the inner planes alone.
  PyramidExpand(structure_.inner(), finer.structure_.inner());
  PyramidExpand(smoothed_.inner(), finer.smoothed_.inner());
  return finer;
}

void LineFindings::blend(ConstPlane<u8> src, Plane<u8> dst) const {
  if (!structure_.exists()) return copyPlane(src, dst);
  DetailFilterPassB(src, dst, structure_.inner(), smoothed_.inner());
}

void DirectionalWeightFilter(ConstPlane<u8> src, ConstPlane<u8> guide, Plane<u8> dst,
                             float strength) {
  // The guide decides how much each line counts, and `src` supplies the levels. Rows of `src` up
  // to three away are read while other bands write, which is why `dst` cannot share its pixels.
  forInnerPixels(src.size(), kShortReach, [=](int x, int y) {
    int total = 0;
    int sum = 0;
    for (int d = 0; d < kLines; ++d) {
      const int share = calmness(weightOf<kShortReach>({guide, x, y, d}, strength));
      total += share;
      sum += share * rangeMeanOf({src, x, y, d});
    }
    dst.at(x, y) = static_cast<u8>(roundedQuotient(sum, total));
  });
}

}  // namespace lowlux::gloaming
