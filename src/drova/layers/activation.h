// Layers that map values one by one, and the softmax. All of them may run in place. A Vec form
// takes the first iImgWth values of its images.
#pragma once

#include "drova/execution.h"
#include "drova/feature_map.h"

namespace lowlux::drova {

// Values of enReluType. Any other clamps to 0 .. 6.
inline constexpr i32 kReluPlain = 0;       // negative values become 0
inline constexpr i32 kReluLeaky = 1;       // they are multiplied by a slope
inline constexpr i32 kReluParametric = 2;  // the same

struct PST_DROVARELUPARAM {
  i32 enReluType = kReluPlain;
  i32 iSlopeLen = 1;
  PST_DROVAVECT stSlopeData = {};  // one, or one for each item; needed by every type
};

inline constexpr Result DROVA_ERR_RELU_NULL_DATA = 67;
inline constexpr Result DROVA_ERR_RELU_SIZE = 68;

// Also: dvReluImg_neon, dvReluImg_c, dvReluImgInplace_neon, dvReluImgOutplace_neon.
Result dvReluImg(const PST_DROVAIMG& in, const PST_DROVARELUPARAM& param, const PST_DROVAIMG& out,
                 Execution how);
// Also: dvReluVec_neon, dvReluVec_c, dvReluVecInplace_neon, dvReluVecOutplace_neon.
Result dvReluVec(const PST_DROVAIMG& in, const PST_DROVARELUPARAM& param, const PST_DROVAIMG& out,
                 Execution how);

inline constexpr Result DROVA_ERR_SIGMOID_NULL_DATA = 51;
inline constexpr Result DROVA_ERR_SIGMOID_SIZE = 52;

// Also: dvSigmoidImg_neon, dvSigmoidImg_c, dvSigmoidImgInplace_neon, dvSigmoidImgOutplace_neon.
Result dvSigmoidImg(const PST_DROVAIMG& in, const PST_DROVAIMG& out, Execution how);
// Also: dvSigmoidVec_neon, dvSigmoidVec_c, dvSigmoidVecInplace_neon, dvSigmoidVecOutplace_neon.
Result dvSigmoidVec(const PST_DROVAIMG& in, const PST_DROVAIMG& out, Execution how);

struct PST_DROVADROPOUTPARAM {
  float fDropScale = 1;
};

inline constexpr Result kErrDropOut = 388;

// At inference a multiplication by `factor`.
// Also: dvDropOut_neon, dvDropOut_c.
Result dvDropOut(const PST_DROVAIMG& in, float factor, const PST_DROVAIMG& out, Execution how);
// Also: dvDropOutVec_neon, dvDropOutVec_c.
Result dvDropOutVec(const PST_DROVAIMG& in, float factor, const PST_DROVAIMG& out);

struct PST_DROVASOFTMAXPARAM {
  i32 iAxisCode = 0;
};

inline constexpr Result DROVA_ERR_SOFTMAX_ARG = 354;
inline constexpr Result DROVA_ERR_SOFTMAX_NULL_DATA = 355;
inline constexpr Result DROVA_ERR_SOFTMAX_SHAPE = 356;

// With a code that is no axis of the input (see axisOf) nothing is written, and that is kOk.
// Also: dvSoftmax_neon, dvSoftmax_c, dvSoftmaxInplace_neon, dvSoftmaxInplace_c,
// dvSoftmaxOutplace_neon, dvSoftmaxOutplace_c.
Result dvSoftmax(const PST_DROVAIMG& in, i32 iAxisCode, const PST_DROVAIMG& out, Execution how);

}  // namespace lowlux::drova
