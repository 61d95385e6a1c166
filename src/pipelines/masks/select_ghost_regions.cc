/*
 * Decides which frame fills each pixel where ghost masks are set. The masks are merged and
 * labelled into regions, kept as row runs so that sums and fills walk them directly. A per-pixel
 * choice by exposure is made once for the whole scene; each region then weighs its summed fill
 * cost against that of one frame for the whole region. Pixels outside the regions keep kNoOwner.
 */
#include "pipelines/masks/select_ghost_regions.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "imagelib/masks/components.h"
#include "kernels/mask_ops.h"

namespace lowlux {
namespace {

// Samples of one row that belong to one region.
struct Run {
  int y;
  Range columns;
};
using Region = std::vector<Run>;

// Needs at least one mask, and all of one size. Runs come out top down and, within a row, left to
// right.
std::vector<Region> findRegions(MemoryManager* memory, std::span<const OwnedPlane<u8>> masks) {
  OwnedPlane<u8> all(memory, masks.front().size(), 0);
  for (const OwnedPlane<u8>& mask : masks) addMask(all, mask);
  const wicken::ComponentSet components = wicken::componentsLabel(memory, all, {});

  std::vector<Region> regions(components.records.size());
  for (int y = 0; y < all.height; ++y) {
    const i16* labels = components.labels.row(y);
    for (int begin = 0, end = 0; begin < all.width; begin = end) {
      while (end < all.width && labels[end] == labels[begin]) ++end;
      // Label 0 is the background; label n goes to regions[n - 1].
      if (labels[begin] != 0) regions[labels[begin] - 1].push_back({y, {begin, end}});
    }
  }
  return regions;
}

int sumOver(const Region& region, ConstPlane<u8> plane) {
  int sum = 0;
  for (const auto& [y, columns] : region) {
    sum = std::accumulate(plane.row(y) + columns.begin, plane.row(y) + columns.end, sum);
  }
  return sum;
}

// For each pixel the best-exposed frame that has no ghost there, and its fill cost. Of equals the
// brighter is chosen.
struct PixelChoice {
  OwnedPlane<u8> frame, fillCost;
};

PixelChoice choosePerPixel(const GhostScene& scene, std::span<const OwnedPlane<u8>> ghostMasks) {
  // With a well-exposed range of 50 to 200, a peak of 30 gives 20, and a peak of 230 gives 2 * 30
  // / 3 = 20. The doubled excess fits a byte only while wellExposedTo is at least 128. A ghost of
  // 255 turns any error into 255, the worst.
  const auto exposureError = [from = static_cast<u8>(scene.traits.wellExposedFrom),
                              to = static_cast<u8>(scene.traits.wellExposedTo)](u8 peak, u8 ghost) {
    const u8 under = from - std::min(peak, from), over = std::max(peak, to) - to;
    return (under + static_cast<u8>(2 * over) / 3) | ghost;
  };
  // The <= hands a tie to the later frame, so the rule about equals rests on brightness rising
  // with the index.
  const auto ifBest = [](u8 error, u8 lowest, u8 candidate, u8 previous) {
    return error <= lowest ? candidate : previous;
  };
  PixelChoice choice{{scene.memory, scene.size(), 0}, {scene.memory, scene.size(), 0}};
  // Starting at the worst error makes every pixel accept frame 0, whatever its error.
  OwnedPlane<u8> errors(scene.memory, scene.size()), lowest(scene.memory, scene.size(), 255);
  for (u8 k = 0; k < scene.frameCount(); ++k) {
    const auto frameIfBest = [=](u8 error, u8 least, u8 previous) {
      return ifBest(error, least, k, previous);
    };
    mapSamples(errors, exposureError, scene.frames[k].peak, ghostMasks[k]);
    mapSamples(choice.frame, frameIfBest, errors, lowest, choice.frame);
    mapSamples(choice.fillCost, ifBest, errors, lowest, scene.frames[k].fillCost, choice.fillCost);
    // With the error as candidate this keeps the minimum. Errors of 20, 5 and 5 choose frames 0, 1
    // and then 2, and leave 5.
    mapSamples(lowest, ifBest, errors, lowest, errors, lowest);
  }
  return choice;
}

struct Filling {
  int frame, cost;
};

// The frame that fills the whole region at the lowest cost; of equals the brighter.
Filling cheapestFrame(const GhostScene& scene, const Region& region) {
  // The ghost masks play no part here: a region taken from one frame shows a moving thing only
  // once.
  Filling best{0, sumOver(region, scene.frames[0].fillCost)};
  for (int k = 1; k < scene.frameCount(); ++k) {
    const int cost = sumOver(region, scene.frames[k].fillCost);
    if (cost <= best.cost) best = {k, cost};
  }
  return best;
}

}  // namespace

GhostRegions selectGhostRegions(const GhostScene& scene,
                                std::span<const OwnedPlane<u8>> ghostMasks) {
  GhostRegions result{{scene.memory, scene.size(), kNoOwner}};
  const PixelChoice perPixel = choosePerPixel(scene, ghostMasks);
  for (const Region& region : findRegions(scene.memory, ghostMasks)) {
    const Filling whole = cheapestFrame(scene, region);
    // On equal costs the per-pixel choice stays.
    const bool fillWhole = whole.cost < sumOver(region, perPixel.fillCost);
    for (const auto& [y, columns] : region) {
      u8* owner = &result.owner.at(columns.begin, y);
      if (fillWhole) {
        std::fill_n(owner, columns.size(), whole.frame);
      } else {
        std::copy_n(&perPixel.frame.at(columns.begin, y), columns.size(), owner);
      }
    }
    // Added even where the per-pixel choice won, so the total can exceed the cost of the owners
    // written.
    result.cost += whole.cost;
  }
  return result;
}

}  // namespace lowlux
