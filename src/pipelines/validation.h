#pragma once

#include "base/result.h"
#include "pipelines/request.h"
#include "pipelines/traits.h"

namespace lowlux {

// kInvalidArgument unless every field lies in the pipeline's range. The first that does not ends
// the check, and pipeline A corrects it unless it is lSaturation. Prefilter sizes of 0 become 1
// once reached.
[[nodiscard]] Result validateParams(const PipelineTraits& traits, CoreParams& params);

// kInvalidArgument unless the count is sane and every face is turned by a right angle. Nobody reads
// where they are.
[[nodiscard]] Result validateFaces(const FaceList& faces);

}  // namespace lowlux
