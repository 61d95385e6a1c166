#pragma once

#include "base/geometry.h"
#include "pipelines/request.h"
#include "pipelines/traits.h"

namespace lowlux {

// Whether every field lies in the pipeline's range; a prefilter size of 0 first becomes 1.
// Pipeline A corrects the first field that does not, but for lSaturation, and still refuses.
bool validateParams(const PipelineTraits& traits, CoreParams& params);

// Whether the count is sane, and every face is turned by a right angle and ends within the frame.
bool validateFaces(const FaceList& faces, Size frame);

}  // namespace lowlux
