/*
 * Pools maps by maximum or average, with windows or over whole planes. Windowed pooling checks the
 * arguments, then the output size against the framework's rule, and decides whether the pads count
 * before it picks a kernel. A fixed-shape kernel runs on blocks of channels; portable runs and
 * other windows take the generic routine. Global pooling has one shared routine behind its vector
 * and image forms.
 */
#include "drova/layers/windows/pooling.h"

#include <cmath>

#include "base/table.h"
#include "nn/windows/pooling.h"

namespace lowlux::drova {
namespace {

constexpr MaxPooling kMaxKernels[] = {dvMaxPool2x2S2_neon, dvMaxPool3x3S1_neon, dvMaxPool3x3S2_neon,
                                      dvMaxPool5x5S1_neon};
constexpr AveragePooling kAverageKernels[] = {dvAvePool2x2S2_neon, dvAvePool3x3S1_neon,
                                              dvAvePool3x3S2_neon, dvAvePool5x4S4_neon};

// The first of a table's kernels that serves the window; null when none does.
template <typename Kernel, std::size_t kCount>
const Kernel* kernelFor(const Kernel (&table)[kCount], const nn::Window& window) {
  // The predicate serves as the key of a row, so the search is for the first row where it yields
  // true.
  const auto serves = [&](const Kernel& kernel) { return kernel.shape.serves(window); };
  return findRow(table, serves, true);
}

Result checkArguments(const PST_DROVAIMG& in, const PST_DROVAPOOLPARAM& param,
                      const PST_DROVAIMG& out, Execution how) {
  const auto [kernel, stride, dilation, pads] = param.window();
  if (in.iImgChnl != out.iImgChnl ||
      std::min({kernel.width, kernel.height, stride.width, stride.height, in.iImgHgt, in.iImgWth,
                out.iImgHgt, out.iImgWth}) < 1) {
    return how.refuse(DROVA_ERR_INVALID_PARAM,
                      "iInH: %d, iInW: %d, iOutH: %d, iOutW: %d, iStrideWth: %d, iStrideHgt: %d, "
                      "iKernelWth: %d, iKernelHgt: %d, iInCh: %d, iOutCh: %d\n",
                      in.iImgHgt, in.iImgWth, out.iImgHgt, out.iImgWth, stride.width, stride.height,
                      kernel.width, kernel.height, in.iImgChnl, out.iImgChnl);
  }
  if (!in.pfImgData || !out.pfImgData) {
    return how.refuse(DROVA_ERR_NULL_DATA, "pfInData: %p, pfOutData: %p \n", address(in.pfImgData),
                      address(out.pfImgData));
  }
  // Counts the sides on which the stride exceeds the kernel, so that input samples are skipped.
  // Kernel 2x3 with stride 3x3 gives 1: a portable run refuses it, the other accepts it. With gaps
  // on both sides, the other accepts only framework BB.
  const int sidesWithGaps = (kernel.width < stride.width) + (kernel.height < stride.height);
  if (how.portable() ? sidesWithGaps > 0
                     : sidesWithGaps == 2 && param.iFramework != DROVA_FRAMEWORK_BB) {
    return how.refuse(DROVA_ERR_INVALID_PARAM,
                      "iKernelWth: %d, iStrideWth: %d, iKernelHgt: %d, iStrideHgt: %d \n",
                      kernel.width, stride.width, kernel.height, stride.height);
  }
  // A pad term of 1 promises pads, so all-zero pads are refused. Only that case reaches the
  // message, which is why its values are constants.
  if (param.stPoolPad.enPadTerm != 1 || !param.stPoolPad.isZero()) return kOk;
  return how.refuse(DROVA_ERR_INVALID_PARAM,
                    "pstPoolParam->stPoolPad.iPadLeft: %d, pstPoolParam->stPoolPad.iPadRight: %d, "
                    "pstPoolParam->stPoolPad.iPadTop: %d, pstPoolParam->stPoolPad.iPadBottom: %d,  "
                    "pstPoolParam->stPoolPad.enPadTerm: %d\n",
                    0, 0, 0, 0, 1);
}

// In framework BB the output has a value for each window inside the map, or for each stride of it.
bool fitsFrameworkBB(Size in, const nn::Window& window, Size out) {
  // For a side of 7, kernel 3 and stride 2, windows inside the map give ceil(5 / 2) = 3 and
  // strides give ceil(7 / 2) = 4. Both sides must follow the same rule. A kernel larger than the
  // map gives 0, which no checked output equals.
  const auto steps = [&](int columns, int rows) {
    return Size{ceilDiv(std::max(columns, 0), window.stride.width),
                ceilDiv(std::max(rows, 0), window.stride.height)};
  };
  return out == steps(in.width - window.kernel.width + 1, in.height - window.kernel.height + 1) ||
         out == steps(in.width, in.height);
}

Result checkSize(Size in, const PST_DROVAPOOLPARAM& param, Size out, Execution how) {
  if (param.iFramework == DROVA_FRAMEWORK_BB && !fitsFrameworkBB(in, param.window(), out)) {
    return fail(DROVA_ERR_INVALID_PARAM, "Pooling Shape error");
  }
  // For BB the rule returns the given size and so agrees by itself; the test above is the one that
  // counts.
  const std::optional<Size> rule = param.outputSize(param.stPoolPad.appliedPads().around(in), out);
  if (rule == out) return kOk;
  // An absent rule must leave here, since the message below reads its sizes.
  if (!rule || param.stPoolPad.enPadTerm != 1) return DROVA_ERR_INVALID_PARAM;
  return how.refuse(DROVA_ERR_INVALID_PARAM, "iOutW0: %d, iOutW: %d, iOutH0: %d, iOutH: %d\n",
                    rule->width, out.width, rule->height, out.height);
}

// Pads count only with pad term 1, and in BB only if the windows would otherwise leave the map.
// With a side of 7, kernel 3 and stride 2, an output of 3 spans 2 * 2 + 3 = 7 and drops the pads;
// an output of 4 spans 9 and keeps them.
bool appliesPads(Size in, const PST_DROVAPOOLPARAM& param, Size out) {
  const Size extent = param.window().extent(out);
  const bool staysInside = extent.width <= in.width && extent.height <= in.height;
  return param.stPoolPad.enPadTerm == 1 && !(param.iFramework == DROVA_FRAMEWORK_BB && staysInside);
}

template <typename Kernel>
Result poolWith(const Kernel* kernel, const PST_DROVAPOOLTASK& task,
                const PST_DROVAPOOLPARAM& param, Execution how) {
  if (!kernel || how.portable()) return dvPoolingGeneric_c(task, param);
  // Channels are pooled independently, so a block needs just its own slices, with the same pads
  // and outside rule.
  return how.inBlocks(task.input.channels, [&](Range channels) {
    (*kernel)({task.input.slice(channels), task.output.slice(channels), task.pads, task.outside});
    return kOk;
  });
}

// `values` has a plane for each channel, of which the first value is written.
Result poolGlobally(const PST_DROVAIMG& in, i32 method, nn::Tensor<float> values,
                    const char* countName, Execution how) {
  if (in.iImgChnl != values.channels || in.iImgHgt < 1 || in.iImgWth < 1) {
    return how.refuse(DROVA_ERR_INVALID_PARAM,
                      "iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, %s: %d\n",
                      in.iImgHgt, in.iImgWth, in.iImgHgt * in.iImgWth, in.iImgChnl, countName,
                      values.channels);
  }
  if (!in.pfImgData || !values.data) {
    return how.refuse(DROVA_ERR_NULL_PTR, "pfInpDataBuf: %p, pfOutDataBuf: %p\n",
                      address(in.pfImgData), address(values.data));
  }
  // Float sums depend on the order of addition, so the two forms can differ in the last bits.
  const nn::SumOrder order = how.portable() ? nn::SumOrder::kOneByOne : nn::SumOrder::kFourLanes;
  return how.inBlocks(in.iImgChnl, [&](Range channels) {
    // Cropped to one value, so the rest of a larger output plane stays as it was.
    const nn::Tensor<float> dst = values.slice(channels).crop({0, 0, 1, 1});
    // Another method matches neither line, and the result is still kOk.
    if (method == DROVA_POOL_MAX) nn::globalMaximum(in.tensor().slice(channels), dst);
    if (method == DROVA_POOL_AVE) nn::globalAverage(in.tensor().slice(channels), order, dst);
    return kOk;
  });
}

}  // namespace

std::optional<Size> PST_DROVAPOOLPARAM::outputSize(Size padded, Size given) const {
  if (iFramework == DROVA_FRAMEWORK_BB) return given;
  if (iFramework != DROVA_FRAMEWORK_AA && iFramework != DROVA_FRAMEWORK_11) {
    logInfo("ERROR: Training Frame Only Support (Caffe, Tensorflow, Pytorch, Maxnet) .\n");
    return std::nullopt;
  }
  // Length 8, kernel 3 and stride 2 give 2.5 steps: 4 outputs in AA and 3 in 11. A length of 2
  // gives -0.5 steps: 1 output in AA, but 0 in 11, which no checked output matches.
  const auto side = [this](i64 length, int kernel, int stride) {
    if (stride == 0) return 0;
    const float steps = float(length - kernel) / float(stride);
    const float whole = iFramework == DROVA_FRAMEWORK_AA ? std::ceil(steps) : std::floor(steps);
    return clampTo<int>(truncateTo<i64>(whole) + 1);
  };
  return Size{side(padded.width, iKernelWth, iStrideWth),
              side(padded.height, iKernelHgt, iStrideHgt)};
}

Result dvPooling(const PST_DROVAIMG& in, const PST_DROVAPOOLPARAM& param, const PST_DROVAIMG& out,
                 Execution how) {
  // Comes before the size check, which divides by the strides in framework BB.
  if (const Result failure = checkArguments(in, param, out, how)) return failure;
  if (const Result failure = checkSize(in.size(), param, out.size(), how)) return failure;
  // Starts without pads and with the edge repeated; this stands unless the pads apply.
  PST_DROVAPOOLTASK task{in.tensor(), out.tensor()};
  if (appliesPads(in.size(), param, out.size())) {
    if (const Result failure = checkPad(param.stPoolPad)) return failure;
    task.pads = param.stPoolPad.pads();
    task.outside = param.stPoolPad.outside();
  }
  switch (param.enPoolMethod) {
    case DROVA_POOL_MAX:
      // The kernel is chosen by the window without its pads, which reach it through the task.
      return poolWith(kernelFor(kMaxKernels, param.window()), task, param, how);
    case DROVA_POOL_AVE:
      return poolWith(kernelFor(kAverageKernels, param.window()), task, param, how);
    default:
      return DROVA_ERR_INVALID_PARAM;
  }
}

Result dvGolbalPoolingVec(const PST_DROVAIMG& in, i32 enPoolMethod, const PST_DROVAIMG& out,
                          Execution how) {
  // The _neon form leaves the rest of a longer vector alone.
  const int length = how.portable() ? out.iImgWth : std::min(out.iImgWth, in.iImgChnl);
  // The vector is seen as length channels of 1x1, and a length other than the input's channel
  // count is refused. With 8 channels, a vector of 10 is cut to 8 in the _neon form but refused in
  // the portable one; a vector of 6 is refused in both.
  return poolGlobally(in, enPoolMethod, {out.pfImgData, {length, 1, 1}}, "pstOutVec->iVectLenth",
                      how);
}

Result dvGolbalPoolingImg(const PST_DROVAIMG& in, i32 enPoolMethod, const PST_DROVAIMG& out,
                          Execution how) {
  return poolGlobally(in, enPoolMethod, out.tensor(), "pstOutImg->iImgChnl", how);
}

Result dvPoolingGeneric_c(const PST_DROVAPOOLTASK& task, const PST_DROVAPOOLPARAM& param) {
  if (!task.input.data || !task.output.data) return DROVA_ERR_NULL_DATA;
  // The pads come from the task, not from param, because the caller may have decided that they do
  // not apply.
  const nn::Window window = param.window(task.pads);
  if (param.enPoolMethod == DROVA_POOL_MAX) {
    nn::maxPool(task.input, window, task.outside, task.output);
  } else if (param.enPoolMethod == DROVA_POOL_AVE) {
    nn::sumPool(task.input, window, task.outside, task.output);
    // Divides by the full kernel area, so cells outside the map weigh as much as those inside.
    nn::mapValues(task.output, task.output,
                  [cells = float(window.kernel.area())](float sum) { return sum / cells; });
  } else {
    return DROVA_ERR_INVALID_PARAM;
  }
  return kOk;
}

void MaxPooling::operator()(const PST_DROVAPOOLTASK& task) const {
  nn::maxPool(task.input, shape.window(task.pads), task.outside, task.output);
}

void AveragePooling::operator()(const PST_DROVAPOOLTASK& task) const {
  const nn::Tensor<float> output = task.output;
  // The input rows that the output's windows span: for 3 rows, stride 2 and an output height of 4
  // that is 3 * 2 + 3 = 9.
  const int rows = shape.window().extent(output.size()).height;
  ScratchMap rowSums({output.channels, rows, output.width});
  // This pass strides across but takes every row, and handles all the pads. Its first row is
  // already the top pad's, so the second pass needs no pads of its own.
  nn::sumPool(task.input, {{shape.columns, 1}, {shape.stride, 1}, {1, 1}, task.pads}, task.outside,
              rowSums);
  nn::sumPool(rowSums, {{1, shape.rows}, {1, shape.stride}}, {}, output);
  const int inFours = roundDown(output.width, 4);
  if (tailInOneRun) {
    nn::Window window = shape.window(task.pads);
    // Shifts the windows to the first output of the tail. With 8 outputs in fours, stride 2 and a
    // left pad of 1, the pad becomes -15, and output 8 starts at column 15 as before.
    window.pads.left -= inFours * shape.stride;
    nn::sumPool(task.input, window, task.outside,
                output.crop({inFours, 0, output.width, output.height}));
  }
  // Up to here the output holds sums, including the tail's, so this scaling has to come last.
  nn::forEachRow(output, output, [&](const float* sums, float* means) {
    for (int x = 0; x < output.width; ++x) {
      means[x] = x < inFours ? sums[x] * factor : tail(sums[x]);
    }
  });
}

}  // namespace lowlux::drova
