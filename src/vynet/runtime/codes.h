// The results of the network library, beside kOk. A pass hands on the first one that it meets.
#pragma once

#include "base/result.h"

namespace lowlux::vynet {

inline constexpr Result kErrMemory = 1;    // a block is too small, or none could be had
inline constexpr Result kErrArgument = 2;  // also a wrong count, size or parameter
inline constexpr Result kErrNoBackend = 3;
inline constexpr Result kErrAxis = 3;      // of a shape rule
inline constexpr Result kErrShape = 4;     // of a shape rule
inline constexpr Result kErrMismatch = 5;  // image, weights, workspace or input of another model
inline constexpr Result kPaused = 6;
inline constexpr Result kErrBuffer = 100;
inline constexpr Result kErrUnsupported = 101;

}  // namespace lowlux::vynet
