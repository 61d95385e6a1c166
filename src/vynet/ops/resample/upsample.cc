/*
 * Runs the upsample layer on float and byte tensors, one item of the batch at a time. The forward
 * entry picks a path by the input's data type, and both paths first compare input and output in
 * checkTensors. Floats then go through one of two public variants, which share enlargeScaled and
 * differ in the factors they take and in how they fail. Bytes go to nn::enlarge directly. Nothing
 * is kept between calls.
 */
#include "vynet/ops/resample/upsample.h"

#include "nn/layout/resize.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr Size kTwice = {2, 2};

// The match must be exact: 3 channels of 4 x 5 with a factor of 2 x 2 need an output of 3 x 8 x
// 10, and a larger one fails too.
bool isEnlarged(nn::Shape src, Size factor, nn::Shape dst) {
  return dst == nn::Shape{src.channels, src.height * factor.height, src.width * factor.width};
}

// How a variant fails.
struct Wording {
  Result code;
  const char* size;
  const char* scales;
};

Result enlargeScaled(nn::Tensor<const float> src, Size factor, std::span<const float> scales,
                     nn::Tensor<float> dst, Origin origin, const Wording& wording) {
  const int count = static_cast<int>(scales.size());
  if (!isEnlarged(src.shape(), factor, dst.shape())) {
    return report(wording.code, origin,
                  "%s  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d ",
                  wording.size, src.width, dst.width, src.height, dst.height);
  }
  // Unless there is a single scale, the lambda below indexes the span by channel, so a shorter one
  // would be read past its end.
  if (count != 1 && count != src.channels) {
    return report(wording.code, origin, "%s iScaleLth: %d, ImgChl: %d ", wording.scales, count,
                  src.channels);
  }
  nn::enlarge(src, factor, dst,
              [=](int c, float value) { return scales[count == 1 ? 0 : c] * value; });
  return kOk;
}

Result checkTensors(const Layer& layer, Origin origin) {
  if (layer.input().dims.c != layer.output().dims.c) {
    return report(kErrArgument, origin,
                  "Error: The channel number of input is not equal to the output in upsample.");
  }
  // The kernels count through the output's batch and take the input item of the same number, so
  // the batch sizes must agree.
  return sameKind(layer.input(), layer.output()) ? kOk : kErrArgument;
}

Result mf_Vyn_UpSample_FLOAT_Neon_OpEnv(const Layer& layer) {
  if (const Result result = checkTensors(layer, __func__)) return result;
  const auto& params = layer.params<UpSampleParams>();
  const Size factor = {params.factor, params.factor};
  // The output has to fit as well. With a factor of 2 and a wrong output size, the general variant
  // runs and refuses it, so the layer gives kErrArgument and not kErrBuffer.
  const bool doubles =
      factor == kTwice && isEnlarged(shapeOf(layer.input()), factor, shapeOf(layer.output()));
  const auto variant = doubles ? mf_Vyn_UpSample2x2_Neon_FL : mf_Vyn_UpSample_C_FL;
  for (int n = 0; n < layer.output().dims.n; ++n) {
    // The layer has one scale, passed as a span of length 1, which enlargeScaled applies to every
    // channel.
    const Result result = variant(itemOf<const float>(layer.input(), n), factor, {&params.scale, 1},
                                  itemOf<float>(layer.output(), n));
    if (result != kOk) return report(result, __func__, "Error: mf_Vyn_UpSample_C_FL.");
  }
  return kOk;
}

Result mf_Vyn_Upsample_Quant_Neon_OpEnv(const Layer& layer) {
  if (const Result result = checkTensors(layer, __func__)) return result;
  const i32 factor = layer.params<UpSampleParams>().factor;
  // This path bypasses enlargeScaled, so it has to compare the sizes itself.
  if (!isEnlarged(shapeOf(layer.input()), {factor, factor}, shapeOf(layer.output()))) {
    return kErrArgument;
  }
  forEachItem<u8>(layer, [factor](auto src, auto dst) {
    // The bytes are repeated as they are; the layer's scale is not read here.
    nn::enlarge(src, {factor, factor}, dst, [](int, u8 value) { return value; });
  });
  return kOk;
}

}  // namespace

Result mf_Vyn_UpSample_C_FL(nn::ConstTensor<float> src, Size factor, std::span<const float> scales,
                            nn::Tensor<float> dst) {
  return enlargeScaled(src, factor, scales, dst, __func__,
                       {kErrArgument, "Error: In/Out Img size of upsample",
                        "Error: scale vector lenth of upsample "});
}

Result mf_Vyn_UpSample2x2_Neon_FL(nn::ConstTensor<float> src, Size factor,
                                  std::span<const float> scales, nn::Tensor<float> dst) {
  if (factor != kTwice) return kErrBuffer;
  return enlargeScaled(src, kTwice, scales, dst, __func__,
                       {kErrBuffer, " In/Out Img size error", " scale vector lenth error"});
}

Result mf_Vyn_UpSample_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_UpSample_FLOAT_Neon_OpEnv(layer), thisFile(),
                  "[ERROR] mf_Vyn_UpSample_FLOAT_Neon_OpEnv");
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_Upsample_Quant_Neon_OpEnv(layer), thisFile(),
                  "[ERROR] mf_Vyn_Upsample_Quant_Neon_OpEnv");
  }
  return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Type in Upsample.");
}

}  // namespace lowlux::vynet
