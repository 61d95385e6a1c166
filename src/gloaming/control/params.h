// What steers a run and a post-process of the denoising engine. Every setter clamps its value.
#pragma once

#include <array>

#include "base/geometry.h"
#include "gloaming/records.h"

namespace lowlux::gloaming {

// Names for some values of the fields below.
inline constexpr int kAlignPerFrame = 0;
inline constexpr int kAlignBatch = 1;  // without a scene mask, per frame
inline constexpr int kAlignNone = 2;
inline constexpr int kAlignNoneWithSceneMask = 3;  // without one, per frame; no setter gives 3
inline constexpr int kGuideFromSceneMask = 2;
inline constexpr int kFuseByMerging = 3;
inline constexpr int kGhostMapsAtHalfSize = 2;
inline constexpr int kGhostMapsAtQuarterSize = 4;
inline constexpr int kDefaultDenoiseLevel = 4;

// The modes of the post-process; finish/denoise_dispatch.h tells what each does.
enum LumaDenoiseMode : int { kLumaCoarseOnly = 0, kLumaByRange = 1, kLumaAlongLines = 2 };
enum ChromaDenoiseMode : int { kChromaByPyramid = 0, kChromaGuided = 1, kChromaByRange = 2 };
enum SharpenMode : int {
  kSharpenAgainstMean = 0,
  kSharpenAgainstMedian = 1,
  kSharpenAgainstMedianStepped = 2,
  kSharpenTwoScales = 3,
  kSharpenTwoScalesCleaned = 4,
};

struct GloamingParams {
  int refIndex = -10;  // after a run, the reference; before it, read only at denoise level 0
  std::array<bool, kGloamingMaxFrames> refFlags{};  // candidates for it; with none, all are ranked
  int frameCap = -1;                                // from 2 on, the most that the ranking keeps
  u64 reservedValue = 0;                            // nothing reads it
  GloamingFace face;
  int alignMode = kAlignPerFrame;
  int guideSource = kGuideFromSceneMask;  // any other makes no guide mask

  int fusionMethod = kFuseByMerging;           // any other gives the reference
  int denoiseLevel = kDefaultDenoiseLevel;     // 0 copies the reference, below 0 measures the noise
  int ghostMapMode = kGhostMapsAtQuarterSize;  // unknown modes: the same, without protection
  int protectionStrength = 0;  // in tenths: how far the guide mask keeps other frames out

  // The refine of what few frames covered. Strength and radius also choose how the ghost maps
  // smooth luma and chroma, whether it is enabled or not.
  int refineEnable = 0;  // 2, which no setter gives, spares 8-bit luma if there is no region
  int refineStrength = 0;
  int refineRadius = 0;
  Rect refineRegion;  // everywhere, unless right and bottom are above 0

  int prefilterKind = 0;   // for a luma size of 3: 0 the square median, 1 the cross
  int prefilterSizeY = 1;  // 1 is off; a run refuses 2 and 4
  int prefilterSizeUV = 1;
  int prefilterDownscaleUV = 0;
  int prefilterBlendStrength = 0;  // in tenths: how far the guide mask keeps 8-bit luma unfiltered

  // The post-process. A set or a strength of 0 is off.
  int learnedFilterSet = 0;
  int lumaDenoiseMode = kLumaByRange;
  int lumaDenoiseStrength = 0;
  bool denoiseFinestLevel = false;
  int darkRegionBoost = 0;          // in quarters: more denoising where it is dark
  int darkRegionThresholdStep = 5;  // the boost fades from luma 16 + 10 x step on
  int cornerWeightRamp = 0;         // in quarters: more denoising towards the corners
  int chromaDenoiseMode = kChromaByRange;
  int chromaDenoiseStrength = 0;
  int guideBlendStrength = 0;  // in tenths: how far the guide mask undoes the luma denoising
  int lumaPostDenoiseMode = kSharpenTwoScalesCleaned;
  int lumaPostDenoiseStrength = 0;

  // For the caller; the engine reads neither.
  Rect validRect;         // after a run: what all merged frames cover
  int frameCountOut = 0;  // after a run on tiny frames: how many there were
};

constexpr GloamingParams GloamingGetDefaultParam() { return {}; }

// At most 11. A negative index leaves the choice to the engine.
void GloamingSetRefIndex(GloamingParams& params, int index);
// Changes nothing unless there is exactly one face.
void GloamingSetFaceRect(GloamingParams& params, const GloamingFace& face);
void GloamingSetReservedValue(GloamingParams& params, u64 value);

void GloamingSetAlignMode(GloamingParams& params, int value);                // 0..2
void GloamingSetDenoiseLevel(GloamingParams& params, int value);             // 0..10
void GloamingSetRefineEnable(GloamingParams& params, int value);             // 0..1
void GloamingSetRefineStrength(GloamingParams& params, int value);           // 0..6
void GloamingSetRefineRadius(GloamingParams& params, int value);             // 0..6
void GloamingSetPrefilterKind(GloamingParams& params, int value);            // 0..1
void GloamingSetPrefilterSizeY(GloamingParams& params, int value);           // 1..5
void GloamingSetPrefilterSizeUV(GloamingParams& params, int value);          // 1..5
void GloamingSetPrefilterDownscaleUV(GloamingParams& params, int value);     // 0..1
void GloamingSetLearnedFilterSet(GloamingParams& params, int value);         // 0..3
void GloamingSetLumaDenoiseMode(GloamingParams& params, int value);          // 0..2
void GloamingSetLumaDenoiseStrength(GloamingParams& params, int value);      // 0..20
void GloamingSetChromaDenoiseMode(GloamingParams& params, int value);        // 0..2
void GloamingSetChromaDenoiseStrength(GloamingParams& params, int value);    // 0..20
void GloamingSetLumaPostDenoiseMode(GloamingParams& params, int value);      // 0..4
void GloamingSetLumaPostDenoiseStrength(GloamingParams& params, int value);  // 0..20

}  // namespace lowlux::gloaming
