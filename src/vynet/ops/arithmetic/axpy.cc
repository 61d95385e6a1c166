// a * x + y, where a has one value for each channel and y may be missing.
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// The last input. Without a y that is x, which is then not added.
const VynTensor& addendOf(const Layer& layer) { return layer.input(layer.inputCount() - 1); }

// Settles the shapes for both kernels before they take items. The first input must be 1 x 1 with
// the output's channel count, since it is read at (c, 0, 0) for every position of channel c.
Result checkShapes(const Layer& layer, Origin origin) {
  const VynTensor& a = layer.input(0);
  const VynTensor& out = layer.output();
  if (a.dims.h != 1 || a.dims.w != 1) {
    return report(kErrUnsupported, origin,
                  "[ERROR] The H&W of the first input should be 1 in Axpy.");
  }
  // Without a y, addendOf gives x again, so the last test merely repeats the one before it.
  const bool fit = sameKind(a, out) && a.dims.c == out.dims.c && alike(layer.input(1), out) &&
                   alike(addendOf(layer), out);
  return fit ? kOk : kErrArgument;
}

Result mf_Vyn_Axpy_Quant_OpEnv_Neon_FL(const Layer& layer) {
  if (!isFloat(layer.input(0)) || !isFloat(layer.input(1))) {
    return report(kErrArgument, __func__, "[ERROR] The data type is wrong in Axpy(FL).");
  }
  Result result = checkShapes(layer, __func__);
  const bool adds = layer.inputCount() == 3;
  // A failed shape check skips the loop altogether, and a failed activation ends it before the
  // next item. Either way the error is what gets returned.
  for (int n = 0; n < layer.output().dims.n && result == kOk; ++n) {
    const auto a = itemOf<const float>(layer.input(0), n);
    const auto x = itemOf<const float>(layer.input(1), n);
    // With two inputs this is a second view of x, which the lambda leaves unread because adds is
    // false.
    const auto y = itemOf<const float>(addendOf(layer), n);
    const auto out = itemOf<float>(layer.output(), n);
    nn::fillPositions(out, [&](int c, int row, int column) {
      const float product = x.at(c, row, column) * a.at(c, 0, 0);
      return adds ? product + y.at(c, row, column) : product;
    });
    // The activation works on the finished item, so it has to follow the fill.
    result = applyFusedActivation(layer.params<AxpyParams>().activation,
                                  layer.channelData<float>(0), out, __func__, {"convolution"});
  }
  return result;
}

Result mf_Vyn_Axpy_Quant_OpEnv_Neon_U8(const Layer& layer) {
  if (!isU8(layer.input(0)) || !isU8(layer.input(1))) return kErrArgument;
  // The test relies on kOk being zero: any other result leaves here.
  if (const Result result = checkShapes(layer, __func__)) return result;
  const auto& params = layer.params<AxpyParams>();
  const float productFactor = factorOf(params.productMultiplier, params.shift);
  const float addendFactor =
      layer.inputCount() == 3 ? factorOf(params.addendMultiplier, params.shift) : 0;
  // The added half makes the later truncation round to nearest for results that are not negative.
  const float start = layer.output().zeroPoint + 0.5f;
  for (int n = 0; n < layer.output().dims.n; ++n) {
    const auto valuesOf = [n](const VynTensor& tensor) {
      // Gives a reader that subtracts the tensor's own zero point. The subtraction is done in
      // integers and may go below zero: byte 3 with zero point 10 reads as -7.
      return [bytes = itemOf<const u8>(tensor, n), zero = tensor.zeroPoint](int c, int row,
                                                                            int column) {
        return static_cast<float>(bytes.at(c, row, column) - zero);
      };
    };
    const auto a = valuesOf(layer.input(0)), x = valuesOf(layer.input(1)),
               y = valuesOf(addendOf(layer));
    nn::fillPositions(itemOf<u8>(layer.output(), n), [&](int c, int row, int column) {
      // With a product factor of 0.5, centred values 3 and 5, an output zero point of 10 and no y,
      // this gives 7.5 + 10.5 = 18.
      const float product = productFactor * (a(c, 0, 0) * x(c, row, column));
      return truncateTo<u8>(addendFactor * y(c, row, column) + (start + product));
    });
  }
  return kOk;
}

}  // namespace

Result mf_Vyn_Axpy_OpEnv_Forward(const Layer& layer) {
  // Both kernels read inputs 0 and 1 without a test of their own, so the count is checked first.
  if (layer.inputCount() != 2 && layer.inputCount() != 3) {
    return report(kErrArgument, thisFile(), "[ERROR] The number of input (%d) is wrong.",
                  layer.inputCount());
  }
  // The output's type selects the kernel, and each kernel then tests the types of its first two
  // inputs.
  if (isU8(layer.output())) {
    return report(mf_Vyn_Axpy_Quant_OpEnv_Neon_U8(layer), thisFile(),
                  "[ERROR] mf_Vyn_Axpy_Quant_OpEnv_Neon_U8.");
  }
  if (isFloat(layer.output())) {
    return report(mf_Vyn_Axpy_Quant_OpEnv_Neon_FL(layer), thisFile(),
                  "[ERROR] mf_Vyn_Axpy_Quant_OpEnv_Neon_FL.");
  }
  return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported data type in Axpy.");
}

}  // namespace lowlux::vynet
