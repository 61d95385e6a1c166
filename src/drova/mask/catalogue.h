// The models that the wrapper knows by number. Only kPremaskModel is compiled in; any other needs
// an init function that brings its net.
#pragma once

#include "base/geometry.h"
#include "base/result.h"

namespace lowlux::drova {

inline constexpr int kPremaskModel = 1003;

struct NnModelConfig {
  Size size;         // of the input and the output
  int channels = 0;  // of the output
};

// Zeros for an id that no model has; kInvalidArgument outside 1 .. 2002.
[[nodiscard]] Result NnModelGetConfig(int id, NnModelConfig& config);

// What a model's net is fed, and what happens around it. Kinds without a name run no net.
enum NnModelKind {
  kImageOnly = 0,     // the picture
  kTwoStage = 2,      // see two_stage.h
  kFaceTwoStage = 4,  // likewise
  kPriorAndWork = 5,  // the picture and those planes of the context
  kWorkAndMask = 7,   // likewise
  kWork = 10,         // likewise
  kPremask = 14,      // the picture and the prior
  kFloatImage = 22,   // the picture as planes of 0 .. 1
  kNoKind = 23,
};

NnModelKind NnModelGetKind(int id);

// Whether a run is refused without a face in the context.
constexpr bool needsFace(int kind) { return (kind >= 5 && kind <= 8) || kind == 10 || kind == 11; }
// Whether the input is reduced by the means of areas, not bilinearly. Only then does a box include
// its right and bottom.
constexpr bool resizesByArea(int kind) { return kind >= 1 && kind <= 4; }

}  // namespace lowlux::drova
