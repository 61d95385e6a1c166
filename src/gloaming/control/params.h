// What steers a run and a post-process of the denoising engine. Every setter clamps its value.
#pragma once

#include <array>

#include "base/geometry.h"
#include "base/orientation.h"
#include "lowlux.h"

namespace lowlux {

inline constexpr int kGloamingMaxFrames = 12;

struct GloamingFace {
  int count = 0;
  FaceRect rect{};
  OrientationCode orientation{};
};

struct GloamingParams {
  int refIndex = -10;  // the caller's choice; after a run, the engine's
  std::array<bool, kGloamingMaxFrames> refFlags{};  // with none set, the engine ranks the frames
  u64 reservedValue = 0;
  GloamingFace face;
  int alignMode = 0;     // 0 frame by frame, 1 all at once given a scene mask, 2 none
  int denoiseLevel = 4;  // 0 copies the reference

  int refineEnable = 0;
  int refineStrength = 0;
  int refineRadius = 0;

  int prefilterKind = 0;
  int prefilterSizeY = 1;  // a size of 1 is off
  int prefilterSizeUV = 1;
  int prefilterDownscaleUV = 0;

  // The post-process. A set or a strength of 0 is off.
  int learnedFilterSet = 0;
  int lumaDenoiseMode = 1;
  int lumaDenoiseStrength = 0;
  int chromaDenoiseMode = 2;
  int chromaDenoiseStrength = 0;
  int lumaPostDenoiseMode = 4;
  int lumaPostDenoiseStrength = 0;

  Rect validRect;  // after a run: what all merged frames cover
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

}  // namespace lowlux
