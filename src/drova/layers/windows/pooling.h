#pragma once

#include <optional>

#include "drova/execution.h"
#include "drova/feature_map.h"
#include "drova/layers/framework.h"
#include "drova/padding.h"

namespace lowlux::drova {

inline constexpr i32 DROVA_POOL_MAX = 0;
inline constexpr i32 DROVA_POOL_AVE = 1;  // over the whole window, padding included

struct PST_DROVAPOOLPARAM {
  i32 iStrideWth = 1;
  i32 iStrideHgt = 1;
  i32 iKernelWth = 1;
  i32 iKernelHgt = 1;
  i32 iGlobalPool = 0;  // 1: over the whole plane
  PST_DROVAPAD stPoolPad = {};
  i32 enPoolMethod = DROVA_POOL_MAX;
  i32 iFramework = DROVA_FRAMEWORK_AA;

  nn::Window window(nn::Pads pads = {}) const {
    return {{iKernelWth, iKernelHgt}, {iStrideWth, iStrideHgt}, {1, 1}, pads};
  }
  // The output that the framework expects of an input that is so large with its pads: AA rounds up,
  // 11 rounds down, and BB takes the size it is `given`. Nothing, after a message, for another.
  std::optional<Size> outputSize(Size padded, Size given) const;
};

// Without applied pads, windows that leave the map at the right or bottom repeat its edge.
// Also: dvPooling_neon, dvPooling_c.
Result dvPooling(const PST_DROVAIMG& in, const PST_DROVAPOOLPARAM& param, const PST_DROVAIMG& out,
                 Execution how);

// Each plane into one value: of a vector, or the first of a plane. Unknown methods write nothing.
// Also: dvGolbalPoolingVec_neon, dvGolbalPoolingVec_c.
Result dvGolbalPoolingVec(const PST_DROVAIMG& in, i32 enPoolMethod, const PST_DROVAIMG& out,
                          Execution how);
// Also: dvGolbalPoolingImg_neon, dvGolbalPoolingImg_c.
Result dvGolbalPoolingImg(const PST_DROVAIMG& in, i32 enPoolMethod, const PST_DROVAIMG& out,
                          Execution how);

struct PST_DROVAPOOLTASK {
  nn::ConstTensor<float> input;
  nn::Tensor<float> output;
  nn::Pads pads = {};
  nn::Outside<float> outside = {Border::kRepeat};
};

// Any window. A sum runs through it row by row.
Result dvPoolingGeneric_c(const PST_DROVAPOOLTASK& task, const PST_DROVAPOOLPARAM& param);

struct MaxPooling {
  nn::KernelShape shape;
  void operator()(const PST_DROVAPOOLTASK& task) const;
};

// Sums each row of the window, and then those. The outputs that fill groups of four in their row
// are scaled by `factor`, the others by `tail`.
struct AveragePooling {
  nn::KernelShape shape;
  float factor;
  float (*tail)(float sum);
  bool tailInOneRun = false;  // whether those others add their window value by value instead
  void operator()(const PST_DROVAPOOLTASK& task) const;
};

inline constexpr MaxPooling dvMaxPool2x2S2_neon{{2, 2, 2}};
inline constexpr MaxPooling dvMaxPool3x3S1_neon{{3, 3, 1}};
inline constexpr MaxPooling dvMaxPool3x3S2_neon{{3, 3, 2}};
inline constexpr MaxPooling dvMaxPool5x5S1_neon{{5, 5, 1}};
// The ninths are rounded differently, and the results depend on it.
// clang-format off
inline constexpr AveragePooling
    dvAvePool2x2S2_neon{{2, 2, 2}, 0.25f,     [](float sum) { return sum * 0.25f; }, true},
    dvAvePool3x3S1_neon{{3, 3, 1}, 0.111111f, [](float sum) { return float(sum * 0.11111); }},
    dvAvePool3x3S2_neon{{3, 3, 2}, 0.11111f,  [](float sum) { return sum / 9; }},
    dvAvePool5x4S4_neon{{5, 4, 4}, 0.05f,     [](float sum) { return sum * 0.05f; }};
// clang-format on

}  // namespace lowlux::drova
