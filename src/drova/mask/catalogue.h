// The models that the wrapper knows by number.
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
  kImageOnly = 0,
  kTwoStage = 2,
  kFaceTwoStage = 4,
  kPriorAndWork = 5,
  kWorkAndMask = 7,
  kWork = 10,
  kPremask = 14,
  kFloatImage = 22,
  kNoKind = 23,
};

NnModelKind NnModelGetKind(int id);

}  // namespace lowlux::drova
