// The layer that combines maps value by value.
#pragma once

#include "drova/execution.h"
#include "drova/feature_map.h"

namespace lowlux::drova {

// Of two inputs or more:
inline constexpr u32 DROVA_ELT_PROD = 0;  // smaller inputs are centred, and repeat their edges
inline constexpr u32 DROVA_ELT_SUM = 1;   // without coefficients, or with one for each input
inline constexpr u32 DROVA_ELT_MAX = 2;   // in the _neon form NaN if any input is NaN
// Of one input, with a coefficient for each channel:
inline constexpr u32 DROVA_ELT_CHN_SCALE = 3;
inline constexpr u32 DROVA_ELT_CHN_ADD = 4;

struct PST_DROVAELTPARAM {
  u32 iEltOp = DROVA_ELT_SUM;
  PST_DROVAVECT stCoefVect = {};
};

inline constexpr Result DROVA_ERR_ELT_NULL = 258;
inline constexpr Result DROVA_ERR_ELT_PARAM = 260;

// There must be one output.
// Also: dvEltwise_neon, dvEltwise_c.
Result dvEltwise(PST_DROVATENSOR inputs, const PST_DROVAELTPARAM& param, PST_DROVATENSOR outputs,
                 Execution how);

// The operations by themselves.
// Also: dvEltProd_neon, dvEltProd_c and so on for each.
using EltOperation = Result(PST_DROVATENSOR inputs, PST_DROVAVECT coefficients,
                            const PST_DROVAIMG& out, Execution how);
EltOperation dvEltProd;
EltOperation dvEltSum;
EltOperation dvEltMax;
EltOperation dvEltChnScale;
EltOperation dvEltChnAdd;

}  // namespace lowlux::drova
