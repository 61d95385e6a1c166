/*
 * Smooths chroma wherever a small colour picture of the same image shows no edge. Luma and chroma
 * are reduced to one grid and joined into a BGR guide, under which each member of the chroma pairs
 * is filtered before the pairs are scaled back up. The guide has to be made before the filter
 * overwrites the pairs. The destination is written last, so it can be the source and stays as it
 * was after a failure.
 */
#include "gloaming/denoise/modes/chroma_guided.h"

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/guided/guided_filter.h"
#include "gloaming/denoise/resample/binomial_reduce.h"
#include "gloaming/denoise/resample/block_resample.h"
#include "kernels/colour.h"

namespace lowlux::gloaming {
namespace {

constexpr int kSubsample = 2;

// 0.001, 0.003 and 0.005 times 255 squared.
float epsFor(int strength) {
  // Samples run from 0 to 255 and eps is weighed against their variance, hence the square.
  return strength <= 15 ? 65.025f : strength <= 18 ? 195.075f : 325.125f;
}

// Each member of the pairs by itself, in place.
Result filterPairs(MemoryManager* memory, const ImageRecord& guide,
                   const GuidedFilterParams& params, Plane<u8> pairs) {
  GuidedFilterContext filter{.memory = memory, .mode = GuidedFilterMode::kSubsampled};
  // One prepared context serves both runs, so the guide is handled only once. kOk counts as false,
  // so only a failure returns here.
  if (const Result result = GuidedFilterPrepare(filter, guide, params, 1)) return result;

  OwnedPlane<u8> first(memory, sizeOf(guide));
  OwnedPlane<u8> second(memory, sizeOf(guide));
  splitPairs(pairs, first, second);
  // Each run has its own result, since the two may overlap in time. The pairs are overwritten only
  // once both are kOk.
  Result ofFirst = kOk, ofSecond = kOk;
  const auto run = [&](ImageRecord member) { return GuidedFilterRun(filter, member, member); };
  runTogether([&] { ofFirst = run(grayImageOf(first)); },
              [&] { ofSecond = run(grayImageOf(second)); });
  if (ofFirst || ofSecond) return ofFirst ? ofFirst : ofSecond;
  mergePairs(first, second, pairs);
  return kOk;
}

}  // namespace

Result ChromaDenoiseGuided(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                           int window, int strength) {
  const Size quarter = quarterOf(sizeOf(src));
  if (std::min(quarter.width, quarter.height) < kSubsample || sizeOf(dst) != sizeOf(src)) {
    return kInvalidArgument;
  }
  OwnedPlane<u8> luma(memory, quarter);
  OwnedPlane<u8> pairs(memory, {2 * quarter.width, quarter.height});
  Image guide = makeImage(memory, quarter, kBgr24);
  // Chroma in NV12 and NV21 already has half the luma's width and height, so halving it reaches
  // the grid that the luma reaches by quartering.
  Reduce4xParallel(lumaOf(src), luma);
  Reduce2xParallelB(chromaOf(src), pairs);
  // NV12's pairs are read as V, U too: of the guide only the edges matter.
  if (const Result result = YuvToBgrParallel(luma, pairs, guide.record)) return result;

  const GuidedFilterParams params{window / 2 + 1, epsFor(strength), kSubsample};
  if (const Result result = filterPairs(memory, guide.record, params, pairs)) return result;
  UpscaleBackParallel(pairs, chromaOf(dst));
  return kOk;
}

Result YuvToBgrParallel(ConstPlane<u8> luma, ConstPlane<u8> pairs, ImageRecord guide) {
  if (!luma.data || !pairs.data || !guide.ppu8Plane[0] || guide.u32Format != kBgr24) {
    return kInvalidArgument;
  }
  const Plane<u8> pixels = planeOf(guide, 0);
  forRows({0, pixels.height}, [&](int y) {
    const u8* lumaRow = luma.row(y);
    const u8* vu = pairs.row(y);
    u8* bgr = pixels.row(y);
    const int width = guide.i32Width;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      // For x = 3, V is byte 6 and U byte 7 of the pairs, and the pixel fills bytes 9 to 11.
      const Rgb colour = yuvToRgbQ15(lumaRow[x], vu[2 * x + 1], vu[2 * x]).clamped(255);
      bgr[3 * x] = static_cast<u8>(colour.b);
      bgr[3 * x + 1] = static_cast<u8>(colour.g);
      bgr[3 * x + 2] = static_cast<u8>(colour.r);
    }
  });
  return kOk;
}

}  // namespace lowlux::gloaming
