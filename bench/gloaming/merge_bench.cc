// The denoising engine on the brightest frames of a burst, beside copying the burst once.

#include <cstdlib>
#include <vector>

#include "api/tuning.h"
#include "base/memory/arena.h"
#include "gloaming/control/engine.h"
#include "gloaming/control/ghosts/ghost_maps.h"
#include "gloaming/control/merge/warp_merge.h"
#include "gloaming/control/motion/align_frames.h"
#include "harness.h"
#include "simulation/camera.h"
#include "threadpool/row_bands.h"

namespace lowlux::bench {
namespace {

using namespace gloaming;

constexpr std::size_t kPoolSize = 300 << 20;
constexpr int kIso = 1600;
constexpr int kDarkRegion = 1;  // the background of a person's mask

void require(Result result) {
  if (result != kOk) std::abort();
}

struct Group {
  // All the frames have the same EV, so they form one group of equal exposure.
  explicit Group(int count)
      : shots(simulation::shootBurst(simulation::nightScene(kFullSize.width, kFullSize.height),
                                     std::vector<float>(count, 6), kIso)) {
    // The records point into the pixels of `shots`, which must therefore live as long as they are
    // used.
    for (simulation::Frame& shot : shots) frames.push_back(shot.record());
  }

  std::vector<simulation::Frame> shots;
  std::vector<ImageRecord> frames;
};

GloamingParams usualParams() {
  const CoreParams tuning = GetDefaultTuning(kIso, 1, 2, 0).params;
  GloamingParams params = GloamingGetDefaultParam();
  GloamingSetRefIndex(params, 0);
  GloamingSetAlignMode(params, kAlignBatch);
  GloamingSetDenoiseLevel(params, tuning.lDenoiseLevel);
  GloamingSetRefineStrength(params, tuning.lRefineStrength);
  GloamingSetRefineRadius(params, tuning.lRefineRadius);
  return params;
}

// A person in the middle, with a soft outline.
OwnedPlane<u8> personMask() {
  OwnedPlane<u8> mask(nullptr, kFullSize);
  for (int y = 0; y < mask.height; ++y) {
    for (int x = 0; x < mask.width; ++x) {
      // The value rises by 24 for each pixel inwards from the outline, which lies 600 pixels to
      // either side of the middle and at row 800. Ten pixels in gives 240, eleven give 264,
      // clamped to 255; outside, negative values become 0.
      mask.at(x, y) = clampTo<u8>(24 * std::min(600 - std::abs(x - mask.width / 2), y - 800));
    }
  }
  return mask;
}

void mergeGroup(MemoryManager* pool, const Group& group, Plane<u8> mask, ImageRecord* output) {
  // The engine lives for one call, so its making and release are part of the measured time.
  GloamingHandle engine;
  require(GloamingCreate(pool, engine));
  // The scene must be checked before the frames are processed. An empty mask skips this step.
  if (!mask.empty()) require(GloamingCheckScene(*engine, grayImageOf(mask), kDarkRegion));
  GloamingParams params = usualParams();
  require(GloamingProcess(*engine, params, group.frames, output));
}

void reportSteps(const Group& group, ImageRecord output, const Timing& copy) {
  GloamingHandle engine;
  require(GloamingCreate(memory(), engine));
  const Burst burst{group.frames};
  const GloamingParams params = usualParams();
  const GhostCriteria criteria{LevelTables(45, kQuarterSizeWindowArea),
                               ghostPrefilterFor(params.refineStrength, params.refineRadius)};
  // The ghost and merge calls below get no engine, so its threads are lent to them for the rest of
  // the function.
  const LentPool lent(engine->pool);
  Alignment alignment;
  std::vector<OwnedPlane<u8>> maps;
  for (int i = 0; i < burst.count(); ++i) maps.emplace_back(memory(), quarterOf(kFullSize));

  const auto align = [&] { require(AlignFrames(*engine, burst, {}, params, alignment)); };
  const auto findGhosts = [&] {
    GhostMapsPerFrame(memory(), burst, alignment.grids, criteria, maps);
  };
  const auto merge = [&] { WarpMerge8(burst, maps, alignment.grids, output); };
  // The order matters: aligning fills the grids that both later steps read, and the second step
  // fills the maps for the merge.
  report(measure("  alignment", align), copy);
  report(measure("  ghost maps", findGhosts), copy);
  report(measure("  warp and merge", merge), copy);
}

BENCHMARK(mergeOfFourFrames) {
  const Group group(4);
  std::vector<simulation::Frame> copies = group.shots, moreCopies = group.shots;
  // Two assignments of four frames each make up the eight.
  const Timing copy =
      measure("copying 8 frames", [&] { copies = group.shots, moreCopies = copies; });
  // The merge writes into a copy, so the group's frames stay the same for each run. The record is
  // taken only after the timing, which assigns to `copies`.
  ImageRecord output = copies[0].record();
  OwnedPlane<u8> mask = personMask();
  report(measure("align and merge 4 frames", [&] { mergeGroup(memory(), group, {}, &output); }),
         copy, 8);
  reportSteps(group, output, copy);
  report(measure("the same with a scene mask", [&] { mergeGroup(memory(), group, mask, &output); }),
         copy);
}

BENCHMARK(memoryOfTwelveFrames) {
  const Group group(kGloamingMaxFrames);
  OwnedPlane<u8> mask = personMask();
  // Allocated before heapPeakOf starts, so these 300 MB don't count as heap use of the merge.
  Buffer<std::byte> block(nullptr, kPoolSize);
  Arena pool(block);
  const std::size_t heap = heapPeakOf([&] { mergeGroup(&pool, group, mask, nullptr); });
  std::fprintf(table(), "12 frames with a scene mask: %zu MB of pool and %zu of heap; goal 300\n",
               pool.peakBytes() >> 20, heap >> 20);
}

}  // namespace
}  // namespace lowlux::bench
