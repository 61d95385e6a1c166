// Layers that change the size of a map's planes.
#pragma once

#include "drova/layers/windows/pooling.h"

namespace lowlux::drova {

// Repeats each value over a block, times its channel's scale.
struct PST_DROVAUPSAMPLEPARAM {
  i32 iStrideW = 1;
  i32 iStrideH = 1;
  i32 iScaleLth = 1;
  PST_DROVAVECT stScale = {};  // one, or one for each channel
};

inline constexpr Result kErrUpSampling = 100;

// The kernels differ in the factor that they are chosen for, and in how they refuse.
struct UpSampling {
  int factor;
  Result refusal;
  Result operator()(nn::ConstTensor<float> in, const PST_DROVAUPSAMPLEPARAM& param,
                    nn::Tensor<float> out) const;
};

inline constexpr UpSampling dvUpSampling_c{0, kErrUpSampling};
inline constexpr UpSampling dvUpSampling2x_neon{2, kErrUpSampling};
inline constexpr UpSampling dvUpSampling4x_neon{4, DROVA_ERR_FAIL};
inline constexpr UpSampling dvUpSampling8x_neon{8, DROVA_ERR_FAIL};
inline constexpr UpSampling dvUpSampling16x_neon{16, DROVA_ERR_FAIL};

// Chooses among them. The _neon form takes equal factors only.
Result dvUpSample(const PST_DROVAIMG& in, const PST_DROVAUPSAMPLEPARAM& param,
                  const PST_DROVAIMG& out, Execution how);

struct PST_DROVAUNPOOLPARAM {
  PST_DROVAPOOLPARAM pooling = {};
  i32 iScaleH = 1;
  i32 iScaleW = 1;
};

// Undoes a maximum pooling of `reference`: each pooled value goes where its window had its first
// maximum, and the rest is 0. The second form is the first without its checks of the window.
Result dvUnpooling_c(const PST_DROVAIMG& pooled, const PST_DROVAIMG& reference,
                     const PST_DROVAPOOLPARAM& pooling, const PST_DROVAIMG& out);
Result dvUnpooling_Common(const PST_DROVAIMG& pooled, const PST_DROVAIMG& reference,
                          const PST_DROVAPOOLPARAM& pooling, const PST_DROVAIMG& out);

struct PST_DROVARESIZEPARAM {
  u32 iAlignCorners = 0;  // 1: the last values coincide as well as the first
};

inline constexpr Result DROVA_ERR_RESIZE_SIZE = 900;

// The output is at least 2 x 2.
// Also: dvResizeBilinear_neon, dvResizeBilinear_c.
Result dvResizeBilinear(const PST_DROVAIMG& in, const PST_DROVARESIZEPARAM& param,
                        const PST_DROVAIMG& out, Execution how);

}  // namespace lowlux::drova
