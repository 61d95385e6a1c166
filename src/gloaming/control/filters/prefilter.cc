/*
 * Runs medians over the luma of all frames and then over their chroma, and leaves the results in
 * the frames. PrefilterFrames takes the depth from the first frame and checks each stage's choice
 * just before running it, so a bad chroma choice is reported after luma has been filtered. Luma
 * passes through one working image that the frames share, while chroma is filtered where it lies
 * or in a halved copy.
 */
#include "gloaming/control/filters/prefilter.h"

#include "gloaming/control/filters/cross_medians.h"
#include "gloaming/control/filters/mask_blend.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/filters/local_filters.h"
#include "gloaming/denoise/resample/block_resample.h"

namespace lowlux::gloaming {
namespace {

// Counts only together with size 3; at size 5 both kinds use the cross.
constexpr int kSquareMedian = 0;

template <typename T>
struct Filters;

template <>
struct Filters<u8> {
  static constexpr auto cross3 = CrossMedian3Parallel8;
  static constexpr auto cross5 = CrossMedian5Parallel8;
  static constexpr auto halvePairs = BoxDownscaleParallel;
  static constexpr auto doublePairs = UpscaleBackParallel;
};

template <>
struct Filters<u16> {
  static constexpr auto cross3 = CrossMedian3Parallel10;
  static constexpr auto cross5 = CrossMedian5Parallel10;
  static constexpr auto halvePairs = BoxDownscaleParallelB;
  static constexpr auto doublePairs = UpscaleBackParallelB;
};

// Sizes other than 3 get the cross of 5, so isChoice must have passed the size first.
template <typename T>
auto crossMedianOfSize(int size) {
  return size == 3 ? Filters<T>::cross3 : Filters<T>::cross5;
}

bool isChoice(int variant, int size) {
  return (variant == 0 || variant == 1) && (size == 3 || size == 5);
}

template <typename T>
void filterLuma(MemoryManager* memory, GloamingFrameList frames, const GloamingParams& params,
                ConstPlane<u8> guideMask) {
  OwnedPlane<u8> keptDetail;
  // The mask is scaled once for all frames, a strength of 5 by 0.5. Without a mask or a strength,
  // and in 10 bits, keptDetail stays empty and the filtered luma replaces the old one entirely.
  if (sizeof(T) == 1 && !guideMask.empty() && params.prefilterBlendStrength > 0) {
    keptDetail = OwnedPlane<u8>(memory, guideMask.size());
    MaskScaleByFactor(guideMask, keptDetail,
                      static_cast<float>(params.prefilterBlendStrength) / 10);
  }
  // One image serves every frame, so all must have the size and format of the first.
  Image work = makeImage(memory, sizeOf(frames.front()), frames.front().u32Format);
  const Plane<T> filtered = planeOf<T>(work.record, 0);
  for (ImageRecord frame : frames) {
    const Plane<T> luma = planeOf<T>(frame, 0);
    if (params.prefilterSizeY == 3 && params.prefilterKind == kSquareMedian) {
      Median3x3Parallel(memory, luma, filtered);
    } else {
      crossMedianOfSize<T>(params.prefilterSizeY)(memory, luma, filtered, 1);
    }
    if (keptDetail.empty()) {
      copyPlane(filtered, luma);
    } else {
      // The frame is the second image, so a high weight keeps its unfiltered luma. Chroma must
      // stay out of the blend, as the working image never receives any.
      MaskBlend8(work.record, frame, keptDetail, frame, {.luma = true});
    }
  }
}

template <typename T>
void filterChroma(MemoryManager* memory, GloamingFrameList frames, const GloamingParams& params) {
  const auto median = crossMedianOfSize<T>(params.prefilterSizeUV);
  for (ImageRecord frame : frames) {
    const Plane<T> pairs = planeOf<T>(frame, 1);
    if (!params.prefilterDownscaleUV) {
      median(memory, pairs, pairs, 2);
      continue;
    }
    // A frame of 1920 x 1080 has a quarter of 480 x 270, so its halved pairs take 960 x 270
    // samples.
    const Size quarter = quarterOf(sizeOf(frame));
    if (quarter.area() == 0) continue;
    OwnedPlane<T> halved(memory, {2 * quarter.width, quarter.height});
    Filters<T>::halvePairs(pairs, halved);
    median(memory, halved, halved, 2);
    Filters<T>::doublePairs(halved, pairs);
  }
}

}  // namespace

Result PrefilterFrames(MemoryManager* memory, GloamingFrameList frames,
                       const GloamingParams& params, ConstPlane<u8> guideMask) {
  const bool isDeep = isP010(frames.front().u32Format);
  if (params.prefilterSizeY > 1) {
    if (!isChoice(params.prefilterKind, params.prefilterSizeY)) return kInvalidArgument;
    (isDeep ? filterLuma<u16> : filterLuma<u8>)(memory, frames, params, guideMask);
  }
  if (params.prefilterSizeUV > 1) {
    // The downscale flag stands in for the variant here, so it has to be 0 or 1. Sizes of 1 or
    // less skip the stage, while 2 and 4 are refused.
    if (!isChoice(params.prefilterDownscaleUV, params.prefilterSizeUV)) return kInvalidArgument;
    (isDeep ? filterChroma<u16> : filterChroma<u8>)(memory, frames, params);
  }
  return kOk;
}

}  // namespace lowlux::gloaming
