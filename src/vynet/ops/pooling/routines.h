// Pooling of one item of a batch.
#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

template <typename T>
struct PoolingJob {
  nn::ConstTensor<T> input;
  nn::Tensor<T> output;
  PoolMethod method = VYN_POOLMETHOD_MAX;
  nn::Window window = {};  // its pads are what the windows reach beyond the input
  nn::Pads counted = {};   // as much of the border as an average counts in its divisor
  T padValue = 0;          // bytes only: what an average finds in the border
};
using VynPoolingJob = PoolingJob<float>;
using VynPoolingJobQua = PoolingJob<u8>;

// Any window. A maximum sees the part that lies inside the input. An average sees the counted pads
// too, and is 0 where it sees nothing.
Result mf_Vyn_Pooling_C_FL(const VynPoolingJob* job);
Result mf_Vyn_MaxPoolingCommon_C_Qua(const VynPoolingJobQua* job);
Result mf_Vyn_AvePoolingCommon_C_Qua(const VynPoolingJobQua* job);

// Each whole plane into the first value of its output plane.
Result mf_Vyn_GlobalPooling_Neon_FL(const VynPoolingJob* job);
Result mf_Vyn_GlobalMaxPooling_Neon_Qua(const VynPoolingJobQua* job);
Result mf_Vyn_GlobalAvePooling_Neon_Qua(const VynPoolingJobQua* job);

enum Divisor { kCountedCells, kAlwaysNine };

// Pooling with a method and a window of its own, called like a function. In the border a maximum
// finds the nearest input, and an average of bytes the pad value, whether that cell counts or not.
template <typename T>
struct PoolingVariant {
  PoolMethod method;
  nn::KernelShape shape;
  Divisor divisor = kCountedCells;

  bool fits(const PoolingJob<T>& job) const {
    return job.method == method && shape.serves(job.window);
  }
  Result operator()(const PoolingJob<T>* job) const;
};

template <typename T>
inline constexpr std::array<PoolingVariant<T>, 8> kPoolingVariants = {{
    {VYN_POOLMETHOD_MAX, {2, 2, 2}},
    {VYN_POOLMETHOD_MAX, {3, 3, 1}},
    {VYN_POOLMETHOD_MAX, {3, 3, 2}},
    {VYN_POOLMETHOD_MAX, {5, 5, 1}},
    {VYN_POOLMETHOD_AVE, {2, 2, 2}},
    {VYN_POOLMETHOD_AVE, {3, 3, 1}, kAlwaysNine},
    {VYN_POOLMETHOD_AVE, {3, 3, 2}},
    {VYN_POOLMETHOD_AVE, {5, 4, 4}},
}};

inline constexpr auto& mf_Vyn_MaxPooling2x2S2_Neon_FL = kPoolingVariants<float>[0];
inline constexpr auto& mf_Vyn_MaxPooling3x3S1_Neon_FL = kPoolingVariants<float>[1];
inline constexpr auto& mf_Vyn_MaxPooling3x3S2_Neon_FL = kPoolingVariants<float>[2];
inline constexpr auto& mf_Vyn_MaxPooling5x5S1_Neon_FL = kPoolingVariants<float>[3];
inline constexpr auto& mf_Vyn_AvePooling2x2S2_Neon_FL = kPoolingVariants<float>[4];
inline constexpr auto& mf_Vyn_AvePooling3x3S1_Neon_FL = kPoolingVariants<float>[5];
inline constexpr auto& mf_Vyn_AvePooling3x3S2_Neon_FL = kPoolingVariants<float>[6];
inline constexpr auto& mf_Vyn_AvePooling5x4S4_Neon_FL = kPoolingVariants<float>[7];

inline constexpr auto& mf_Vyn_MaxPooling2x2S2_Neon_Qua = kPoolingVariants<u8>[0];
inline constexpr auto& mf_Vyn_MaxPooling3x3S1_Neon_Qua = kPoolingVariants<u8>[1];
inline constexpr auto& mf_Vyn_MaxPooling3x3S2_Neon_Qua = kPoolingVariants<u8>[2];
inline constexpr auto& mf_Vyn_MaxPooling5x5S1_Neon_Qua = kPoolingVariants<u8>[3];
inline constexpr auto& mf_Vyn_AvePooling2x2S2_Neon_Qua = kPoolingVariants<u8>[4];
inline constexpr auto& mf_Vyn_AvePooling3x3S1_Neon_Qua = kPoolingVariants<u8>[5];
inline constexpr auto& mf_Vyn_AvePooling3x3S2_Neon_Qua = kPoolingVariants<u8>[6];
inline constexpr auto& mf_Vyn_AvePooling5x4S4_Neon_Qua = kPoolingVariants<u8>[7];

}  // namespace lowlux::vynet
