#include "core/tones/target_brightness.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <vector>

namespace lowlux {
namespace {

constexpr int kDominantWeight = 101;
constexpr float kHandedDownGamma = 0.67f;

constexpr int kFirstTarget = 3000;
constexpr int kTargetStep = 150;

// A pixel wants a target at least `headroom` above its luminance, and charges every other `cost`.
struct ClippingVote {
  int headroom;
  int cost;
};
constexpr ClippingVote kOrdinaryVote{800, 60};
constexpr ClippingVote kBrightVote{80, 100};

// Classes of the best exposed luma. Between the bright and the blown pixels some abstain.
constexpr Range kBrightLumas{200, 242};
constexpr int kBlownLuma = 246;
// A blown pixel tolerates a target this far above its luminance, and 16 more for each level that
// its luma is below 255.
constexpr int kBlownHeadroom = 48;

// By the distance of two candidates: between neighbouring tiles, and from the global one.
constexpr std::array<i64, 7> kJumpCosts{0, 0, 802, 1472, 3259, 4357, 8'000'000};
constexpr i64 kStrayCost = 200;

using Costs = std::vector<i64>;    // one for each candidate
using Choices = std::vector<int>;  // a candidate for each tile of a row

constexpr int targetOf(int candidate) { return kFirstTarget + kTargetStep * candidate; }

constexpr int candidatesBelow(int level) {
  return ceilDiv(std::max(level - kFirstTarget, 0), kTargetStep);
}

i64 jumpCost(int from, int to) {
  return kJumpCosts[std::min<std::size_t>(std::abs(from - to), kJumpCosts.size() - 1)];
}

int firstCheapest(const Costs& costs) {
  return static_cast<int>(std::ranges::min_element(costs) - costs.begin());
}

std::array<u8, 256> brighteningCurve() {
  std::array<u8, 256> curve;
  for (int luma = 0; luma < 256; ++luma) {
    const double power = std::pow(double{luma / 255.0f}, double{kHandedDownGamma});
    curve[luma] = truncateTo<u8>(static_cast<float>(power) * 255);
  }
  return curve;
}

// A vote costs `constant + slope * target` over a run of candidates, so a pixel only notes where
// its run begins or ends, and one sweep adds the runs up.
Costs regionCosts(ConstPlane<u8> bestExposedLuma, ConstPlane<i16> luminance, int candidates) {
  struct Line {
    i64 constant = 0;
    i64 slope = 0;
  };
  std::vector<Line> changes(candidates + 1);
  const auto changeAt = [&](int level) -> Line& {
    return changes[std::min(candidatesBelow(level), candidates)];
  };
  Line line;
  forEachSample(
      [&](int luma, int level) {
        if (luma < kBrightLumas.end) {
          const ClippingVote vote = luma < kBrightLumas.begin ? kOrdinaryVote : kBrightVote;
          if (level + vote.headroom <= kFirstTarget) return;
          line.constant += vote.cost;
          changeAt(level + vote.headroom).constant -= vote.cost;
        } else if (luma >= kBlownLuma) {
          Line& change = changeAt(level + kBlownHeadroom + 16 * (255 - luma) + 1);
          change.constant -= level + kBlownHeadroom;
          change.slope += 1;
        }
      },
      bestExposedLuma, luminance);

  Costs costs(candidates);
  for (int j = 0; j < candidates; ++j) {
    line.constant += changes[j].constant;
    line.slope += changes[j].slope;
    costs[j] = line.constant + line.slope * targetOf(j);
  }
  return costs;
}

// The candidates for a row of tiles with the least sum of the tiles' costs and the jumps between
// them. Ties go to the lower candidate in the last tile and to the higher one before it.
Choices cheapestPath(std::vector<Costs> costs) {
  const int tiles = static_cast<int>(costs.size());
  const int candidates = static_cast<int>(costs.front().size());
  std::vector<std::vector<int>> predecessors(tiles, std::vector<int>(candidates));
  for (int x = 1; x < tiles; ++x) {
    for (int j = 0; j < candidates; ++j) {
      i64 best = std::numeric_limits<i64>::max();
      for (int previous = 0; previous < candidates; ++previous) {
        const i64 cost = costs[x - 1][previous] + jumpCost(previous, j);
        if (cost > best) continue;
        best = cost;
        predecessors[x][j] = previous;
      }
      costs[x][j] += best;
    }
  }

  Choices path(tiles);
  path.back() = firstCheapest(costs.back());
  for (int x = tiles - 1; x > 0; --x) path[x - 1] = predecessors[x][path[x]];
  return path;
}

// `above` is empty for the top row.
Choices chooseRow(std::vector<Costs> costs, int global, const Choices& above) {
  for (int x = 0; x < std::ssize(costs); ++x) {
    for (int j = 0; j < std::ssize(costs[x]); ++j) {
      costs[x][j] += kStrayCost * std::abs(j - global);
      if (!above.empty()) costs[x][j] += jumpCost(above[x], j);
    }
  }
  return cheapestPath(std::move(costs));
}

}  // namespace

OwnedPlane<u8> buildBestExposedLuma(MemoryManager* memory,
                                    std::span<const ConstPlane<u8>> weightMaps,
                                    std::span<const ConstPlane<u8>> lumas,
                                    const std::optional<HandedDownRegions>& handedDown) {
  OwnedPlane<u8> bestExposed(memory, lumas.front().size(), 0);
  for (std::size_t k = 0; k < lumas.size(); ++k) {
    mapSamples(
        bestExposed,
        [](u8 weight, u8 luma, u8 earlier) { return weight >= kDominantWeight ? luma : earlier; },
        weightMaps[k], lumas[k], bestExposed);
  }
  if (handedDown) {
    forEachSample(
        [curve = brighteningCurve()](u8& out, u8 region, u8 luma) {
          if (region >= kDominantWeight) out = curve[luma];
        },
        bestExposed, handedDown->regions, handedDown->luma);
  }
  return bestExposed;
}

BrightnessTargets searchTargetBrightness(MemoryManager* memory, ConstPlane<u8> bestExposedLuma,
                                         ConstPlane<i16> luminance, int maxTarget, Size tile) {
  const int candidates = std::max(candidatesBelow(maxTarget), 1);
  const Size size = luminance.size();
  const Size grid{ceilDiv(size.width, tile.width), ceilDiv(size.height, tile.height)};
  const auto tileAt = [&](int x, int y) {
    return Rect{x * tile.width, y * tile.height, (x + 1) * tile.width, (y + 1) * tile.height}
        .intersected(Rect::of(size));
  };

  std::vector<std::vector<Costs>> tileCosts(grid.height);
  Costs total(candidates);
  for (int y = 0; y < grid.height; ++y) {
    for (int x = 0; x < grid.width; ++x) {
      const Rect rect = tileAt(x, y);
      tileCosts[y].push_back(
          regionCosts(bestExposedLuma.crop(rect), luminance.crop(rect), candidates));
      std::ranges::transform(total, tileCosts[y].back(), total.begin(), std::plus());
    }
  }
  const int global = firstCheapest(total);

  OwnedPlane<i32> local(memory, size);
  Choices row;
  for (int y = 0; y < grid.height; ++y) {
    row = chooseRow(std::move(tileCosts[y]), global, row);
    for (int x = 0; x < grid.width; ++x) fillPlane(local.crop(tileAt(x, y)), targetOf(row[x]));
  }
  return {targetOf(global), std::move(local)};
}

}  // namespace lowlux
