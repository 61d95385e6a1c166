// The kernel class of the Softmax layer.
#include "nn/softmax.h"

#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr const char* kInPlace = "mf_Vyn_Softmax_Neon_Inplace_Img_FL";
constexpr const char* kOutOfPlace = "mf_Vyn_Softmax_Neon_Outplace_Img_FL";

struct AxisForm {
  Axis number;
  nn::Axis axis;
  const char* byteRoutine;
};
constexpr AxisForm kAxisForms[] = {
    {kAxisC, nn::Axis::kChannel, "mf_Vyn_Softmax_Chl_Neon_Quant"},
    {kAxisH, nn::Axis::kHeight, "mf_Vyn_Softmax_Height_Neon_Quant"},
    {kAxisW, nn::Axis::kWidth, "mf_Vyn_Softmax_Width_Neon_Quant"},
};

const AxisForm* formOf(const SoftmaxParams& params) {
  const AxisForm* form = std::ranges::find(kAxisForms, params.axis, &AxisForm::number);
  return form == std::end(kAxisForms) ? nullptr : form;
}

Result normaliseFloats(const Layer& layer, const char* routine) {
  const auto& params = layer.params<SoftmaxParams>();
  const AxisForm* form = formOf(params);
  if (!form) {
    if (layer.input().data == layer.output().data) {
      report(kErrUnsupported, routine, "%d  %d ", kAxisW, params.axis - 1);
    }
    return report(kErrUnsupported, routine, "Error: Unsupported Softmax Type.");
  }
  return mapBatch<float>(layer, routine, [&](auto src, auto dst) {
    nn::softmax(src, form->axis, nn::Exponential::kPolynomialInFours, nn::LineSum::kOneByOne, dst);
  });
}

Result normaliseBytes(const Layer& layer) {
  const auto& params = layer.params<SoftmaxParams>();
  const AxisForm* form = formOf(params);
  if (!form) return report(kErrUnsupported, thisFile(), "Error: Unsupported softmax.");
  const VynTensor& output = layer.output();
  const Result result = mapBatch<u8>(layer, form->byteRoutine, [&](auto src, auto dst) {
    nn::softmax(src, form->axis, params.exponents, output.scale, static_cast<u8>(output.zeroPoint),
                dst);
  });
  return report(result, thisFile(), "Error: %s.", form->byteRoutine);
}

}  // namespace

Result mf_Vyn_Softmax_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    const char* routine = layer.input().data == layer.output().data ? kInPlace : kOutOfPlace;
    return report(normaliseFloats(layer, routine), thisFile(), "Error: %s.", routine);
  }
  if (isU8(layer.input())) return normaliseBytes(layer);
  return report(kErrUnsupported, thisFile(), "Error: Unsupported data element type.");
}

}  // namespace lowlux::vynet
