// Layers that divide values by how large their neighbours are.
#pragma once

#include "drova/execution.h"
#include "drova/feature_map.h"

namespace lowlux::drova {

inline constexpr i32 kAcrossChannels = 0;
inline constexpr i32 kWithinChannel = 1;  // a square window, of an odd side

// out = in * (1 + alpha * the mean of the window's squares) ^ -beta, with zeros outside the map.
struct PST_DROVALRNPARAM {
  i32 iLocalSize = 1;
  float fAlpha = 0;
  float fBeta = 0;
  i32 enNormRegion = kAcrossChannels;  // any other keeps a map in place, and else writes zeros
};

inline constexpr Result DROVA_ERR_LRN_NULL = 322;
inline constexpr Result DROVA_ERR_LRN_MALLOC = 323;

// May run in place.
// Also: dvLrn_neon, dvLrn_c.
Result dvLrn(const PST_DROVAIMG& in, const PST_DROVALRNPARAM& param, const PST_DROVAIMG& out,
             Execution how);

// out = scale * in / sqrt(eps + the sum of squares), summed over positions, channels or both.
struct PST_DROVANORMPARAM {
  i32 iAcrossSpatial = 0;
  i32 iAcrossChannel = 0;
  float fEps = 0;
  i32 iIsChannelShared = 0;  // whether there is one scale, or one for each channel
  PST_DROVAVECT stScaleData = {};
};

inline constexpr Result DROVA_ERR_NORM_NULL_DATA = 819;
inline constexpr Result DROVA_ERR_NORM_PARAM = 820;

// Also: dvNormalize_neon, dvNormalize_c.
Result dvNormalize(const PST_DROVAIMG& in, const PST_DROVANORMPARAM& param, const PST_DROVAIMG& out,
                   Execution how);

}  // namespace lowlux::drova
