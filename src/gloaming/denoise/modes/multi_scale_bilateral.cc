/*
 * Denoises a plane from the coarsest pyramid level up. At each reduced level the finer picture
 * first takes the enlarged correction from below, is filtered, and yields a new correction for the
 * next level. The full size takes the last correction and is filtered only on request. Both entry
 * points run the same template and differ in where the strengths come from and how that request is
 * made.
 */
#include "gloaming/denoise/modes/multi_scale_bilateral.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/filters/range_filters.h"
#include "gloaming/denoise/resample/two_times.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

// A new plane: `level` with the next coarser level's correction, if there is one.
template <typename T>
OwnedPlane<T> correctedLevel(MemoryManager* memory, ConstPlane<T> level, ConstPlane<T> correction) {
  // True at the coarsest level, and at the full size when there is just one level.
  if (correction.empty()) return clonePlane(memory, level);
  OwnedPlane<T> corrected(memory, level.size());
  Upsample2xParallel<T>(correction, corrected);
  mapInParts(corrected, kCorrected<T>, level, corrected);
  return corrected;
}

template <typename T>
Result denoise(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, ConstPlane<u8> weightMap,
               std::span<const float> strengths, bool refineFinest) {
  if (!isPyramidJob(src.size(), dst.size(), std::ssize(strengths))) return kInvalidArgument;
  const int levels = levelsThatFit(src.size(), static_cast<int>(strengths.size()));
  const LowPassPyramid<T> original(memory, src, levels);
  const LowPassPyramid<u8> maps(memory, weightMap, levels);
  const auto filter = [&](int level, ConstPlane<T> noisy, Plane<T> filtered) {
    // A strength of 5 gives 5, 2.5, 1.25 and, instead of 0.625, 1. A level given 0 is therefore
    // still filtered, at 1.
    BlockRangeFilterLevel(noisy, filtered, maps[level], std::max(1.f, strengths[level]));
  };

  OwnedPlane<T> correction;
  for (int level = levels - 1; level > 0; --level) {
    const OwnedPlane<T> noisy = correctedLevel<T>(memory, original[level], correction);
    correction = OwnedPlane<T>(memory, noisy.size());
    filter(level, noisy, correction);
    // Measured against the original level and not against `noisy`, so that the coarser corrections
    // are passed on. With 100 in the original, 96 after a coarser correction and 95 after the
    // filter, the next level gets -5.
    mapInParts(correction, kCorrectionOf<T>, correction, original[level]);
  }
  // A plane of its own, so the filter can read neighbours while `dst`, perhaps the same as `src`,
  // is written.
  const OwnedPlane<T> corrected = correctedLevel<T>(memory, src, correction);
  if (refineFinest) {
    filter(0, corrected, dst);
  } else {
    copyPlane(corrected, dst);
  }
  return kOk;
}

}  // namespace

template <typename T>
Result MultiScaleBilateral(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst,
                           ConstPlane<u8> weightMap, int strength, bool refineFinest, int levels) {
  // Must come before first(levels), which is undefined for more than kMaxLevels; the check in
  // denoise would be too late.
  if (levels < 1 || levels > kMaxLevels) return kInvalidArgument;
  const float full = static_cast<float>(strength);
  const std::array<float, kMaxLevels> strengths{full, full / 2, full / 4, full / 8};
  return denoise(memory, src, dst, weightMap, std::span(strengths).first(levels), refineFinest);
}

// The template's body is in this source file, so other files can link only to the sample types
// listed here.
template Result MultiScaleBilateral(MemoryManager*, ConstPlane<u8>, Plane<u8>, ConstPlane<u8>, int,
                                    bool, int);
template Result MultiScaleBilateral(MemoryManager*, ConstPlane<u16>, Plane<u16>, ConstPlane<u8>,
                                    int, bool, int);

Result MultiScaleBilateralMainLevels8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                                      ConstPlane<u8> weightMap, std::span<const float> strengths) {
  // The arguments are evaluated before denoise can refuse an empty span, hence the test for one.
  return denoise(memory, src, dst, weightMap, strengths, !strengths.empty() && strengths[0] > 0);
}

}  // namespace lowlux::gloaming
