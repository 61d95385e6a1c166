// The road of a capture, from burst to picture.
#pragma once

#include "base/function_ref.h"
#include "base/result.h"
#include "pipelines/capture.h"

namespace lowlux {

struct Stage {
  const char* name;
  Result (*run)(Capture& capture);  // may throw std::bad_alloc
};

// Runs them in order until one fails. A stage that is not meant for the capture's pipeline or list
// type does nothing.
// Also: PipelineA::run, PipelineB::run, prepareFrames, buildMasks, processLumaChroma.
[[nodiscard]] Result runStages(Capture& capture, FunctionRef<void(const Stage&)> afterStage);

}  // namespace lowlux
