/*
 * Sharpens an 8-bit plane in place, in three stages that must keep their order. First a detail
 * plane is taken from each level of a low-pass pyramid, while the image is still unsharpened. Then
 * the details are cleaned, if a strength asks for it, by a range filter or by line findings. Last
 * they are added to the image through a limited gain, the finest first, because a coarse detail is
 * enlarged through the planes of the finer ones and overwrites them.
 */
#include "gloaming/denoise/modes/detail_boost.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/detail.h"
#include "gloaming/denoise/filters/line_filters.h"
#include "gloaming/denoise/filters/range_filters.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/enlarge.h"

namespace lowlux::gloaming {
namespace {

using Details = std::array<PaddedLevel, kMaxLevels>;

// In 16 bits, where the product wraps for gains above 255.
auto boostFormula(LevelBoost boost) {
  // The limit is in Q4, as the product of detail and gain is. A detail sample of 138 stands for
  // 10; a gain of 24 makes that 240, or 15 levels, and a limit of 8, held as 128, cuts it to 8.
  // The clamp keeps the limit at 4080 or less, which fits an i16.
  const LimitedChange<i16> changed{
      .limitQ4 = static_cast<i16>(16 * std::clamp(boost.limit, 0, 255)), .top = Depth<u8>::kTop};
  return [changed, gain = static_cast<i16>(boost.gain)](i16 sample, i16 detail) {
    return changed(sample, static_cast<i16>((detail - kNoDetail) * gain));
  };
}

PaddedLevel detailOf(MemoryManager* memory, ConstPlane<u8> level) {
  PaddedLevel detail(memory, level.size());
  DetailLayer14641Parallel(level, detail.inner());
  // The frame comes last, once the inner samples are final, for the filters that read beyond the
  // edges.
  detail.fillFrame();
  return detail;
}

// A strength of 20 becomes 20, 10, 5 and 2 from the full size down. One of 3 is 0 from level 2 on,
// and such details stay as they are. As the shift reaches 0 at the coarse end first, skipped
// levels come before all filtered ones.
void cleanByRange(MemoryManager* memory, std::span<PaddedLevel> details, int strength) {
  constexpr int kWindow = 2;
  RangeFilterWork work(memory);
  for (int level = static_cast<int>(details.size()) - 1; level >= 0; --level) {
    if (strength >> level == 0) continue;
    PaddedLevel cleaned(memory, details[level].inner().size());
    RangeWeightedLevelFilter(work, details[level], cleaned.inner(), {}, kWindow,
                             static_cast<float>(strength >> level));
    // The new frame is left unfilled, since only inner() is read from here on.
    details[level] = std::move(cleaned);
  }
}

// Lines are looked for at one level: the quarter size when there are three, else the half size.
// What is found there cleans the half and the full size.
void cleanByLines(MemoryManager* memory, const LowPassPyramid<u8>& pyramid,
                  std::span<PaddedLevel> details, int strength) {
  if (details.size() < 2) return;
  const int searched = details.size() == 3 ? 2 : 1;
  LineFindings findings(memory, details[searched], {memory, pyramid[searched]},
                        static_cast<float>(strength * 0.2));
  // The half size must come first, as the full size enlarges its findings. With three levels the
  // findings are enlarged twice, with two or four only once. Details coarser than the half size
  // are not blended.
  for (const int level : {1, 0}) {
    const Plane<u8> detail = details[level].inner();
    if (level != searched) findings = findings.enlarged(memory, detail.size());
    findings.blend(detail, detail);
  }
}

// Uses up the finer levels' details, which have been added by then.
void addCoarseDetail(Details& details, int level, LevelBoost boost, Plane<u8> image) {
  // Level 3 goes through the planes of levels 2 and 1; level 1 skips this loop. The last doubling
  // is done row by row while adding, so no full-size plane is needed.
  for (; level > 1; --level) PyramidExpand(details[level].inner(), details[level - 1].inner());
  const Plane<u8> half = details[1].inner();
  forRows({0, image.height}, [&](int y) {
    combineWithMidpoints(coarseRowsOf<u8>(y, half), half.width, image.row(y), image.row(y),
                         image.width, boostFormula(boost));
  });
}

}  // namespace

Result PyramidDetailBoost(MemoryManager* memory, Plane<u8> image,
                          std::span<const LevelBoost> levels, int rangeStrength, DetailPath path) {
  if (!isPyramidJob(image.size(), image.size(), std::ssize(levels))) return kInvalidArgument;
  if (path != DetailPath::kRange && path != DetailPath::kWeight) return kOk;

  const int count = levelsThatFit(image.size(), static_cast<int>(levels.size()));
  const LowPassPyramid<u8> pyramid = BuildLowPassPyramid(memory, image, count);
  Details details;
  // All details must exist before the first one is added, or sharpening would feed on itself.
  for (int level = 0; level < count; ++level) details[level] = detailOf(memory, pyramid[level]);

  const std::span<PaddedLevel> made = std::span(details).first(count);
  if (rangeStrength > 0 && path == DetailPath::kRange) {
    cleanByRange(memory, made, rangeStrength);
  } else if (rangeStrength > 0) {
    cleanByLines(memory, pyramid, made, rangeStrength);
  }

  ScaledDetailAddBack(image, details[0].inner(), image, levels[0]);
  for (int level = 1; level < count; ++level) {
    addCoarseDetail(details, level, levels[level], image);
  }
  return kOk;
}

void DetailLayer14641Parallel(ConstPlane<u8> src, Plane<u8> detail) {
  // The mean of a row needs source rows above and below it, so writing over `src` would spoil the
  // input of other rows.
  forRows({0, src.height},
          [&](int y) { binomialDetailRow(src, y, detail.row(y), detail.row(y), kDetailByte); });
}

void ScaledDetailAddBack(ConstPlane<u8> base, ConstPlane<u8> detail, Plane<u8> out,
                         LevelBoost boost) {
  mapInParts(out, boostFormula(boost), base, detail);
}

}  // namespace lowlux::gloaming
