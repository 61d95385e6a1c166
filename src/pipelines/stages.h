// The road of a capture, from burst to picture.
#pragma once

#include <span>

#include "base/result.h"
#include "pipelines/capture.h"

namespace lowlux {

struct Stage {
  const char* name;
  Result (*run)(Capture& capture);  // may throw std::bad_alloc
};

// In order. A stage that is not meant for a capture's pipeline or list type does nothing.
std::span<const Stage> pipelineStages();

}  // namespace lowlux
