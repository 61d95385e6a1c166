// Layers that multiply by weights and add a bias. The first two have one of each for every item of
// their input, and may run in place.
#pragma once

#include "drova/execution.h"
#include "drova/feature_map.h"

namespace lowlux::drova {

// out = A + B * in
struct PST_DROVABNPARAM {
  PST_DROVAVECT stAVect = {};
  PST_DROVAVECT stBVect = {};
};

inline constexpr Result DROVA_ERR_BN_NULL = 98;
inline constexpr Result DROVA_ERR_BN_SIZE = 100;

// Also: dvBatchNorm_neon, dvBatchNorm_c.
Result dvBatchNorm(const PST_DROVAIMG& in, const PST_DROVABNPARAM& param, const PST_DROVAIMG& out,
                   Execution how);

struct PST_DROVASCALEPARAM {
  i32 iBiasTerm = 0;  // 1: with stBiasVect
  PST_DROVAVECT stScaleVect = {};
  PST_DROVAVECT stBiasVect = {};
};

inline constexpr Result DROVA_ERR_SCALE_NULL = 626;
inline constexpr Result DROVA_ERR_SCALE_PARAM = 628;

// Also: dvScale_neon, dvScale_c, dvScaleInPlace_c, dvScaleOutPlace_c.
Result dvScale(const PST_DROVAIMG& in, const PST_DROVASCALEPARAM& param, const PST_DROVAIMG& out,
               Execution how);

struct PST_DROVAFCPARAM {
  i32 iBiasTerm = 0;              // 1: with stBiasVect
  PST_DROVAMAT stWeightMat = {};  // a row for each value of the output
  PST_DROVAVECT stBiasVect = {};
};

inline constexpr Result DROVA_ERR_FC_PARAM = 132;

// Fully connected. The output is a vector.
// Also: dvFC_neon, dvFC_c.
Result dvFC(const PST_DROVAIMG& in, const PST_DROVAFCPARAM& param, const PST_DROVAIMG& out,
            Execution how);

}  // namespace lowlux::drova
