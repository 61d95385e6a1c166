/*
 * Picks one frame per pixel as the best exposed and turns that choice into a weight for each
 * active frame. A row takes two steps: the frames compete on a cost, in the order of their index,
 * and the winner's index then decides the weights. Luma and chroma weights differ in the target
 * level the cost aims at. The RGB planes and the colour mask must exist already. Rows are shared
 * out between parallel parts.
 */
#include "pipelines/masks/exposure_weights.h"

#include <algorithm>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "imagelib/filters/guided_filter.h"

namespace lowlux {
namespace {

// The levels at which a pixel counts as best exposed.
constexpr u8 kLumaTarget = 164;
constexpr u8 kChromaTarget = 192;
constexpr u8 kPersonTarget = 180;

constexpr u8 kClippedFrom = 243;
constexpr u8 kPersonClippingCost = 32;
constexpr u8 kPersonFrom = 21;        // in personWeight
constexpr u8 kTiesLostFrom = 250;     // below this luma the brighter frame wins a tie
constexpr u8 kDarkestSuffices = 168;  // above this no brighter frame is needed
constexpr u8 kAboveAllCosts = 254;    // leaves room for the 1 that settles ties

// The distance to the target, plus a penalty near clipping: for a person, level 242 costs 62, but
// level 250 costs 70 + 32 = 102.
constexpr u8 exposureCost(u8 level, u8 target, u8 clippingCost) {
  return absoluteDifference(level, target) + (level >= kClippedFrom ? clippingCost : u8{0});
}

// A coloured light keeps its colour only where its luma is low: 91 is best, and 92 already much
// worse.
constexpr u8 colouredLightCost(u8 luma) { return luma < 92 ? 92 - luma : luma - 82; }

bool favoursPerson(const Capture& capture) {
  return capture.traits.road.exposesForPerson && capture.hasPerson();
}

// Finds the best-exposed frame for each pixel of a row.
class RowChoice {
 public:
  RowChoice(const Capture& capture, u8 target)
      : capture_(capture),
        target_(target),
        width_(capture.workSize().width),
        chosen_(capture.memory, width_),
        cost_(capture.memory, width_),
        nobody_(capture.memory, {width_, 1}, 0) {}

  const u8* choose(int y) {
    // The lowest cost starts at 254 and can only fall, so adding 1 for ties gives 255 at most and
    // cannot wrap to 0.
    std::fill_n(cost_.data(), width_, kAboveAllCosts);
    std::fill_n(chosen_.data(), width_, 0);
    for (int k = 0; k < capture_.activeCount(); ++k) consider(k, y);
    overrideExtremes(y);
    return chosen_.data();
  }

 private:
  void consider(u8 index, int y) {
    const Frame& frame = capture_.frames[index];
    const u8* luma = frame.work.luma.row(y);
    const u8 *r = frame.colourR.row(y), *g = frame.colourG.row(y), *b = frame.colourB.row(y);
    const u8* coloured = capture_.colourMask.row(y);
    // The row of zeros stays below kPersonFrom, so without a favoured person the loop below falls
    // back to the scene's cost.
    const u8* person = favoursPerson(capture_) ? capture_.personWeight.row(y) : nobody_.data;
    u8 *chosen = chosen_.data(), *lowest = cost_.data();
    const u8 target = target_, clippingCost = capture_.traits.exposure.clippingCost;
    const int width = width_;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      const u8 peak = std::max(std::max(luma[x], r[x]), std::max(g[x], b[x]));
      const u8 sceneCost = exposureCost(peak, target, clippingCost);
      const u8 personCost = exposureCost(luma[x], kPersonTarget, kPersonClippingCost);
      const u8 lightCost = colouredLightCost(luma[x]);
      const u8 plainCost = person[x] >= kPersonFrom ? personCost : sceneCost;
      const u8 cost = coloured[x] ? lightCost : plainCost;
      const u8 winsTies = (coloured[x] == 0) & (luma[x] < kTiesLostFrom);
      const u8 previous = chosen[x];
      // Adding 1 to the lowest cost turns < into <=: peaks of 150 and 178 both cost 14 against a
      // target of 164, and the later frame takes the pixel because 14 < 15. On a coloured light a
      // tie stays with the earlier frame. This line must read the lowest cost before the next one
      // updates it.
      chosen[x] = cost < static_cast<u8>(lowest[x] + winsTies) ? index : previous;
      lowest[x] = std::min(cost, lowest[x]);
    }
  }

  void overrideExtremes(int y) {
    const u8 bright = capture_.traits.exposure.brightLevel;
    const u8 dark = capture_.traits.exposure.darkLevel;
    const u8 refIndex = capture_.refIndex;
    // Later tests outrank earlier ones: a reference below the dark level overrules the first test,
    // and a darkest frame above the bright level overrules both.
    const auto overridden = [=](u8 chosen, u8 darkest, u8 reference) {
      chosen = darkest > kDarkestSuffices ? u8{0} : chosen;
      chosen = reference < dark ? refIndex : chosen;
      return darkest > bright ? u8{0} : chosen;
    };
    mapRow(chosen_.data(), width_, overridden, chosen_.data(),
           capture_.frames.front().work.luma.row(y), capture_.reference().work.luma.row(y));
  }

  const Capture& capture_;
  const u8 target_;
  const int width_;
  Buffer<u8> chosen_, cost_;
  OwnedPlane<u8> nobody_;  // stands in for a row of personWeight
};

void weighRow(const Frame& frame, u8 index, const u8* chosen, int y, Plane<u8> weights) {
  const auto weight = [index](u8 best, u8 luma) {
    // This cannot go below 0, as no level is more than 164 away from 164. Luma 164 gives 164 >> 2
    // = 41, luma 100 gives 25 and luma 255 gives 73 >> 2 = 18. The luma target is used here for
    // the chroma weights too.
    const u8 asDarker = static_cast<u8>(kLumaTarget - absoluteDifference(luma, kLumaTarget)) >> 2;
    const u8 otherwise = index == best ? u8{kFullWeight} : u8{0};
    return index < best ? asDarker : otherwise;
  };
  mapRow(weights.row(y), weights.width, weight, chosen, frame.work.luma.row(y));
}

void weighFrames(Capture& capture, u8 target, OwnedPlane<u8> Frame::*weights) {
  const Size size = capture.workSize();
  for (Frame& frame : capture.frames) frame.*weights = {capture.memory, size};
  parallelFor({0, size.height}, kParts, [&](Range rows) {
    // Each part needs its own RowChoice, because choose() returns a pointer to scratch memory that
    // its next call overwrites.
    RowChoice choice(capture, target);
    for (int y = rows.begin; y < rows.end; ++y) {
      const u8* chosen = choice.choose(y);
      for (int k = 0; k < capture.activeCount(); ++k) {
        Frame& frame = capture.frames[k];
        weighRow(frame, k, chosen, y, frame.*weights);
      }
    }
  });
}

}  // namespace

void buildExposureWeights(Capture& capture) {
  if (capture.traits.road.fitsPersonToEdges && capture.hasPerson()) {
    // Filters personWeight in place, so it has to come before weighFrames, which compares the
    // plane with kPersonFrom. Chroma weights made afterwards see the fitted plane as well.
    wicken::guidedFilterU8(capture.memory, capture.reference().work.luma, capture.personWeight,
                           capture.personWeight, {.radius = 8, .eps = 8});
  }
  weighFrames(capture, kLumaTarget, &Frame::weightMap);
}

void buildChromaWeights(Capture& capture) {
  weighFrames(capture, kChromaTarget, &Frame::colourWeight);
}

}  // namespace lowlux
