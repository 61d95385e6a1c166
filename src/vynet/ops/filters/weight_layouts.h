// Other orders of the same weights. Source and destination do not overlap. The kernels need
// none of them: they read the weights as these lie in the model.
#pragma once

#include "nn/weighted/deconvolution.h"
#include "vynet/runtime/codes.h"

namespace lowlux::vynet {

inline constexpr int kNarrowPanel = 4;

// Cuts a row-major matrix into panels of kWidePanel rows, and what remains into panels of 4, the
// last filled up with zeros. Each panel is stored column by column.
template <typename T, int kWidePanel>
void packRows(const T* matrix, T* panels, int rows, int columns) {
  for (int first = 0; first < rows;) {
    const int end = first + (rows - first >= kWidePanel ? kWidePanel : kNarrowPanel);
    for (int column = 0; column < columns; ++column) {
      for (i64 row = first; row < end; ++row) {
        *panels++ = row < rows ? matrix[row * columns + column] : 0;
      }
    }
    first = end;
  }
}
inline constexpr auto& mf_Vyn_Gemm_PackRows_FL = packRows<float, 16>;
inline constexpr auto& mf_Vyn_Gemm_PackRows_U8 = packRows<u8, 8>;

// From [group][input][output][row][column] to the order of a deconvolution's blob.
template <typename T>
Result transposeKernels(const T* src, T* dst, int groups, int outputs, int inputs, int kernelHeight,
                        int kernelWidth) {
  nn::reorderWeights(src, nn::WeightOrder::kInputFirst,
                     {groups, outputs, inputs, i64{kernelHeight} * kernelWidth}, dst);
  return kOk;
}
inline constexpr auto& mf_Vyn_DeConv_TransKernel_C_FL = transposeKernels<float>;
inline constexpr auto& mf_Vyn_DeConv_TransKernel_C_Qua = transposeKernels<u8>;

}  // namespace lowlux::vynet
