// Several tensors become one: the Concat and ShuffleChannelConcat kernels.
#include "base/log.h"
#include "nn/layout/strided_copy.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"
#include "vynet/ops/layout/pieces.h"

namespace lowlux::vynet {
namespace {

// Calls place(index of the input, its item, its part of the output's item).
template <typename T, typename Place>
Result join(const Layer& layer, Place place) {
  // The axis is used as an index into the dimensions, so the callers must have made sure that it
  // is valid.
  const i32 axis = layer.params<ConcatParams>().axis;
  const VynTensor& out = layer.output();
  // One comparison covers two faults: a wrong total, and pieces that differ from the output
  // elsewhere, for which the length is -1 and no dimension matches. Inputs of 3 and 5 channels
  // need an output of 8. Nothing is written before this test.
  if (lengthOfPieces(out, axis, layer, &Layer::input, layer.inputCount()) != out.dims[axis]) {
    return kErrArgument;
  }
  forEachPiece<T>(out, axis, layer, &Layer::input, layer.inputCount(), place);
  return kOk;
}

Result mf_Vyn_Concat_Neon_FL(const Layer& layer) {
  return join<float>(layer, [](int, auto piece, auto part) { nn::copy(piece, part); });
}

// Joins first and then runs the fused activation in place over each whole output item, so the
// inputs themselves stay unchanged. A failed join skips the activation, and the first activation
// that fails ends the loop.
Result mf_Vyn_ConcatCommon_Neon_FL(const Layer& layer) {
  Result result =
      report(mf_Vyn_Concat_Neon_FL(layer), __func__, "[ERROR]: mf_Vyn_Concat_Neon_FL for Channel.");
  for (int n = 0; n < layer.output().dims.n && result == kOk; ++n) {
    result =
        applyFusedActivation(layer.params<ConcatParams>().activation, layer.slopes(),
                             itemOf<float>(layer.output(), n), __func__, {"Eltwise", "[ERROR]:"});
  }
  return result;
}

Result dvConcat_neon_quant(const Layer& layer) {
  // Each input has its own multiplier in an array of fixed size, so more inputs than that would
  // read past its end.
  if (layer.inputCount() > kMaxMultipliers) return kErrArgument;
  const auto& params = layer.params<ConcatParams>();
  const auto outputZero = static_cast<u8>(layer.output().zeroPoint);
  return join<u8>(layer, [&](int i, auto piece, auto part) {
    const float factor = factorOf(params.multipliers[i], params.shift);
    // The subtraction is done in a wider signed type, so bytes below the zero point become
    // negative: with a zero point of 128, byte 130 goes in as 2 and byte 120 as -8.
    nn::mapValues(piece, part, [=, zero = layer.input(i).zeroPoint](u8 byte) {
      return nn::requantise(static_cast<float>(byte - zero), factor, outputZero);
    });
  });
}

// The channels of two inputs take turns.
Result mf_Vyn_ShuffleChannelConcat_Neon_FL(const Layer& layer) {
  // A copy of the record, so doubling its channels describes the expected output without changing
  // the net's own tensor.
  VynTensor both = layer.input();
  both.dims.c *= 2;
  if (!alike(layer.input(0), layer.input(1)) || !alike(both, layer.output())) return kErrArgument;
  for (int n = 0; n < both.dims.n; ++n) {
    const auto dst = itemOf<float>(layer.output(), n);
    for (int i = 0; i < 2; ++i) {
      const auto src = itemOf<const float>(layer.input(i), n);
      // The view starts at plane i and steps over two planes at a time. With 3 channels each,
      // input 0 fills planes 0, 2 and 4, and input 1 fills planes 1, 3 and 5.
      nn::copy(src, nn::Tensor<float>(dst.row(i, 0), src.shape(), 2 * dst.planePitch));
    }
  }
  return kOk;
}

Result mf_Vyn_ShuffleChannelConcat_Quant_OpEnv_Neon_FL(const Layer& layer) {
  // Narrower than the range that the forward function lets through: any other axis that gets this
  // far is turned down here, with its number in the message.
  if (const i32 axis = layer.params<ConcatParams>().axis; axis != kAxisC) {
    return report(kErrUnsupported, __func__,
                  "[ERROR] Unsupported Axis (%d) in ShuffleChannelConcat.", axis);
  }
  if (layer.inputCount() != 2) {
    return report(kErrUnsupported, __func__,
                  "[ERROR] Unsupported input number (%d) in ShuffleChannelConcat.",
                  layer.inputCount());
  }
  return report(mf_Vyn_ShuffleChannelConcat_Neon_FL(layer), __func__,
                "[ERROR] mf_Vyn_ShuffleChannelConcat_Neon_FL");
}

}  // namespace

Result mf_Vyn_Concat_OpEnv_Forward(const Layer& layer) {
  // Must come before either path, because join() indexes dimensions with this axis.
  if (const i32 axis = layer.params<ConcatParams>().axis; !isItemAxis(axis)) {
    return report(kErrUnsupported, thisFile(), "[ERROR] The unsupported axis of concat (%d).",
                  axis);
  }
  if (isU8(layer.input())) return dvConcat_neon_quant(layer);
  if (!isFloat(layer.input())) return reportDataType(thisFile());
  return report(mf_Vyn_ConcatCommon_Neon_FL(layer), thisFile(),
                "[ERROR]: mf_Vyn_ConcatCommon_Neon_FL");
}

Result mf_Vyn_ShuffleChannelConcat_OpEnv_Forward(const Layer& layer) {
  if (const i32 axis = layer.params<ConcatParams>().axis; axis < kAxisN || axis >= kAxisW) {
    printLine("Error: invalid concat_axis");
    return kErrUnsupported;
  }
  if (isU8(layer.input())) {
    return report(kErrArgument, thisFile(),
                  "[ERROR] Unsupported Data Type (U8) in ShuffleChannelConcat");
  }
  if (!isFloat(layer.input())) {
    return report(kErrUnsupported, thisFile(),
                  "[ERROR] Unsupported Data Type (%d) in ShuffleChannelConcat",
                  layer.input().dataType);
  }
  return report(mf_Vyn_ShuffleChannelConcat_Quant_OpEnv_Neon_FL(layer), thisFile(),
                "[ERROR] mf_Vyn_ShuffleChannelConcat_Quant_OpEnv_Neon_FL");
}

}  // namespace lowlux::vynet
