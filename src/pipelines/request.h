// What the front end hands to a pipeline for one capture.
#pragma once

#include <array>

#include "base/numbers.h"
#include "lowlux.h"

namespace lowlux {

inline constexpr int kMaxFrames = CRV_LX_MAX_FRAMES;

// The tuning of one capture. Each pipeline has its own valid ranges (validation.h). The fields from
// lDenoiseLevel on steer the denoising engine, and gloaming/control/params.h explains them. The
// reserved ones do nothing.
struct CoreParams {
  i32 lBrightness;
  i32 lCurveContrast;
  i32 lSharpness;
  i32 lReserved3;
  i32 lSaturation;
  i32 lDenoiseLevel;
  i32 lReserved6;
  i32 lLumaDenoiseStrength;
  i32 lLumaDenoiseStrength2;  // for the frame below the reference
  i32 lChromaDenoiseStrength;
  i32 lBlockDenoiseSigma;  // for denoiseBlocks, not for the engine
  i32 lReserved11;
  i32 lRefineStrength;
  i32 lRefineRadius;
  i32 lLearnedFilterSet;
  i32 lLumaPostDenoiseMode;  // how the engine sharpens
  i32 lLumaPostDenoiseStrength;
  i32 lLumaDenoiseMode;
  i32 lChromaDenoiseMode;
  i32 lPrefilterKind;
  i32 lPrefilterSizeY;
  i32 lPrefilterDownscaleUV;
  i32 lPrefilterSizeUV;
  i32 lRefineEnable;
  i32 lReserved24;
};

// The exported functions only make bursts.
enum class ListType {
  kStillFrames = 1,  // already aligned and free of motion: fused as they are
  kBurst = 2,        // from a camera: merged, registered and freed of ghosts
};

// At least one frame. All are NV12 or all NV21, of one size of at least 1280 x 720, with finite
// EVs. The pixels stay the caller's and are overwritten.
struct FrameList {
  ListType type = ListType::kBurst;
  int count = 0;
  std::array<ImageRecord, kMaxFrames> frames{};
  std::array<float, kMaxFrames> evComp{};
};

// The caller's faces, unchecked: `count` is whatever the caller set.
struct FaceList {
  int count = 0;
  const i32* orientations = nullptr;  // degrees
  const FaceRect* rects = nullptr;
};

}  // namespace lowlux
