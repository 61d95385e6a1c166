/*
 * Copies planes with a border added or cut away. The entries for adding a border differ in their
 * checks, error codes and the way they get the pads, and end in nn::addBorder. The entries for
 * cutting share one template, so floats and bytes follow the same rule for shapes. The convolution
 * with any window borrows the check of the pads without making a copy.
 */
#include "vynet/ops/filters/borders.h"

#include "base/log.h"

namespace lowlux::vynet {
namespace {

constexpr int kPlaneAlignment = 4;

// The callers have checked the pads and the type. The size of the output follows from the input
// and pads, while the distance between its planes is taken from the record.
void makeBorder(const VynMakeBorderArgs& args) {
  const Size size = args.pads.around(args.input.size());
  const nn::Tensor<float> output(args.output, {args.input.channels, size.height, size.width},
                                 args.outputPlaneSize);
  if (output.empty()) return;
  nn::addBorder(args.input, args.pads, outsideOf(args.padType, args.padValue), output);
}

template <typename T>
Result cut(const CutBorderArgs<T>& args) {
  // The shapes are compared before the test for an empty output, so an empty output of the wrong
  // shape is still an error.
  if (!nn::isCutOf(args.input.shape(), args.pads, args.output.shape())) return kErrArgument;
  if (!args.output.empty()) nn::cutBorder(args.input, args.pads, args.output);
  return kOk;
}

}  // namespace

Result checkBorder(const nn::Pads& pads, BorderType padType) {
  // The name is spelled out because __func__ would give the name of this helper.
  const char* routine = "mf_Vyn_MakeBorder3D_C_FL";
  // The enum is unsigned, so this one comparison catches each value outside it.
  if (padType > kBorderReplicate) {
    return report(kErrArgument, routine, "Error: the padding type (%d).", padType);
  }
  if (pads.anyNegative()) {
    return report(kErrArgument, routine, "Error: Padding(Top, Left, Bottom, Right): %d %d %d %d",
                  pads.top, pads.left, pads.bottom, pads.right);
  }
  return kOk;
}

Result mf_Vyn_MakeBorder3D_C_FL(nn::ConstTensor<float> input, float* output, const nn::Pads& pads,
                                BorderType padType, float padValue) {
  if (const Result result = checkBorder(pads, padType); result != kOk) return result;
  // A 5 x 3 input with a pad of 1 on each side becomes 7 x 5, or 35 values, and its planes lie 36
  // apart. The buffer must allow for this.
  const int planeSize = roundUp(pads.around(input.size()).area(), kPlaneAlignment);
  makeBorder({input, padType, pads, padValue, planeSize, output});
  return kOk;
}

Result mf_Vyn_MakeBorder3D_Neon_FL(const VynMakeBorderArgs* args) {
  if (!args->input.data || !args->output) return kErrBuffer;
  if (args->padType > kBorderReplicate || args->pads.anyNegative()) return kErrArgument;
  // Without pads the call succeeds and leaves the output untouched, so a caller cannot count on
  // finding a copy there.
  if (args->pads.anyPositive()) makeBorder(*args);
  return kOk;
}

Result mf_Vyn_MakeBorder3D_neon_qua(const VynMakeBorderArgsU8* args) {
  const auto& [input, output, top, left, padValue, padType] = *args;
  if (input.channels != output.channels) {
    printLine("Error: The number of channel of input is not equal to the output's.");
    return kErrChannels;
  }
  // This comes after the check of the channels, so different channel counts are an error even when
  // there is nothing to add.
  if (input.size() == output.size() || padType > kBorderReplicate) return kOk;
  // An input 5 high in an output 8 high with 1 row above leaves 8 - 5 - 1 = 2 rows below.
  const nn::Pads pads{top, left, output.height - input.height - top,
                      output.width - input.width - left};
  nn::addBorder(input, pads, outsideOf(padType, padValue), output);
  return kOk;
}

Result mf_Vyn_CutBorder3D_Neon_FL(const VynCutBorderArgs* args) {
  const auto& [input, output, pads] = *args;
  // Channel counts have a check of their own so that the message can name them; the one below
  // shows heights, widths and pads.
  if (input.channels != output.channels) {
    return report(kErrArgument, __func__, "[ERROR] Channel num not match %d %d", output.channels,
                  input.channels);
  }
  return report(cut(*args), __func__, "[ERROR] Pad error %d %d %d %d, %d %d %d %d", output.height,
                input.height, pads.top, pads.bottom, output.width, input.width, pads.left,
                pads.right);
}

Result mf_Vyn_CutBorder3D_Neon_Quant(const VynCutBorderArgsU8* args) { return cut(*args); }

Result mf_Vyn_CutBorder3D_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                               const nn::Pads& pads) {
  // The type is named because T cannot be deduced from a braced list.
  return cut<float>({input, output, pads});
}

Result mf_Vyn_CutBorder3D_C_Qua(nn::ConstTensor<u8> input, nn::Tensor<u8> output,
                                const nn::Pads& pads) {
  return cut<u8>({input, output, pads});
}

}  // namespace lowlux::vynet
