#pragma once

#include <span>

#include "base/numbers.h"

namespace lowlux {

// Fills a tone curve whose inputs and outputs both run from 0 to table.size() - 1 (1 to 65535): the
// natural cubic spline that keeps black and white and raises the tone at 0.6 by lift / 255.
// Entries are rounded and clamped. A lift of 0 gives the identity; a negative one darkens.
void buildSplineCurve(std::span<u16> table, int lift);

}  // namespace lowlux
