#pragma once

#include <span>
#include <vector>

namespace lowlux::gloaming {

// The frames worth merging, in their own order: those that score at least 85 % of the reference.
// A `cap` above 1 keeps only that many of the best. The reference is always among them.
std::vector<int> rankFrames(std::span<const int> scores, int refIndex, int cap);

}  // namespace lowlux::gloaming
