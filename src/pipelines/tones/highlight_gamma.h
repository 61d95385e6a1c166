#pragma once

#include "base/plane.h"
#include "pipelines/traits.h"

namespace lowlux {

// Applies, in place, the power law above the pipeline's knee that brings the mean of `luma` closest
// to `targetMean`, within the pipeline's limits for the exponent. A few small lights in the dark
// are brightened only a little. All levels lie in 0..4095.
void fitHighlightGamma(Plane<u16> luma, float targetMean, const PipelineTraits& traits);

}  // namespace lowlux
