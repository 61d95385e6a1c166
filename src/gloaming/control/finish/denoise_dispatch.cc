/*
 * Turns the modes and strengths of the parameters into the call of one denoiser or sharpener, with
 * the arguments that it expects. GloamingDenoiseDispatch handles luma and then chroma, choosing
 * the functions by the image's depth, and stops at the first failure. Some paths translate the
 * strength through the tables, others pass it on directly or scaled. Sharpening has an entry of
 * its own, LumaPostDenoiseDispatch, which must be called separately. Nothing is kept between
 * calls; working planes and weight maps last for one call.
 */
#include "gloaming/control/finish/denoise_dispatch.h"

#include <array>

#include "gloaming/control/finish/luma_weight_map.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/modes/chroma_guided.h"
#include "gloaming/denoise/modes/chroma_quarter.h"
#include "gloaming/denoise/modes/coring_sharpen.h"
#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/denoise/modes/luma_multi_scale.h"
#include "gloaming/denoise/modes/multi_scale_bilateral.h"
#include "gloaming/denoise/modes/pyramid_denoise.h"

namespace lowlux::gloaming {
namespace {

constexpr int kLevels = 4;
constexpr int kDetailCleaningStrength = 50;

// At the strengths 0, 2, 4 ... 20.
using StrengthTable = std::array<int, 11>;
constexpr StrengthTable kLumaStrengths = {0, 1, 2, 3, 5, 10, 15, 20, 30, 50, 70};
constexpr StrengthTable kChromaStrengths = {0, 5, 5, 10, 15, 15, 20, 25, 30, 50, 70};
constexpr StrengthTable kChromaWindows = {0, 7, 9, 11, 13, 15, 19, 21, 25, 27, 29};

// Odd strengths lie halfway between their neighbours.
float valueAt(const StrengthTable& table, int strength) {
  // The upper limit keeps the index inside the table. Nothing guards against negative strengths
  // here, so callers return early below 1. For luma, strength 7 averages entries 3 and 4, (3 + 5)
  // / 2 = 4; an even strength reads one entry twice.
  strength = std::min(strength, 20);
  return static_cast<float>(table[strength / 2] + table[(strength + 1) / 2]) / 2;
}

int chromaWindowAt(int strength) {
  // At strength 3 the table gives 8, halfway between 7 and 9, and the added 1 makes it 9, the same
  // as at strength 4.
  return truncateTo<int>(valueAt(kChromaWindows, strength)) + strength % 2;
}

Result denoiseByRange(MemoryManager* memory, const GloamingParams& params, ImageRecord image) {
  const float v = valueAt(kLumaStrengths, params.lumaDenoiseStrength);
  // Strength 14 gives v = 20 and so 20, 10, 5 and 2.5; with the finest level off, the first
  // becomes 0 and the rest stay.
  const float strengths[kLevels] = {params.denoiseFinestLevel ? v : 0, v / 2, v / 4, v / 8};
  const bool isUneven = params.darkRegionBoost > 0 || params.cornerWeightRamp > 0;
  // The map is built only when a setting asks for uneven weights; otherwise the denoiser gets an
  // empty plane.
  const OwnedPlane<u8> weights =
      isUneven ? makeLumaWeightMap(memory, params, image) : OwnedPlane<u8>();
  return PyramidDenoiseWeighted(memory, lumaOf(image), lumaOf(image), weights, 1, strengths);
}

Result denoiseByLineBlend(MemoryManager* memory, const GloamingParams& params, Plane<u8> luma) {
  const float s = static_cast<float>(params.lumaDenoiseStrength);
  // The strength is used as it is, without the table: 12 gives 12, 12, 6 and 3.
  const float strengths[kLevels] = {params.denoiseFinestLevel ? s : 0, s, s / 2, s / 4};
  OwnedPlane<u8> work(memory, luma.size());
  const Result result =
      PyramidDenoise(memory, luma, luma, work, strengths, 2, PyramidMode::kLineBlend);
  // The result arrives in the working plane, and is copied back only after success.
  if (result == kOk) copyPlane(work, luma);
  return result;
}

Result denoiseEachChannel(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                          int strength) {
  const Size size{src.i32Width / 2, src.i32Height / 2};
  OwnedPlane<u8> first(memory, size), second(memory, size);
  GloamingImageSplitUV(src, first, second, 1);
  for (const Plane<u8> channel : {first.view(), second.view()}) {
    if (const Result failure =
            MultiScaleBilateral8(memory, channel, channel, {}, strength, false, kLevels)) {
      return failure;
    }
  }
  // `dst` is written only once both channels have succeeded, so a failed filter leaves it as it
  // was, and it may be the same image as `src`.
  GloamingImageMergeUV(first, second, dst, 1);
  return kOk;
}

template <typename T>
Result sharpen(MemoryManager* memory, const GloamingParams& params, Plane<T> luma) {
  const int mode = params.lumaPostDenoiseMode;
  const int strength = params.lumaPostDenoiseStrength;
  if (mode == kSharpenAgainstMean) {
    // Level 2 gets sigma 7 and cap 7, level 4 gets 7 and 10, and level 6 gets 5 and 10.
    const Coring coring{.gain = 6 * strength,
                        .window = 6,
                        .sigma = params.denoiseLevel < 6 ? 7 : 5,
                        .cap = params.denoiseLevel < 3 ? 7 : 10};
    // The sharpener writes into luma, so it reads from a copy that keeps the unsharpened samples.
    const OwnedPlane<T> source = clonePlane(memory, luma);
    return LumaCoringSharpen<T>(memory, source, luma, coring, {});
  }
  if (mode == kSharpenAgainstMedian || mode == kSharpenAgainstMedianStepped) {
    return LumaMedianBoxSharpen<T>(memory, luma, mode, strength);
  }
  // Compiled for bytes only; in 10 bits the two-scale modes fall through to kOk and change
  // nothing.
  if constexpr (std::is_same_v<T, u8>) {
    if (mode == kSharpenTwoScales || mode == kSharpenTwoScalesCleaned) {
      // Strength 5 gives the gains 10 and 5.
      const LevelBoost boosts[] = {{.gain = 2 * strength, .limit = 20},
                                   {.gain = strength, .limit = 20}};
      const int cleaning = mode == kSharpenTwoScalesCleaned ? kDetailCleaningStrength : 0;
      return PyramidDetailBoost(memory, luma, boosts, cleaning, DetailPath::kRange);
    }
  }
  return kOk;
}

}  // namespace

Result GloamingDenoiseDispatch(MemoryManager* memory, const GloamingParams& params,
                               ImageRecord image) {
  const bool isDeep = isP010(image.u32Format);
  // If luma fails, chroma is not touched. If chroma fails, luma has already been filtered.
  if (const Result failure = (isDeep ? LumaDenoise10 : LumaDenoise8)(memory, params, image)) {
    return failure;
  }
  const int mode = params.chromaDenoiseMode, strength = params.chromaDenoiseStrength;
  return isDeep ? ChromaDenoise10(memory, image, mode, strength)
                : ChromaDenoise8(memory, image, image, mode, strength);
}

Result LumaDenoise8(MemoryManager* memory, const GloamingParams& params, ImageRecord image) {
  const int strength = params.lumaDenoiseStrength;
  if (strength < 1) return kOk;
  const Plane<u8> luma = lumaOf(image);
  switch (params.lumaDenoiseMode) {
    case kLumaCoarseOnly:
      return LumaDenoiseMultiScale8(memory, luma, luma, static_cast<float>(strength));
    case kLumaByRange:
      return denoiseByRange(memory, params, image);
    case kLumaAlongLines:
      return denoiseByLineBlend(memory, params, luma);
    default:
      return kOk;
  }
}

Result LumaDenoise10(MemoryManager* memory, const GloamingParams& params, ImageRecord image) {
  const int strength = params.lumaDenoiseStrength;
  // Negative modes must be caught here, because the default below answers kUnsupported.
  if (strength < 1 || params.lumaDenoiseMode < 0) return kOk;
  const Plane<u16> luma = planeOf<u16>(image, 0);
  switch (params.lumaDenoiseMode) {
    case kLumaCoarseOnly:
      return LumaDenoiseMultiScale10(memory, luma, luma, static_cast<float>(strength));
    case kLumaByRange:
      // Unlike the 8-bit path, this one builds the weight map every time and passes a single
      // strength, truncated: 9 gives 7.5 and so 7. The map is a temporary that lives until the
      // call returns, so its view must not be stored and used later.
      return MultiScaleBilateral10(
          memory, luma, luma, makeLumaWeightMap(memory, params, image).view(),
          truncateTo<int>(valueAt(kLumaStrengths, strength)), false, kLevels);
    default:
      return kUnsupported;
  }
}

Result ChromaDenoise8(MemoryManager* memory, const ImageRecord& src, ImageRecord dst, int mode,
                      int strength) {
  if (strength < 1) return kOk;
  switch (mode) {
    case kChromaByPyramid:
      // Strength 5 lies between the entries 5 and 10, and 7.5 is cut to 7.
      return denoiseEachChannel(memory, src, dst,
                                truncateTo<int>(valueAt(kChromaStrengths, strength)));
    case kChromaGuided:
      return ChromaDenoiseGuided(memory, src, dst, chromaWindowAt(strength), strength);
    case kChromaByRange:
      return ChromaDenoiseQuarter(memory, src, dst, 5 * strength);
    default:
      return kOk;
  }
}

Result ChromaDenoise10(MemoryManager* memory, ImageRecord image, int mode, int strength) {
  // ChromaDenoise8 makes the same check, but stopping here spares the image the trip to 8 bits and
  // back.
  if (strength < 1) return kOk;
  Image shallow = makeImage(memory, sizeOf(image), kNv21);
  const ImageRecord bytes = shallow.record;
  if (const Result failure = ImageTo8Bit(image, bytes, true, true)) return failure;
  if (const Result failure = ChromaDenoise8(memory, bytes, bytes, mode, strength)) {
    return failure;
  }
  // The image is written only here, so a failure before this leaves it as it was.
  return ImageFrom8Bit(bytes, image, false, true);
}

Result LumaPostDenoiseDispatch(MemoryManager* memory, const GloamingParams& params,
                               ImageRecord image) {
  if (params.lumaPostDenoiseStrength < 1) return kOk;
  return isP010(image.u32Format) ? sharpen(memory, params, planeOf<u16>(image, 0))
                                 : sharpen(memory, params, lumaOf(image));
}

}  // namespace lowlux::gloaming
