#include "drova/layers/windows/deconvolution.h"

#include <vector>

#include "drova/layers/windows/convolution.h"

namespace lowlux::drova {
namespace {

Result check(const PST_DROVAIMG& in, const PST_DROVADECONVPARAM& param, const PST_DROVAIMG& out,
             Execution how) {
  const int groups = param.iGroup;
  if (groups < 1) return fail(DROVA_ERR_DECONV_PARAM, "groups: %d \n", groups);
  if (in.iImgChnl % groups != 0 || out.iImgChnl % groups != 0) {
    return fail(DROVA_ERR_DECONV_PARAM, "InCh/group: %d, OutCh/group: %d\n", in.iImgChnl % groups,
                out.iImgChnl % groups);
  }
  if (!how.portable() && param.iFramework != DROVA_FRAMEWORK_AA &&
      param.iFramework != DROVA_FRAMEWORK_BB) {
    return fail(DROVA_ERR_DECONV_PARAM, "Deconv Net Frame Error \n");
  }
  const nn::Pads pads = param.stPad.appliedPads();
  const bool fits = param.window().isWellFormed() && !pads.anyNegative() &&
                    pads.around(out.size()) == param.window().extent(in.size());
  return fits ? kOk : DROVA_ERR_DECONV_PARAM;
}

// Without what the pads cut off.
nn::Window cutWindowOf(const PST_DROVADECONVPARAM& param) {
  nn::Window window = param.window();
  window.pads = param.stPad.appliedPads();
  return window;
}

nn::KernelCounts countsOf(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param) {
  return {1, task.output.channels, task.input.channels, param.window().kernel.area()};
}

// Lets `compute` write the full result, and leaves what the pads keep of it in the task's output.
Result throughFullSize(PST_DROVADECONVTASK task, const PST_DROVADECONVPARAM& param,
                       FunctionRef<Result(const PST_DROVADECONVTASK&)> compute) {
  const Size size = param.window().extent(task.input.size());
  if (size == task.output.size()) return compute(task);
  const ScratchMap full({task.output.channels, size.height, size.width});
  const nn::Tensor<float> output = std::exchange(task.output, full);
  if (const Result failure = compute(task)) return failure;
  return dvCutBorder(full, param.stPad, output);
}

Result deconvolveDirectly(const DirectDeconvolution& kernel, PST_DROVADECONVTASK task,
                          const PST_DROVADECONVPARAM& param, Execution how) {
  const Buffer<float> reordered =
      dvFastMalloc_Align16Byte(task.output.channels * task.weightsPerOutput);
  if (const Result failure = dvDeconvReorderKernel(task.filters.weights, param.order(),
                                                   countsOf(task, param), reordered.data())) {
    return failure;
  }
  task.filters.weights = reordered.data();
  return throughFullSize(task, param, [&](const PST_DROVADECONVTASK& full) {
    return how.inBlocks(full.output.channels, [&](Range channels) {
      kernel(full.outputs(channels));
      return kOk;
    });
  });
}

void deconvolveAsProduct(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param) {
  const nn::KernelCounts counts = countsOf(task, param);
  std::vector<float> matrix;  // [output][tap][input]
  for (int o = 0; o < counts.outputs; ++o) {
    for (int tap = 0; tap < counts.taps; ++tap) {
      for (int i = 0; i < counts.inputs; ++i) {
        matrix.push_back(task.filters.weights[counts.offset(param.order(), 0, o, i) + tap]);
      }
    }
  }
  const ScratchMap product(
      {clampTo<int>(counts.outputs * counts.taps), task.input.height, task.input.width});
  dvDeconvGemm_neon(matrix.data(), task.input, product);
  dvDeconvCol2Im(product, cutWindowOf(param), task.output);
  if (task.filters.bias) dvAddChannelBias_neon(task.output, task.filters.bias);
}

void deconvolvePlainly(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param,
                       int groups) {
  nn::deconvolve(task.input, task.filters, param.order(), cutWindowOf(param), groups, task.output);
}

}  // namespace

Result dvDeconv(const PST_DROVAIMG& in, const PST_DROVADECONVPARAM& param, const PST_DROVAIMG& out,
                Execution how) {
  if (const Result failure = check(in, param, out, how)) {
    return how.refuse(failure, "%x \n", failure);
  }
  const int groups = param.iGroup;
  const PST_DROVADECONVTASK layer{
      in.tensor(), filtersOf(param.stKnlMat, param.stBiasVect, param.iBiasTerm),
      in.iImgChnl / groups * param.window().kernel.area(), out.tensor()};
  if (how.portable()) {
    deconvolvePlainly(layer, param, groups);
    return kOk;
  }
  if (groups > 1 && groups == in.iImgChnl && groups == out.iImgChnl) {
    how.iTaskMode = kOnCallingThread;
    if (dvDeconvDwK4S2_neon.shape.serves(param.window())) {
      return throughFullSize(layer, param, [](const PST_DROVADECONVTASK& full) {
        dvDeconvDwK4S2_neon(full);
        return kOk;
      });
    }
  }
  for (int g = 0; g < groups; ++g) {
    if (const Result failure = dvDeconvGroup_neon(layer.group(g, groups), param, how)) {
      return logged(failure);
    }
  }
  return kOk;
}

Result dvDeconvGroup_neon(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param,
                          Execution how) {
  if (const DirectDeconvolution* kernel = kernelFor(dvDeconvKernelTable, param.window())) {
    return deconvolveDirectly(*kernel, task, param, how);
  }
  if (param.window().dilation == Size{1, 1}) {
    try {
      deconvolveAsProduct(task, param);
      return kOk;
    } catch (const std::bad_alloc&) {  // The plain form needs next to no memory.
    }
  }
  deconvolvePlainly(task, param, 1);
  return kOk;
}

void DirectDeconvolution::operator()(const PST_DROVADECONVTASK& task) const {
  nn::deconvolve(task.input, task.filters, nn::WeightOrder::kOutputFirst, shape.window(),
                 depthwise ? task.output.channels : 1, task.output);
}

Result dvDeconvReorderKernel(const float* weights, nn::WeightOrder order,
                             const nn::KernelCounts& counts, float* dst) {
  if (!weights || !dst) return DROVA_ERR_DECONV_MALLOC;
  nn::reorderWeights(weights, order, counts, dst);
  return kOk;
}

Result dvCutBorder(nn::ConstTensor<float> src, const PST_DROVAPAD& pad, nn::Tensor<float> dst) {
  if (!nn::isCutOf(src.shape(), pad.pads(), dst.shape())) return DROVA_ERR_DECONV_PARAM;
  nn::cutBorder(src, pad.pads(), dst);
  return kOk;
}

void dvDeconvGemm_neon(const float* x, nn::ConstTensor<float> y, nn::Tensor<float> z) {
  dvConv1x1S1_neon({y, {x}, y.channels, z});
}

void dvDeconvCol2Im(nn::ConstTensor<float> taps, const nn::Window& window, nn::Tensor<float> dst) {
  const auto [columns, rows] = window.kernel;
  for (int c = 0; c < dst.channels; ++c) fillPlane(dst.plane(c), 0.f);
  for (int tap = 0; tap < taps.channels; ++tap) {
    const Plane<float> plane = dst.plane(tap / columns / rows);
    const Point<int> first{tap % columns - window.pads.left,
                           tap / columns % rows - window.pads.top};
    const Range xs = nn::stepsInside(first.x, window.stride.width, taps.width, plane.width);
    const Range ys = nn::stepsInside(first.y, window.stride.height, taps.height, plane.height);
    for (int y = ys.begin; y < ys.end; ++y) {
      for (int x = xs.begin; x < xs.end; ++x) {
        plane.at(first.x + x * window.stride.width, first.y + y * window.stride.height) +=
            taps.at(tap, y, x);
      }
    }
  }
}

}  // namespace lowlux::drova
