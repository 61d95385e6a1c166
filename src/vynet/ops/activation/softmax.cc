/*
 * Turns the values of each batch item into softmax weights along its channels, height or width,
 * for float or u8 data. The forward entry picks a path by the input's element type. Floats carry
 * the axis as a number through runBatch to an in-place or out-of-place kernel. Bytes choose a
 * kernel bound to one axis and carry an exponent table with the output's scale and zero point.
 * Both paths meet in the normalise overloads, which compare the shapes before nn::softmax does the
 * arithmetic.
 */
#include "vynet/ops/activation/softmax.h"

#include "nn/values/softmax.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

Result normalise(nn::ConstTensor<float> src, i32 axis, nn::Tensor<float> dst, Origin origin) {
  constexpr nn::Axis kAxes[] = {nn::Axis::kChannel, nn::Axis::kHeight, nn::Axis::kWidth};
  // This test must come before the lookup below, because another axis would index outside kAxes.
  if (!isItemAxis(axis)) return report(kErrUnsupported, origin, "Error: Unsupported Softmax Type.");
  if (src.shape() != dst.shape()) return reportShapes(src, dst, origin);
  // The subtraction needs kAxisC, kAxisH and kAxisW to be consecutive and in the order of kAxes:
  // kAxisH gives index 1, which is kHeight.
  nn::softmax(src, kAxes[axis - kAxisC], nn::Exponential::kPolynomialInFours,
              nn::LineSum::kOneByOne, dst);
  return kOk;
}

Result normalise(nn::ConstTensor<u8> src, nn::Axis axis, const SoftmaxQuantisation& quantisation,
                 nn::Tensor<u8> dst, Origin origin) {
  if (src.shape() != dst.shape()) return reportShapes(src, dst, origin);
  // The names bind by position, so they must follow the member order of SoftmaxQuantisation.
  const auto [exponents, outputScale, outputZero] = quantisation;
  nn::softmax(src, axis, exponents, outputScale, outputZero, dst);
  return kOk;
}

Result normaliseFloats(const Layer& layer) {
  const i32 axis = layer.params<SoftmaxParams>().axis;
  // Equal data pointers mean that the layer overwrites its input.
  if (layer.input().data != layer.output().data) {
    return report(runBatch<float>(layer, mf_Vyn_Softmax_Neon_Outplace_Img_FL, axis), thisFile(),
                  "Error: mf_Vyn_Softmax_Neon_Outplace_Img_FL.");
  }
  // Source and destination are the same memory here, so the first argument is dropped and the axis
  // is captured instead of passed on.
  const auto inPlace = [axis](auto, auto values) {
    return mf_Vyn_Softmax_Neon_Inplace_Img_FL(values, axis);
  };
  return report(runBatch<float>(layer, inPlace), thisFile(),
                "Error: mf_Vyn_Softmax_Neon_Inplace_Img_FL.");
}

Result normaliseBytes(const Layer& layer) {
  const auto& params = layer.params<SoftmaxParams>();
  // The zero point is narrowed to a byte, so only 0 to 255 survives unchanged.
  const SoftmaxQuantisation quantisation{params.exponents, layer.output().scale,
                                         static_cast<u8>(layer.output().zeroPoint)};
  const auto run = [&](auto routine, const char* along) {
    return report(runBatch<u8>(layer, routine, quantisation), thisFile(),
                  "Error: mf_Vyn_Softmax_%s_Neon_Quant.", along);
  };
  if (params.axis == kAxisC) return run(mf_Vyn_Softmax_Chl_Neon_Quant, "Chl");
  if (params.axis == kAxisH) return run(mf_Vyn_Softmax_Height_Neon_Quant, "Height");
  if (params.axis == kAxisW) return run(mf_Vyn_Softmax_Width_Neon_Quant, "Width");
  return report(kErrUnsupported, thisFile(), "Error: Unsupported softmax.");
}

}  // namespace

Result mf_Vyn_Softmax_Neon_Outplace_Img_FL(nn::ConstTensor<float> src, i32 axis,
                                           nn::Tensor<float> dst) {
  return normalise(src, axis, dst, __func__);
}

Result mf_Vyn_Softmax_Neon_Inplace_Img_FL(nn::Tensor<float> values, i32 axis) {
  // This only logs the axis. The call below repeats the test and is what returns the error.
  if (!isItemAxis(axis)) report(kErrUnsupported, __func__, "%d  %d ", kAxisW, axis - kAxisC);
  return normalise(values, axis, values, __func__);
}

Result mf_Vyn_Softmax_Chl_Neon_Quant(nn::ConstTensor<u8> src,
                                     const SoftmaxQuantisation& quantisation, nn::Tensor<u8> dst) {
  return normalise(src, nn::Axis::kChannel, quantisation, dst, __func__);
}

Result mf_Vyn_Softmax_Height_Neon_Quant(nn::ConstTensor<u8> src,
                                        const SoftmaxQuantisation& quantisation,
                                        nn::Tensor<u8> dst) {
  return normalise(src, nn::Axis::kHeight, quantisation, dst, __func__);
}

Result mf_Vyn_Softmax_Width_Neon_Quant(nn::ConstTensor<u8> src,
                                       const SoftmaxQuantisation& quantisation,
                                       nn::Tensor<u8> dst) {
  return normalise(src, nn::Axis::kWidth, quantisation, dst, __func__);
}

Result mf_Vyn_Softmax_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) return normaliseFloats(layer);
  if (isU8(layer.input())) return normaliseBytes(layer);
  return report(kErrUnsupported, thisFile(), "Error: Unsupported data element type.");
}

}  // namespace lowlux::vynet
