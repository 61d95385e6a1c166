#include "core/tones/brightness_map.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <vector>

#include "base/plane_ops.h"

namespace lowlux {
namespace {

constexpr int kLevels = 256;
constexpr int kFreeError = 3;
// The share of the pixels by which a cumulative count may fall short through rounding.
constexpr double kCountTolerance = 1.4901e-8;

using Counts = std::array<double, kLevels>;

void scaleToTotal(Counts& counts, double total) {
  const double sum = std::accumulate(counts.begin(), counts.end(), 0.0);
  for (double& count : counts) count = count * total / sum;
}

Range valueRange(ConstPlane<u8> plane) {
  u8 lowest = 255;
  u8 highest = 0;
  forEachSample(
      [&](u8 value) {
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
      },
      plane);
  return {lowest, highest + 1};
}

// One step of the search for the cheapest mapping that never decreases. `counts` tells how often
// one source value meets each target value. `cheapest[j]`, the least cost of mapping the source
// values so far to targets up to j, is extended by this one; `choices[j]` gets its target.
void extendMapping(std::span<const u32> counts, std::span<i64> cheapest, u8* choices) {
  const int targets = static_cast<int>(counts.size());
  std::array<i64, kLevels + 1> prefix{};
  std::inclusive_scan(counts.begin(), counts.end(), prefix.begin() + 1, std::plus(), i64{0});
  const auto below = [&](int j) { return prefix[std::clamp(j, 0, targets)]; };

  // A cost is the sum of the pixels' errors. Only its changes from target to target matter.
  i64 cost = 0;
  i64 best = cheapest[0];
  choices[0] = 0;
  for (int j = 1; j < targets; ++j) {
    const i64 close = below(j + kFreeError + 1) - below(j - kFreeError) - counts[j];
    cost += 2 * below(j) - below(targets) - close;
    const i64 candidate = cheapest[j] + cost;
    choices[j] = candidate <= best ? j : choices[j - 1];
    cheapest[j] = best = std::min(best, candidate);
  }
}

}  // namespace

LumaHistogram histogramY(ConstPlane<u8> luma) { return histogramOf(luma); }

BrightnessLut buildHistogramMatchLut(const LumaHistogram& frame, const LumaHistogram& target) {
  const double pixels = std::accumulate(frame.begin(), frame.end(), 0.0);
  Counts targetUpTo;
  std::ranges::copy(target, targetUpTo.begin());
  scaleToTotal(targetUpTo, pixels);
  scaleToTotal(targetUpTo, pixels);  // once more, for what rounding left
  std::partial_sum(targetUpTo.begin(), targetUpTo.end(), targetUpTo.begin());

  BrightnessLut lut{};
  double frameUpTo = frame[0];
  for (int value = 1; value < kLevels; ++value) {
    frameUpTo += frame[value];
    // A value is matched by the middle of its pixels; white by the last of them.
    const double slack = value < kLevels - 1 ? frame[value] / 2.0 : 0.0;
    const auto match = std::partition_point(
        targetUpTo.begin(), targetUpTo.end() - 1,
        [&](double count) { return count - frameUpTo + slack < -kCountTolerance * pixels; });
    lut[value] = static_cast<u8>(match - targetUpTo.begin());
  }
  return lut;
}

JointMapping buildJointMapping(ConstPlane<u8> from, ConstPlane<u8> to) {
  const Range sources = valueRange(from);
  const Range targets = valueRange(to);
  std::vector<LumaHistogram> joint(sources.size());
  forEachSample([&](u8 a, u8 b) { ++joint[a - sources.begin][b]; }, from, to);

  std::vector<i64> cheapest(targets.size());
  std::vector<std::array<u8, kLevels>> choices(sources.size());
  for (int a = 0; a < sources.size(); ++a) {
    const auto counts = std::span(joint[a]).subspan(targets.begin, targets.size());
    extendMapping(counts, cheapest, choices[a].data());
  }

  JointMapping mapping{.table = {}, .offset = -sources.begin};
  int target = targets.size() - 1;
  for (int a = kLevels - 1; a >= 0; --a) {
    // Levels above the range of `from` all get the choice of its highest.
    target = choices[std::min(a, sources.size() - 1)][target];
    mapping.table[a] = static_cast<u8>(targets.begin + target);
  }
  return mapping;
}

BrightnessLut buildBrightnessMapLut(ConstPlane<u8> from, ConstPlane<u8> to) {
  const auto [table, offset] = buildJointMapping(from, to);
  BrightnessLut lut;
  for (int value = 0; value < kLevels; ++value) lut[value] = table[std::max(value + offset, 0)];
  return lut;
}

}  // namespace lowlux
