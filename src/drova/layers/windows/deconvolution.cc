/*
 * Computes a transposed convolution and offers some of its building blocks to callers. The layer's
 * entry point checks the shapes, packs the maps and weights into a task and passes it on. The
 * group step puts the weights in output-first order if the task will be split, then runs
 * nn::deconvolve on the parts. The remaining functions work directly on the caller's tensors and
 * share no state with the layer.
 */
#include "drova/layers/windows/deconvolution.h"

#include "drova/layers/windows/convolution.h"

namespace lowlux::drova {
namespace {

Result check(const PST_DROVAIMG& in, const PST_DROVADECONVPARAM& param, const PST_DROVAIMG& out,
             Execution how) {
  const int groups = param.iGroup;
  // Has to come first: the remainders below would divide by zero for 0 groups.
  if (groups < 1) return fail(DROVA_ERR_DECONV_PARAM, "groups: %d \n", groups);
  if (in.iImgChnl % groups != 0 || out.iImgChnl % groups != 0) {
    return fail(DROVA_ERR_DECONV_PARAM, "InCh/group: %d, OutCh/group: %d\n", in.iImgChnl % groups,
                out.iImgChnl % groups);
  }
  // A portable run takes any framework here, and param.order() then reads whatever is not AA as
  // output-first.
  if (!how.portable() && param.iFramework != DROVA_FRAMEWORK_AA &&
      param.iFramework != DROVA_FRAMEWORK_BB) {
    return fail(DROVA_ERR_DECONV_PARAM, "Deconv Net Frame Error \n");
  }
  // The sizes follow a convolution read backwards: the output with its pads must equal what the
  // window spans over the input's positions. With 4 inputs, kernel 4 and stride 2 that is 3 * 2 +
  // 4 = 10, so pads of 1 and 1 need an output of 8.
  const nn::Window window = param.window();
  const bool fits = window.isWellFormed() && !window.pads.anyNegative() &&
                    window.pads.around(out.size()) == window.extent(in.size());
  return fits ? kOk : DROVA_ERR_DECONV_PARAM;
}

}  // namespace

Result dvDeconv(const PST_DROVAIMG& in, const PST_DROVADECONVPARAM& param, const PST_DROVAIMG& out,
                Execution how) {
  if (const Result failure = check(in, param, out, how)) {
    return how.refuse(failure, "%x \n", failure);
  }
  // For 8 input channels in 2 groups and a 4x4 kernel this is 4 * 16 = 64, the step from one
  // output's weights to the next in output-first order.
  const i64 weightsPerOutput = in.iImgChnl / param.iGroup * param.window().kernel.area();
  const PST_DROVADECONVTASK layer{in.tensor(),
                                  filtersOf(param.stKnlMat, param.stBiasVect, param.iBiasTerm),
                                  weightsPerOutput, out.tensor(), param.iGroup};
  return logged(dvDeconvGroup_neon(layer, param, how));
}

Result dvDeconvGroup_neon(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param,
                          Execution how) {
  if (!task.filters.weights) return DROVA_ERR_DECONV_MALLOC;
  PST_DROVADECONVTASK layer = task;
  nn::WeightOrder order = param.order();
  // Declared outside the branch because the task points into it until the run ends.
  Buffer<float> reordered;
  if (task.splits(how)) {  // The weights of a few outputs must lie together.
    const int groups = task.groups;
    const nn::KernelCounts counts{groups, task.output.channels / groups,
                                  task.input.channels / groups, param.window().kernel.area()};
    reordered = dvFastMalloc_Align16Byte(task.output.channels * task.weightsPerOutput);
    dvDeconvReorderKernel(task.filters.weights, order, counts, reordered.data());
    layer.filters.weights = reordered.data();
    order = nn::WeightOrder::kOutputFirst;
  }
  // Parts of a split layer have a single group; an unsplit layer arrives whole, with its own
  // groups and weight order.
  return layer.run(how, [&](const PST_DROVADECONVTASK& part) {
    nn::deconvolve(part.input, part.filters, order, param.window(), part.groups, part.output);
  });
}

void DirectDeconvolution::operator()(const PST_DROVADECONVTASK& task) const {
  nn::deconvolve(task.input, task.filters, nn::WeightOrder::kOutputFirst, shape.window(),
                 task.groups, task.output);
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

// A matrix product is a 1x1 convolution without bias: the rows of y are input channels, and each
// row of x holds the y.channels weights of one output.
void dvDeconvGemm_neon(const float* x, nn::ConstTensor<float> y, nn::Tensor<float> z) {
  dvConv1x1S1_neon({y, {x}, y.channels, z});
}

void dvDeconvCol2Im(nn::ConstTensor<float> taps, const nn::Window& window, nn::Tensor<float> dst) {
  const auto [columns, rows] = window.kernel;
  for (int c = 0; c < dst.channels; ++c) fillPlane(dst.plane(c), 0.f);
  for (int tap = 0; tap < taps.channels; ++tap) {
    // With a 3x3 window, tap 14 belongs to channel 14 / 9 = 1, column 14 % 3 = 2 and row 14 / 3 %
    // 3 = 1.
    const Plane<float> plane = dst.plane(tap / columns / rows);
    const Point<int> first{tap % columns - window.pads.left,
                           tap / columns % rows - window.pads.top};
    // Steps that land in the pads are dropped. A first.x of -1 with stride 2 starts at step 1,
    // which writes column 1.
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
