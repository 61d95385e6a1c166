/*
 * Denoises luma with a choice of filters around one shared walk. correctFromReducedLevels goes
 * from the coarsest level to the half size, hands each corrected level to a callback, and leaves
 * the source plus all corrections in its output; the callers then filter the full size themselves.
 * State passes between the levels in that order: ModeRun keeps the line findings of the last
 * level, and the weighted variant shares one RangeFilterWork. Neither the order nor the number of
 * callbacks can change without regard to that state.
 */
#include "gloaming/denoise/modes/pyramid_denoise.h"

#include "base/function_ref.h"
#include "gloaming/denoise/filters/line_filters.h"
#include "gloaming/denoise/filters/range_filters.h"
#include "gloaming/denoise/filters/range_kernel_filter.h"
#include "gloaming/denoise/resample/levels.h"

namespace lowlux::gloaming {
namespace {

// Filters a level that holds the coarser levels' corrections, or returns false to pass it over.
using LevelFilter = FunctionRef<bool(int level, const PaddedLevel& noisy, Plane<u8> filtered)>;

// `out`, which may be `src`, becomes `src` with the corrections of all reduced levels.
void correctFromReducedLevels(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> out, int levels,
                              LevelFilter filter) {
  const LowPassPyramid<u8> original = BuildLowPassPyramid(memory, src, levels);
  OwnedPlane<u8> correction;
  const auto correct = [&](int level, Plane<u8> corrected) {
    // No correction means the coarsest level, or that the next coarser one was passed over.
    if (correction.empty()) return copyPlane(original[level], corrected);
    addCoarseCorrection(correction, original[level], corrected);
  };
  for (int level = levels - 1; level > 0; --level) {
    PaddedLevel noisy(memory, original[level].size());
    correct(level, noisy.inner());
    noisy.fillFrame();
    // The old correction was used up by correct() above, so its plane can go.
    correction = OwnedPlane<u8>(memory, original[level].size());
    if (filter(level, noisy, correction)) {
      // The difference is from the original level, so it includes what the coarser levels had
      // changed.
      BandDetailOp(correction, original[level], correction);
    } else {
      // An empty plane makes the next finer level start again from its plain original.
      correction = {};
    }
  }
  // The only write to `out`, after the pyramid is no longer needed by other levels; the callback
  // never sees level 0.
  correct(0, out);
}

// The filter works on whole planes with their frames, in and out, so its result needs a padded
// plane before the inner part is copied to `dst`.
void filterDirectionally(MemoryManager* memory, const PaddedLevel& src, const PaddedLevel& guide,
                         Plane<u8> dst, float strength) {
  PaddedLevel filtered(memory, dst.size());
  DirectionalWeightFilter(src.whole(), guide.whole(), filtered.whole(), strength);
  copyPlane(filtered.inner(), dst);
}

// One call of PyramidDenoise.
struct ModeRun {
  MemoryManager* memory;
  PyramidMode mode;
  std::span<const float> strengths;
  bool halfSizeInherits;
  LowPassPyramid<u8> guide;  // empty where each level is its own guide
  LineFindings findings{};   // of the last level

  // The inheriting case is tested before the strength, so the half size is blended even when its
  // own strength is 0. It depends on level 2 having left its findings here just before.
  bool filterReduced(int level, const PaddedLevel& noisy, Plane<u8> filtered) {
    const float strength = strengths[level];
    if (level == 1 && halfSizeInherits) {
      findings = findings.enlarged(memory, filtered.size());
      findings.blend(noisy.inner(), filtered);
    } else if (!(strength > 0)) {
      // Without this the next finer level could be blended by findings from further down.
      findings = {};
      return false;
    } else if (mode == PyramidMode::kDirectional) {
      filterDirectionally(memory, noisy, noisy, filtered, strength);
    } else if (mode == PyramidMode::kRangeKernel) {
      RangeKernelFilter(memory, noisy.inner(), filtered, strength);
    } else {
      // The guide is empty only when no guide pyramid was wanted; then the corrected level serves
      // as its own guide.
      findings = guide[level].empty()
                     ? LineFindings(memory, noisy, noisy, strength)
                     : LineFindings(memory, noisy, {memory, guide[level]}, strength);
      findings.blend(noisy.inner(), filtered);
    }
    return true;
  }

