// Every source has a reach of radius + 1, which falls by one with each step away from it; a sample
// is near when any reach is left. A city-block path can take all its vertical steps first, so the
// reach spreads down, up and then sideways, a whole row at a time.
#include "imagelib/masks/distance_morph.h"

#include <vector>

#include "base/plane_ops.h"

namespace lowlux::wicken {
namespace {

constexpr int kEverythingIsNear = 127;
constexpr int kLargestRadius = 253;

struct Morph {
  int radius;
  bool sourcesAreSet;
  bool outsideIsSource;
  u8 farValue;
  u8 nearValue;
};

u8 reachAfter(u8 reach, u8 steps) { return std::max(reach, steps) - steps; }

// Rows of reaches, with margins that stand for the outside of the plane.
class ReachRows {
 public:
  ReachRows(int width, u8 outside)
      : width_(roundUp(width, kVectorBytes)), samples_(3 * pitch(), outside) {}

  u8* current() { return row(0); }

  // The current row with its reaches spread to both sides, in jumps of 1, 2, 4 ... samples: every
  // distance up to the radius is a sum of those.
  const u8* spreadSideways(int radius) {
    const u8* from = current();
    for (int jump = 1, spare = 1; jump <= radius; jump *= 2, spare = 3 - spare) {
      const auto spread = [steps = static_cast<u8>(jump)](u8 left, u8 here, u8 right) {
        return std::max(here, reachAfter(std::max(left, right), steps));
      };
      mapRow(row(spare), width_, spread, from - jump, from, from + jump);
      from = row(spare);
    }
    return from;
  }

 private:
  static constexpr int kLongestJump = 128;
  static constexpr int kVectorBytes = 32;  // whole vectors, so that no loop has a slow remainder

  std::size_t pitch() const { return width_ + 2 * kLongestJump; }
  u8* row(int index) { return samples_.data() + index * pitch() + kLongestJump; }

  const int width_;
  std::vector<u8> samples_;
};

void apply(const Morph morph, Plane<u8> mask) {
  if (mask.empty()) return;
  const u8 full = static_cast<u8>(morph.radius + 1);
  const u8 outside = morph.outsideIsSource ? full : 0;
  const u8 ofSet = morph.sourcesAreSet ? full : 0, ofZero = full - ofSet;
  // With the unary pluses a choice is between values, not addresses, and vectorises on Arm too.
  const auto fromAbove = [=](u8 sample, u8 above) {
    return std::max<u8>(sample ? +ofSet : +ofZero, reachAfter(above, 1));
  };
  const auto fromBelow = [](u8 reach, u8 below) { return std::max(reach, reachAfter(below, 1)); };
  const auto verdict = [=](u8 reach) { return reach ? +morph.nearValue : +morph.farValue; };

  ReachRows reaches(mask.width, outside);
  u8* const current = reaches.current();
  for (int y = 0; y < mask.height; ++y) {
    mapRow(mask.row(y), mask.width, fromAbove, mask.row(y), y > 0 ? mask.row(y - 1) : current);
  }
  for (int y = mask.height - 1; y >= 0; --y) {
    mapRow(current, mask.width, fromBelow, mask.row(y), current);
    mapRow(mask.row(y), mask.width, verdict, reaches.spreadSideways(morph.radius));
  }
}

}  // namespace

void distanceMorph(Plane<u8> mask, int threshold, u8 farValue, u8 nearValue) {
  if (threshold < 0) return fillPlane(mask, farValue);
  if (threshold >= kEverythingIsNear) return fillPlane(mask, nearValue);
  apply({.radius = threshold,
         .sourcesAreSet = farValue < nearValue,
         .outsideIsSource = false,
         .farValue = farValue,
         .nearValue = nearValue},
        mask);
}

void maskErode(Plane<u8> mask, int radius) {
  if (radius < 1 || radius > kLargestRadius) return;
  apply({.radius = radius,
         .sourcesAreSet = false,
         .outsideIsSource = true,
         .farValue = 255,
         .nearValue = 0},
        mask);
}

void maskDilate(Plane<u8> mask, int radius) {
  if (radius < 1 || radius > kLargestRadius) return;
  apply({.radius = radius,
         .sourcesAreSet = true,
         .outsideIsSource = false,
         .farValue = 0,
         .nearValue = 255},
        mask);
}

}  // namespace lowlux::wicken
