/*
 * Checks that sizes, windows and groups fit, then leaves the arithmetic to nn. A call that does
 * not fit returns an error before any output is written. The float and byte deconvolutions share
 * one template, and the two full-size routines share one check of the kernel against the input.
 */
#include "vynet/ops/filters/any_window.h"

#include "nn/weighted/convolution.h"
#include "nn/weighted/deconvolution.h"
#include "nn/weighted/dense.h"

namespace lowlux::vynet {
namespace {

// The origin is the caller's name, so the message points to the routine that was called and not to
// this helper.
Result checkFullSize(Size kernel, Size input, Origin origin) {
  if (kernel == input) return kOk;
  return report(kErrArgument, origin,
                "input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, "
                "iInpImgWth: %d ",
                kernel.height, input.height, kernel.width, input.width);
}

template <typename Filters>
Result deconvolveChecked(const FilterCall<Filters>& call, const nn::Window& window, int groups,
                         Origin origin, const char* kind) {
  // Used only for the message. Zero groups would mean a division by zero, so the channel count
  // itself is shown then; 6 channels in 4 groups show 2.
  const auto remainder = [=](int channels) { return groups == 0 ? channels : channels % groups; };
  if (!call.splitsInto(groups)) {
    return report(kErrArgument, origin, "InCh/group: %d, OutCh/group: %d",
                  remainder(call.input.channels), remainder(call.output.channels));
  }
  // The full size is the result before the pads are cut off. With a full height of 9 and pads of 1
  // at the top and bottom, the output must be 7 high.
  const Size full = window.extent(call.input.size());
  if (!window.isWellFormed() || !nn::isCutOf({call.output.channels, full.height, full.width},
                                             window.pads, call.output.shape())) {
    return report(kErrArgument, origin, "Error: mf_Vyn_CutBorder3D_C_%s in DeConv_C_%s.", kind,
                  kind);
  }
  // The weights are ordered by output channel first, as weightDimsOf describes them.
  nn::deconvolve(call.input, call.filters, nn::WeightOrder::kOutputFirst, window, groups,
                 call.output);
  return kOk;
}

}  // namespace

Result mf_Vyn_Conv_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                        const nn::FloatFilters& filters, nn::Window window, BorderType padType,
                        float padValue) {
  // Pads such as 0 and -1 are dropped here, while 1 and -1 go on to checkBorder and are refused.
  // Without a positive pad the border type is not checked either. The window is a copy, so the
  // caller's pads stay as they are.
  if (!window.pads.anyPositive()) {
    window.pads = {};
  } else if (checkBorder(window.pads, padType) != kOk) {
    return report(kErrArgument, __func__, "Error: mf_Vyn_MakeBorder3D_C_FL.");
  }
  if (input.empty() || !window.isWellFormed() ||
      window.positionsOn(input.size()) != output.size()) {
    return report(kErrArgument, __func__, "%x ", static_cast<u32>(kErrArgument));
  }
  nn::convolve(input, filters, window, 1, outsideOf(padType, padValue), output);
  return kOk;
}

Result mf_Vyn_FullConv_C_FL(nn::ConstTensor<float> input, float* output, Size kernel,
                            const nn::FloatFilters& filters) {
  if (checkFullSize(kernel, input.size(), __func__) != kOk) return kErrArgument;
  // The plain pointer is seen as planes of one value each, so it needs room for as many floats as
  // the input has channels.
  nn::dotPlanes(input, filters, {output, {input.channels, 1, 1}});
  return kOk;
}

Result mf_Vyn_Conv_Full_Neon_FL(const VynConvArgs* call, Size kernel) {
  if (checkFullSize(kernel, call->input.size(), __func__) != kOk) return kErrArgument;
  for (int c = 0; c < call->output.channels; ++c) {
    // The fill covers the whole pitch of the plane, including the place of the result, so it has
    // to come before the dot product. With a pitch of 4, the result ends up at 0 and the fill
    // remains at 1 to 3.
    std::fill_n(call->output.row(c, 0), call->output.planePitch, call->filters.start(c));
  }
  nn::dotPlanes(call->input, call->filters, call->output);
  return kOk;
}

Result mf_Vyn_DeConv_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                          const nn::Window& window, int groups, const nn::FloatFilters& filters) {
  // The record's own pads stay at their default; the ones that count are in `window`.
  return deconvolveChecked(VynDeconvArgs{input, output, filters}, window, groups, __func__, "FL");
}

Result mf_Vyn_DeConv_C_Qua(nn::ConstTensor<u8> input, nn::Tensor<u8> output,
                           const nn::Window& window, int groups, const nn::ByteFilters& filters) {
  return deconvolveChecked(VynDeconvArgsU8{input, output, filters}, window, groups, __func__,
                           "Qua");
}

}  // namespace lowlux::vynet