  // Expects `work` to hold the corrected full size and filters it in place. For kLineBlend the
  // findings are by now those of the half size, and the strength only switches the step on: its
  // value is not used.
  void filterFullSize(Plane<u8> work) const {
    const float strength = strengths[0];
    switch (mode) {
      case PyramidMode::kLineBlend:
        return findings.enlarged(memory, work.size()).blend(work, work);
      case PyramidMode::kGuidedRange: {
        RangeFilterWork rangeWork(memory);
        return RangeWeightedLevelFilter5x5(rangeWork, work, work, {}, 10 * strength);
      }
      case PyramidMode::kGuidedDirectional:
        return filterDirectionally(memory, {memory, work}, {memory, guide[0]}, work, strength);
      case PyramidMode::kDirectional: {
        const PaddedLevel noisy(memory, work);
        return filterDirectionally(memory, noisy, noisy, work, strength);
      }
      case PyramidMode::kRangeKernel:
        return RangeKernelFilter(memory, work, work, strength);
    }
  }
};

}  // namespace

Result PyramidDenoise(MemoryManager* memory, ConstPlane<u8> src, ConstPlane<u8> guide,
                      Plane<u8> work, std::span<const float> strengths, int level1Variant,
                      PyramidMode mode) {
  constexpr int kInheritingVariant = 4;
  if (!isPyramidJob(src.size(), work.size(), std::ssize(strengths)) || guide.size() != src.size()) {
    return kInvalidArgument;
  }
  // The enum is unsigned, so one comparison finds every unknown mode. Wrong arguments are reported
  // before this.
  if (mode > PyramidMode::kRangeKernel) return kOk;

  const int levels = levelsThatFit(src.size(), static_cast<int>(strengths.size()));
  // Relies on the order of the enumerators: the three modes that blend lines come first.
  const bool blendsLines = mode <= PyramidMode::kGuidedDirectional;
  // kLineBlend compares addresses, so a copy of `src` counts as a separate guide. The two guided
  // modes use the guide even when it is `src`; the last two modes never do, and no pyramid is
  // built for them.
  const bool guidesItself = mode == PyramidMode::kLineBlend ? guide.data == src.data : !blendsLines;
  // Inheriting needs more than two levels, since the findings come from level 2.
  ModeRun run{
      .memory = memory,
      .mode = mode,
      .strengths = strengths,
      .halfSizeInherits = blendsLines && level1Variant == kInheritingVariant && levels > 2,
      .guide = BuildLowPassPyramid(memory, guidesItself ? ConstPlane<u8>() : guide, levels)};
  correctFromReducedLevels(memory, src, work, levels,
                           [&](int level, const PaddedLevel& noisy, Plane<u8> filtered) {
                             return run.filterReduced(level, noisy, filtered);
                           });
  if (strengths[0] > 0) run.filterFullSize(work);
  return kOk;
}

Result PyramidDenoiseWeighted(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                              ConstPlane<u8> weight, int window, std::span<const float> strengths) {
  if (!isPyramidJob(src.size(), dst.size(), std::ssize(strengths)) || window < 1 || window > 3) {
    return kInvalidArgument;
  }
  const int levels = levelsThatFit(src.size(), static_cast<int>(strengths.size()));
  const LowPassPyramid<u8> weights = BuildLowPassPyramid(memory, weight, levels);
  RangeFilterWork work(memory);
  const auto filter = [&](int level, const PaddedLevel& noisy, Plane<u8> filtered) {
    if (!(strengths[level] > 0)) {
      // Keeps the shared work in step with the levels although nothing is filtered here.
      work.nextLevel();
      return false;
    }
    RangeWeightedLevelFilter(work, noisy, filtered, weights[level], window, strengths[level]);
    return true;
  };

  // The corrected source goes to a padded plane first, so that the filter does not read what it
  // writes and has a frame. Without a full-size strength the corrections go straight to `dst`.
  if (strengths[0] > 0) {
    PaddedLevel noisy(memory, src.size());
    correctFromReducedLevels(memory, src, noisy.inner(), levels, filter);
    noisy.fillFrame();
    // The returned flag can be ignored, as the strength was found to be above 0.
    filter(0, noisy, dst);
  } else {
    correctFromReducedLevels(memory, src, dst, levels, filter);
  }
  return kOk;
}

}  // namespace lowlux::gloaming
