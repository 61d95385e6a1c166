// The kernel classes of the smooth activations: HardSwish, Sigmoid and TanH.
#include "nn/values/activation.h"
#include "nn/values/requantise.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// TanH is 1 in single precision long before this, and its exponential would overflow soon after.
constexpr float kLargestTanhArgument = 40;

// The factor rises from 0 at -3 to 1 at 3, so inputs below give 0 and inputs above pass unchanged.
// For x = 1 the result is 1 * 4 / 6, about 0.67.
Result mf_Vyn_HardSwish_Neon_FL_InterFace(const Layer& layer) {
  return mapBatch<float>(layer, __func__, [](auto src, auto dst) {
    nn::mapValues(src, dst, [](float x) { return x * std::clamp(x + 3, 0.0f, 6.0f) * (1.0f / 6); });
  });
}

Result mf_Vyn_HardSwish_Neon_U8_InterFace(const Layer& layer) {
  const auto& params = layer.params<HardSwishParams>();
  // The fixed-point value of 1. The remainder keeps the shift below 64, as shifting a u64 by 64 or
  // more is undefined.
  const auto one = static_cast<float>(u64{1} << params.shift % 64);
  const auto inputScale = static_cast<float>(params.inputMultiplier);
  const float outputScale = static_cast<float>(params.outputMultiplier) / one;
  const int inputZero = static_cast<u8>(layer.input().zeroPoint);
  const auto outputZero = static_cast<u8>(layer.output().zeroPoint);
  return mapBatch<u8>(layer, __func__, [&](auto src, auto dst) {
    nn::mapValues(src, dst, [=](u8 q) {
      const auto x = static_cast<float>(q - inputZero);
      // The float version's (x + 3) / 6 in fixed point, where the 3 / 6 has become one / 2. With
      // one = 256 and a multiplier of 10, x = 6 gives (60 + 128) / 256, about 0.73, and x = -13
      // gives -2, which is cut to 0.
      const float gate = std::clamp(inputScale * x + one / 2, 0.0f, one) / one;
      return nn::requantise(x, gate * outputScale, outputZero);
    });
  });
}

// Besides the shapes, the distance between planes must agree. The version for vectors does not ask
// for that.
Result mf_Vyn_Sigmoid_Neon_Img_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  if (src.shape() != dst.shape() || src.planePitch != dst.planePitch) {
    return reportShapes(src, dst, __func__);
  }
  nn::sigmoid(src, nn::Exponential::kPolynomial, dst);
  return kOk;
}

Result mf_Vyn_Sigmoid_Neon_Vec_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  if (src.shape() != dst.shape()) {
    return report(kErrArgument, __func__, "iInpLen: %d, iOutLen: %d", src.width, dst.width);
  }
  nn::sigmoid(src, nn::Exponential::kPolynomial, dst);
  return kOk;
}

Result mf_Vyn_Sigmoid_FLOAT_Neon_OpEnv(const Layer& layer) {
  // One channel of one row is a plain vector. Both branches compute the same function and differ
  // in what they check and report.
  if (layer.input().dims.c == 1 && layer.input().dims.h == 1) {
    return report(runBatch<float>(layer, mf_Vyn_Sigmoid_Neon_Vec_FL), __func__,
                  "Error: mf_Vyn_Sigmoid_Neon_Vec_FL.");
  }
  return report(runBatch<float>(layer, mf_Vyn_Sigmoid_Neon_Img_FL), __func__,
                "Error: mf_Vyn_Sigmoid_Neon_Img_FL.");
}

// The byte itself is the index, so the table needs an entry for each of the 256 values. Scales and
// zero points are not applied here and must already be part of the entries.
Result lookUpSigmoid(const Layer& layer) {
  const auto& table = layer.params<SigmoidParams>().table;
  return mapBatch<u8>(layer, thisFile(), [&](auto src, auto dst) {
    nn::mapValues(src, dst, [&](u8 q) { return table[q]; });
  });
}

Result mf_Vyn_TanH_Neon_FL_InterFace(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  if (src.shape() != dst.shape() || src.planePitch != dst.planePitch) {
    return reportShapes(src, dst, __func__);
  }
  // The rows of a channel are treated as one run, so 3 rows of 5 make 15 values. The first `fast`
  // of them use the polynomial and the rest the exact exponential, and this split is counted over
  // the whole plane, not per row.
  const int run = src.height * src.width;
  const int fast = nn::polynomialCount(nn::Exponential::kPolynomialInFours, run);
  nn::forEachRow(src.flattened(), dst.flattened(), [=](const float* from, float* to) {
    for (int i = 0; i < run; ++i) {
      // Uses tanh x = (e^2x - 1) / (e^2x + 1). The cap holds e^2x at e^80, about 5.5e34, below the
      // float limit of about 3.4e38; an infinite power would give infinity over infinity, a NaN.
      // Only large positive inputs can overflow, so there is no lower cap.
      const float twice = 2 * std::min(from[i], kLargestTanhArgument);
      const float power = i < fast ? nn::exp4(twice) : nn::expExact(twice);
      to[i] = (power - 1) / (power + 1);
    }
  });
  return kOk;
}

}  // namespace

Result mf_Vyn_HardSwish_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(
        report(mf_Vyn_HardSwish_Neon_FL_InterFace(layer), "mf_Vyn_HardSwish_Quant_OpEnv_Neon_FL",
               "[ERROR] mf_Vyn_HardSwish_Neon_FL_InterFace."),
        thisFile(), "[ERROR] mf_Vyn_HardSwish_Quant_OpEnv_Neon_FL");
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_HardSwish_Neon_U8_InterFace(layer), thisFile(),
                  "[ERROR] mf_Vyn_HardSwish_Quant_OpEnv_Neon_U8");
  }
  return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported data type in HardSwish.");
}

Result mf_Vyn_Sigmoid_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_Sigmoid_FLOAT_Neon_OpEnv(layer), thisFile(),
                  "Error: mf_Vyn_Sigmoid_FLOAT_Neon_OpEnv.");
  }
  if (isU8(layer.input())) return lookUpSigmoid(layer);
  return report(kErrUnsupported, thisFile(), "Error: Unsupported Data type in Sigmoid.");
}

// Only floats are computed. Other types are refused with kErrArgument, whereas HardSwish and
// Sigmoid answer kErrUnsupported, which matters to a caller that tells the codes apart.
Result mf_Vyn_TanH_OpEnv_Forward(const Layer& layer) {
  switch (const DataType type = layer.input().dataType) {
    case VYN_DATATYPE_FLOAT32:
      return report(
          report(runBatch<float>(layer, mf_Vyn_TanH_Neon_FL_InterFace),
                 "mf_Vyn_TanH_Quant_OpEnv_Neon_FL", "[ERROR] mf_Vyn_TanH_Neon_FL_InterFace."),
          thisFile(), "[ERROR] mf_Vyn_TanH_Quant_OpEnv_Neon_FL");
    case VYN_DATATYPE_U8:
      return report(kErrArgument, thisFile(), "[ERROR] Unsupported Data Type (U8) in TanH");
    case VYN_DATATYPE_U16:
      return report(kErrArgument, thisFile(), "[ERROR] Unsupported Data Type (U16) in TanH");
    default:
      return report(kErrArgument, thisFile(), "[ERROR] Unsupported Data Type (%d) in TanH", type);
  }
}

}  // namespace lowlux::vynet
