/*
 * Filters only the coarsest of three pyramid levels and carries the change, not the filtered
 * picture, up to the full size. The change is held in bytes around kNoChange, doubled twice, and
 * merged with the source in one last pass. That pass is the first write to the output, after every
 * step that can fail. The 10-bit entry runs the 8-bit one in place on a byte copy and scales the
 * result.
 */
#include "gloaming/denoise/modes/luma_multi_scale.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/guided/guided_filter.h"
#include "gloaming/denoise/resample/levels.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

constexpr int kSmallestSide = 8;

// What a guided filter, guided by the plane itself, changes in it.
Result findCorrection(MemoryManager* memory, ConstPlane<u8> plane, Plane<u8> correction,
                      float strength) {
  constexpr double kEpsPerStrength = 0.4064025;
  const GuidedFilterParams params{
      .radius = 3, .eps = static_cast<float>(strength * kEpsPerStrength), .subsample = 2};
  GuidedFilterContext filter{.memory = memory, .mode = GuidedFilterMode::kSubsampled};
  // A view of `correction`, which serves as guide, input and output at once. `plane` stays
  // unfiltered for the difference taken at the end.
  const ImageRecord image = grayImageOf(correction);
  copyPlane(plane, correction);
  if (const Result result = GuidedFilterPrepare(filter, image, params, 1)) return result;
  if (const Result result = GuidedFilterRun(filter, image, image)) return result;
  BandDetailOp(correction, plane, correction);
  return kOk;
}

// An odd sample moves by one level less.
constexpr auto kMerged = [](int sample, int correction) {
  const int change = correction - Depth<u8>::kNoChange;
  // A sample of 101 with a change of 5 becomes 105, and with -5 it becomes 97. A change of 1
  // leaves it at 101, and the sign of 0 keeps it there when nothing changed.
  const int sign = (change > 0) - (change < 0);
  return Depth<u8>::clamp(sample + change - sign * (sample & 1));
};

bool isFitJob(Size src, Size dst) {
  return src == dst && std::min(src.width, src.height) >= kSmallestSide;
}

}  // namespace

Result LumaDenoiseMultiScale8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                              float strength) {
  if (!isFitJob(src.size(), dst.size())) return kInvalidArgument;
  const LowPassPyramid<u8> pyramid = BuildLowPassPyramid(memory, src, 3);
  OwnedPlane<u8> correction(memory, pyramid[2].size());
  if (const Result result = findCorrection(memory, pyramid[2], correction, strength)) {
    return result;
  }
  for (const int level : {1, 0}) {
    OwnedPlane<u8> finer(memory, pyramid[level].size());
    PyramidExpand(correction, finer);
    correction = std::move(finer);
  }
  // Reads and writes the same position only, which is why `dst` may be `src`.
  mapInParts(dst, kMerged, src, correction);
  return kOk;
}

Result LumaDenoiseMultiScale10(MemoryManager* memory, ConstPlane<u16> src, Plane<u16> dst,
                               float strength) {
  if (!isFitJob(src.size(), dst.size())) return kInvalidArgument;
  OwnedPlane<u8> bytes(memory, src.size());
  mapInParts(bytes, kWordInByte, asSigned(src));
  if (const Result result = LumaDenoiseMultiScale8(memory, bytes, bytes, strength)) {
    return result;
  }
  // A byte of 255 becomes 1020, the highest result.
  mapInParts(
      dst, [](u8 byte) { return 4 * byte; }, bytes);
  return kOk;
}

}  // namespace lowlux::gloaming
