#pragma once

#include "base/result.h"
#include "pipelines/request.h"
#include "pipelines/traits.h"

namespace lowlux {

// kInvalidArgument unless every field lies in the pipeline's range. The first that does not ends
// the check, and pipeline A corrects it unless it is lSaturation. Prefilter sizes of 0 become 1,
// if the check gets that far.
[[nodiscard]] Result validateParams(const PipelineTraits& traits, CoreParams& params);

// kInvalidArgument unless there are 0 to 20 faces, each turned by 0, 90, 180 or 270 degrees. Their
// rectangles are not read.
[[nodiscard]] Result validateFaces(const FaceList& faces);

}  // namespace lowlux
