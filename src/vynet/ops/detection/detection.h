// The two ends of a single-shot detector's head, for one item of a batch.
#pragma once

#include "nn/boxes.h"
#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

// The priors of each cell of the feature map, as fractions of the image, in the first plane of
// `dst`, and their variances in the second. kErrArgument unless the parameters make exactly as many
// as they say, and as `dst` has rows for.
Result mf_Vyn_PriorBox_Generate(Size features, Size image, const PriorBoxParams& params,
                                nn::Tensor<float> dst);

// Rows of image index, label, score and box, best first, as many as fit; the rest of `dst` becomes
// 0. Scores and offsets have a channel for each value, prior by prior.
Result mf_Vyn_DetectionOutput_C_FL(nn::ConstTensor<float> scores, nn::ConstTensor<float> offsets,
                                   nn::ConstTensor<float> priors,
                                   const DetectionOutputParams& params, int imageIndex,
                                   nn::Tensor<float> dst);

inline constexpr auto mfQuickSortBBoxes = nn::sortByScore;
inline constexpr auto mfNmsSortedBBoxes = nn::suppressOverlaps;

}  // namespace lowlux::vynet
