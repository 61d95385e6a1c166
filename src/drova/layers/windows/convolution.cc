/*
 * Runs convolutions and lays out their inputs. dvConvGroups validates everything through
 * crvParamCheck, packs the maps and filters into a task and passes it to dvConvSelectKernel, which
 * checks the padding and lets the task run nn::convolve on its parts. DirectConvolution applies
 * the same routine to a task with pads given at the call. dvConvGlobal replaces the sliding window
 * by one dot product for each channel when the kernel covers the whole input, and dvIm2Col writes
 * one output channel for each kernel tap.
 */
#include "drova/layers/windows/convolution.h"

#include "nn/weighted/convolution.h"
#include "nn/weighted/dense.h"
#include "nn/windows/pooling.h"

namespace lowlux::drova {
namespace {

// Tests each extent by itself, before the checks that combine them.
Result checkExtents(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                    const PST_DROVAIMG& out) {
  const nn::Pads pads = param.stConvPad.pads();
  if (in.iImgWth < 1 || in.iImgHgt < 1) {
    return fail(kErrConvParam, "width: %d,  height: %d\n", in.iImgWth, in.iImgHgt);
  }
  if (param.iKnlW < 1 || param.iKnlH < 1) {
    return fail(kErrConvParam, "k_width: %d, k_height: %d \n", param.iKnlW, param.iKnlH);
  }
  // Positive pads are accepted only with enPadTerm equal to 1; with any other value they are
  // refused, not ignored. Negative pads are refused either way.
  if (pads.anyNegative() || (pads.anyPositive() && param.stConvPad.enPadTerm != 1)) {
    return fail(kErrConvParam, "pad_w_lft: %d, pad_w_rgt: %d, pad_h_top: %x, pad_h_dwn: %x  \n",
                pads.left, pads.right, pads.top, pads.bottom);
  }
  if (out.tensor().empty()) {
    return fail(kErrConvParam, "output_num: %d, iOutImgH: %d, iOutImgW: %x  \n", out.iImgChnl,
                out.iImgHgt, out.iImgWth);
  }
  if (param.iStride_w < 1 || param.iStride_h < 1) {
    return fail(kErrConvParam, "stride_w: %d, stride_h: %d \n", param.iStride_w, param.iStride_h);
  }
  return kOk;
}

// The range test comes first so that the remainders never divide by zero. With 8 inputs and 12
// outputs, 4 groups pass and 3 fail, since 8 % 3 is 2; the second message prints the two
// remainders.
Result checkGroups(int groups, int inputs, int outputs) {
  if (groups < 1 || groups > outputs || groups > inputs) {
    return fail(kErrConvParam, "iGroupNum: %d, channel_num: %d,  output_num: %d\n", groups, inputs,
                outputs);
  }
  if (inputs % groups == 0 && outputs % groups == 0) return kOk;
  return fail(kErrConvParam, "%d, %d \n", inputs % groups, outputs % groups);
}

Result checkWindow(Size in, const PST_DROVACONVPARAM& param, Size out) {
  const nn::Window window = param.window();
  const auto [dilationW, dilationH] = window.dilation;
  // The caller sizes the output in advance, and it must match the computed size exactly; a larger
  // buffer shape is refused too.
  if (const Size rule = param.outputSize(in); out != rule) {
    return fail(kErrConvParam, "iOutImgH: %d, iOutImgH_: %d, iOutImgW: %d, iOutImgW_: %d \n",
                out.height, rule.height, out.width, rule.width);
  }
  if (dilationH < 1 || dilationW < 1) {
    return fail(kErrConvParam, "iDilation_h: %d, iDilation_w: %d \n", dilationH, dilationW);
  }
  const Size reach = window.reach();
  const Size padded = window.pads.around(in);
  // The size rule above does not catch this: its division truncates toward zero, so a padded
  // length of 4, a reach of 5 and a stride of 2 still give (4 - 5) / 2 + 1 = 1.
  if (padded.height < reach.height || padded.width < reach.width) {
    return fail(kErrConvParam, "size_h_c: %d, size_h_p: %d, size_w_c: %d, size_w_p: %d   \n",
                reach.height, padded.height, reach.width, padded.width);
  }
  // An even kernel side is refused when dilated along that same axis: side 4 passes with dilation
  // 1 but not with 2, while side 3 passes with both.
  const bool evenRows = param.iKnlH % 2 == 0 && dilationH > 1;
  if (!evenRows && (param.iKnlW % 2 == 1 || dilationW == 1)) return kOk;
  return fail(kErrConvParam,
              "iDilation_h: %d, iDilation_w: %d, (k_height / 2): %d, (k_width  / 2): %d   \n",
              dilationH, dilationW, !evenRows, param.iKnlW % 2);
}

// checkPad is consulted only when some padding is to be applied.
Result checkAppliedPad(const PST_DROVAPAD& pad) { return pad.isZero() ? kOk : checkPad(pad); }

}  // namespace

// A length of 224 with 1 of padding at each end, a reach of 3 and a stride of 2 gives (226 - 3) /
// 2 + 1 = 112. A stride of 0 gives 1 instead of dividing by zero, and the result is clamped to the
// range of int.
Size PST_DROVACONVPARAM::outputSize(Size input) const {
  const auto side = [](i64 length, int reach, int stride) {
    return clampTo<int>((stride == 0 ? 0 : (length - reach) / stride) + 1);
  };
  const Size padded = stConvPad.pads().around(input);
  const Size reach = window().reach();
  return {side(padded.width, reach.width, iStride_w), side(padded.height, reach.height, iStride_h)};
}

Result crvParamCheck(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                     const PST_DROVAIMG& out) {
  if (!in.pfImgData || !param.stKnlMat.pfMatData || !out.pfImgData) {
    return fail(kErrConvNull, " %p %p %p ", address(in.pfImgData),
                address(param.stKnlMat.pfMatData), address(out.pfImgData));
  }
  // Only the value 1 asks for a bias; with any other the pointer may be null.
  if (param.iBiasTerm == 1 && !param.stBias.data()) {
    return fail(kErrConvNull, "bias: %p,  iBiasTerm: %d \n", address(nullptr), param.iBiasTerm);
  }
  // The order matters: extents and strides are known to be positive before checkWindow computes
  // sizes from them. The first failure ends the check.
  if (const Result failure = checkExtents(in, param, out)) return failure;
  if (const Result failure = checkGroups(param.iGroupNum, in.iImgChnl, out.iImgChnl)) {
    return failure;
  }
  return checkWindow(in.size(), param, out.size());
}

Result dvConvGroups(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                    const PST_DROVAIMG& out, Execution how) {
  if (const Result failure = crvParamCheck(in, param, out)) {
    return logged(failure, how.portable() ? "crvParamCheck Err: %x \n" : "%x \n");
  }
  // The division is exact because crvParamCheck has passed: 8 channels in 2 groups with a 3x3
  // kernel need 4 * 9 = 36 weights for each output channel.
  const i64 weightsPerOutput = in.iImgChnl / param.iGroupNum * param.window().kernel.area();
  const PST_DROVACONVTASK layer{in.tensor(),
                                filtersOf(param.stKnlMat, param.stBias, param.iBiasTerm),
                                weightsPerOutput, out.tensor(), param.iGroupNum};
  return logged(dvConvSelectKernel(layer, param, how));
}

Result dvConvGlobal(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                    const PST_DROVAIMG& out) {
  // A kernel as large as the input has one position, so stride and padding play no part here.
  if (param.window().kernel != in.size()) {
    return fail(kErrConvGlobalSize,
                "input size or kernel error iKnlSize_h: %d,  iInpImgHgt: %d, iKnlSize_w: %d, "
                "iInpImgWth: %d \n",
                param.iKnlH, in.iImgHgt, param.iKnlW, in.iImgWth);
  }
  const nn::Tensor<float> values = out.items();
  // There must be one output value for each input channel, and at least as many weights as input
  // values: 512 channels of 7x7 need 25088. The matrix area is multiplied in 64 bits, and a bias,
  // if used, needs an entry for each channel.
  if (values.shape() != nn::Shape{in.iImgChnl, 1, 1} ||
      i64{param.stKnlMat.iKnlMatHgt} * param.stKnlMat.iKnlMatWth < in.shape().count() ||
      (param.iBiasTerm == 1 && std::ssize(param.stBias) < in.iImgChnl)) {
    return kErrConvGlobalSize;
  }
  nn::dotPlanes(in.tensor(), filtersOf(param.stKnlMat, param.stBias, param.iBiasTerm), values);
  return kOk;
}

Result dvConvSelectKernel(const PST_DROVACONVTASK& task, const PST_DROVACONVPARAM& param,
                          Execution how) {
  // The padding is settled before the task runs, so a refusal comes before any part writes output.
  if (const Result failure = checkAppliedPad(param.stConvPad)) {
    return how.refuse(failure, "[ERROR] dvMakeBorder3D_neon\n");
  }
  // Each part brings its own input, filters, groups and output; the window and the padding's
  // outside come from param and are the same for all parts.
  return task.run(how, [&](const PST_DROVACONVTASK& part) {
    nn::convolve(part.input, part.filters, param.window(), part.groups, param.stConvPad.outside(),
                 part.output);
  });
}

void DirectConvolution::operator()(const PST_DROVACONVTASK& task, const PST_DROVAPAD& pad) const {
  nn::convolve(task.input, task.filters, shape.window(pad.pads()), task.groups, pad.outside(),
               task.output);
}

// The channel count of `columns` sets how many taps are written. Taps run along the kernel's
// width, then its height, then the input channels: for a 3x3 kernel, tap 14 is kx 2, ky 1 of
// channel 1.
Result dvIm2Col(nn::ConstTensor<float> in, const PST_DROVACONVPARAM& param,
                nn::Tensor<float> columns) {
  if (!in.data || !columns.data) return logged(kErrIm2ColNull);
  if (const Result failure = checkAppliedPad(param.stConvPad)) {
    return fail(failure, "[ERROR] dvMakeBorder3D_neon\n");
  }
  const nn::Window window = param.window();
  for (int tap = 0; tap < columns.channels; ++tap) {
    const int kx = tap % param.iKnlW;
    const int ky = tap / param.iKnlW % param.iKnlH;
    nn::Window single{{1, 1}, window.stride, {1, 1}, window.pads};
    // Less padding moves the one-value window to where the tap lies. With a left pad of 1,
    // dilation 2 and kx 2 the pad becomes -3, so the first value read is column 3, the same as -1
    // + 4.
    single.pads.left -= kx * param.iDilation_w;
    single.pads.top -= ky * param.iDilation_h;
    // The maximum over a window of one value copies it.
    nn::maxPool(in.channel(tap / param.iKnlW / param.iKnlH), single, param.stConvPad.outside(),
                columns.channel(tap));
  }
  return kOk;
}

}  // namespace lowlux::drova
