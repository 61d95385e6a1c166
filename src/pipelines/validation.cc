/*
 * Both checks stop at the first value out of range and report it through refuse. The parameters
 * are compared with a table of ranges built for the pipeline and may be altered on the way, while
 * the face list is only read.
 */
#include "pipelines/validation.h"

#include <algorithm>
#include <array>

#include "base/log.h"

namespace lowlux {
namespace {

constexpr int kMaxFaces = 20;

struct FieldRange {
  i32 CoreParams::*field;
  i32 lowest;
  i32 highest;
};

// The refusal prints an entry's index, which agrees with the numbers in the lReserved names:
// lReserved11 is entry 11. The order also decides which of several bad fields is reported. An
// lBrightness of -5 is refused with a lowestTone of 0 but passes with -100.
auto rangesFor(const PipelineTraits::Tuning& rules) {
  return std::to_array<FieldRange>({
      {&CoreParams::lBrightness, rules.lowestTone, 100},
      {&CoreParams::lCurveContrast, -100, 100},
      {&CoreParams::lSharpness, 0, 100},
      {&CoreParams::lReserved3, 0, 1'000'000},
      {&CoreParams::lSaturation, rules.lowestTone, 100},
      {&CoreParams::lDenoiseLevel, rules.lowestDenoising, 20},
      {&CoreParams::lReserved6, 0, 3},
      {&CoreParams::lLumaDenoiseStrength, rules.lowestDenoising, 20},
      {&CoreParams::lLumaDenoiseStrength2, rules.lowestDenoising, 20},
      {&CoreParams::lChromaDenoiseStrength, 0, 20},
      {&CoreParams::lBlockDenoiseSigma, 0, 20},
      {&CoreParams::lReserved11, 0, 10'000},
      {&CoreParams::lRefineStrength, 0, 6},
      {&CoreParams::lRefineRadius, 0, 6},
      {&CoreParams::lLearnedFilterSet, 0, 3},
      {&CoreParams::lLumaPostDenoiseMode, 0, 4},
      {&CoreParams::lLumaPostDenoiseStrength, 0, 20},
      {&CoreParams::lLumaDenoiseMode, 0, 2},
      {&CoreParams::lChromaDenoiseMode, 0, 2},
      {&CoreParams::lPrefilterKind, 0, 1},
      {&CoreParams::lPrefilterSizeY, 0, 7},
      {&CoreParams::lPrefilterDownscaleUV, 0, 1},
      {&CoreParams::lPrefilterSizeUV, 0, 7},
      {&CoreParams::lRefineEnable, 0, 1},
      {&CoreParams::lReserved24, 0, 1},
  });
}

void fillInPrefilterSizes(CoreParams& params) {
  if (params.lPrefilterSizeY == 0) params.lPrefilterSizeY = 1;
  if (params.lPrefilterSizeUV == 0) params.lPrefilterSizeUV = 1;
}

}  // namespace

Result validateParams(const PipelineTraits& traits, CoreParams& params) {
  const auto ranges = rangesFor(traits.tuning);
  for (const FieldRange& range : ranges) {
    const auto& [field, lowest, highest] = range;
    // Fills in both sizes before either is read. A refusal at an earlier entry leaves them at 0.
    if (field == &CoreParams::lPrefilterSizeY) fillInPrefilterSizes(params);
    const i32 value = params.*field;
    const i32 allowed = std::clamp(value, lowest, highest);
    if (value == allowed) continue;
    // A corrected field still fails the call: where clamping is on, an lSharpness of 130 becomes
    // 100 and the result is a refusal. A second call then gets past this field.
    if (traits.tuning.clampsRefused && field != &CoreParams::lSaturation) params.*field = allowed;
    return refuse(kInvalidArgument, "tuning field %td is %d; the nearest allowed value is %d",
                  &range - ranges.data(), value, allowed);
  }
  return kOk;
}

Result validateFaces(const FaceList& faces) {
  // Comes first because the count bounds the loop over the orientations; at 0 none is read.
  if (faces.count < 0 || faces.count > kMaxFaces) {
    return refuse(kInvalidArgument, "the face count is %d", faces.count);
  }
  for (int i = 0; i < faces.count; ++i) {
    const int degrees = faces.orientations[i];
    // The remainder alone would let -90 and 360 through.
    if (degrees < 0 || degrees > 270 || degrees % 90 != 0) {
      return refuse(kInvalidArgument, "face %d is turned by %d degrees", i, degrees);
    }
  }
  return kOk;
}

}  // namespace lowlux
