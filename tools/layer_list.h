// A float network as text, one layer a line, in the order in which they run:
//
//   input    NAME channels=3 height=64 width=64
//   conv     NAME FROM outputs=8 [kernel=1] [stride=1] [pad=0] [dilation=1] [groups=1] [ACTIVATION]
//   dense    NAME FROM outputs=10 [ACTIVATION]
//   add      NAME FROM FROM... [ACTIVATION]
//   concat   NAME FROM FROM... [ACTIVATION]     along the channels
//   upsample NAME FROM [factor=2]               nearest neighbour
//   maxpool  NAME FROM [kernel=] [stride=kernel] [pad=0]     no kernel: over the whole plane
//   avgpool  NAME FROM [kernel=] [stride=kernel] [pad=0]     likewise
//   softmax  NAME FROM                          over the channels
//   output   FROM
//
// ACTIVATION is relu, relu6 or prelu. A name may be given again, and # starts a comment.
//
// Each conv and dense takes from the weights, in turn: its filters as [output][input of its group]
// [row][column], a bias for each output, and with prelu a slope for each output.
#pragma once

#include <istream>
#include <span>

#include "model_builder.h"

namespace lowlux::vynet {

// Throws std::runtime_error for a line that makes no sense, and for too many or too few weights.
Model modelFromList(std::istream& list, std::span<const float> weights);

}  // namespace lowlux::vynet
