// The kernel class of the Convolution layer.
#include <utility>
#include <vector>

#include "base/parallel.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/filters/any_window.h"
#include "vynet/ops/filters/inner_product.h"
#include "vynet/ops/filters/variants.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// These names are the origin in messages, also for helpers that both paths share.
constexpr const char* kFloatPath = "mf_Vyn_Conv_FLOAT_OpEnv_KnlSlide";
constexpr const char* kBytePath = "mf_Vyn_Conv_Quant_OpEnv_KnlSlide";

// Pads count only if one of them is positive.
nn::Window windowOf(const FilterParams& params) {
  nn::Window window = params.window();
  if (!window.pads.anyPositive()) window.pads = {};
  return window;
}

// Has to pass before the work starts, because convolveInParts and FilterCall::group divide by the
// group count.
template <typename Filters>
Result checkLayer(const FilterCall<Filters>& call, const FilterParams& params, const char* path) {
  if (!call.splitsInto(params.groups)) {
    return report(kErrArgument, path, "[ERROR]: Group convolution error.");
  }
  if (!params.window().isWellFormed()) {
    return report(kErrArgument, path, "[ERROR] Kernel, stride and dilation must be positive.");
  }
  return kOk;
}

// A kernel from 8 x 8 on that covers the input is a dot product, which adds in another order. The
// plain 9 x 9 is the one exception: it stays a convolution, unless it is depthwise.
bool isDotProduct(const VynConvArgs& call, const FilterParams& params) {
  constexpr Size kSmallest = {8, 8};
  // The pads are taken as given here, which makes no difference, since only a positive one counts
  // below.
  const nn::Window window = params.window();
  // A 10 x 10 kernel on a 10 x 10 input with a 1 x 1 output qualifies, while 7 x 7 on 7 x 7 is too
  // small. Float sums depend on the order of adding, so a change to these conditions can change
  // the last digits of results.
  return covers(window.kernel, kSmallest) && window.kernel == call.input.size() &&
         call.output.size() == Size{1, 1} && !window.pads.anyPositive() &&
         (call.isDepthwise(params.groups) || !mf_Vyn_Conv9x9s1_Neon_FL.shape.serves(window));
}

Result multiplyWholePlanes(const VynConvArgs& call, int groups, Size kernel) {
  // isDotProduct has already found the kernel as large as the input, which this routine checks
  // again.
  if (call.isDepthwise(groups)) return mf_Vyn_Conv_Full_Neon_FL(&call, kernel);
  for (int g = 0; g < groups; ++g) {
    // With 8 input channels, 4 output channels and 2 groups, group 1 takes inputs 4 to 7 and
    // outputs 2 and 3. Its weights begin after those of 2 outputs, each with 4 times the kernel's
    // area.
    const VynConvArgs group = call.group(g, groups, kernel);
    mf_Vyn_InnerProduct_Neon_FL(&group);
  }
  return kOk;
}

// In runs of rows, side by side, where there is enough to multiply. A run sees its own first row as
// the first of all, and so has fewer pads above it.
void convolveInParts(const VynConvArgs& call, const nn::Window& window, int groups) {
  constexpr int kRowsPerPart = 4;
  constexpr i64 kWorthParts = 2'000'000;
  const nn::Tensor<float> output = call.output;
  // The number of multiplications: 64 outputs of 56 x 56 from 64 inputs with a 3 x 3 kernel need
  // about 115 million, which makes 14 parts of 4 rows. With 8 outputs of 16 x 16 from 8 inputs it
  // is 147,456, and one part does it all.
  const i64 products =
      output.shape().count() * (call.input.channels / groups) * window.kernel.area();
  const int parts = products < kWorthParts ? 1 : ceilDiv(output.height, kRowsPerPart);
  parallelFor({0, output.height}, parts, [&](Range rows) {
    nn::Window shifted = window;
    // Output row r starts at input row r * stride - top. For a run from row 4 with stride 2 and a
    // top pad of 1, the new pad is 1 - 8 = -7, so the run starts at input row 7. A negative pad is
    // thus valid here, though not in the layer's parameters. The product is taken in 64 bits and
    // then brought back into the range of an int.
    shifted.pads.top = clampTo<int>(window.pads.top - i64{rows.begin} * window.stride.height);
    // Each run writes only its own rows of the output and shares the input and filters for
    // reading.
    nn::convolve(call.input, call.filters, shifted, groups, {},
                 output.crop({0, rows.begin, output.width, rows.end}));
  });
}

Result convolveFloats(const VynConvArgs& call, const FilterParams& params) {
  const nn::Window window = windowOf(params);
  // windowOf has dropped the pads if none was positive, so this catches a mix, such as 1 at the
  // top and -1 at the left.
  if (window.pads.anyNegative()) {
    return report(kErrArgument, kFloatPath, "[ERROR] mf_Vyn_MakeBorder3D_Neon_FL");
  }
  if (const Result result = checkLayer(call, params, kFloatPath)) return result;
  // The choice comes after checkLayer, since both ways rely on a valid group count.
  if (isDotProduct(call, params)) return multiplyWholePlanes(call, params.groups, window.kernel);
  convolveInParts(call, window, params.groups);
  return kOk;
}

Result convolveBytes(const VynConvArgsU8& call, const FilterParams& params, u8 padValue) {
  if (const Result result = checkLayer(call, params, kBytePath)) return result;
  // The border is filled with the input's zero point, the byte that stands for a real 0. Bytes
  // have no separate way for kernels that cover the input.
  nn::convolve(call.input, call.filters, windowOf(params), params.groups,
               {Border::kConstant, padValue}, call.output);
  return kOk;
}

// A second input holds the weights, one kernel in each item of its batch.
Result gatherWeights(const Layer& layer, const FilterParams& params, std::vector<float>& weights) {
  const VynTensor& kernels = layer.input(1);
  // Each item must be a single plane, since only plane 0 is copied below.
  if (kernels.dims.c != 1 || !isFloat(kernels)) {
    return report(kErrUnsupported, kFloatPath, "[ERROR] Unsupported Convolution.");
  }
  for (int n = 0; n < kernels.dims.n; ++n) {
    const std::span<const float> kernel = itemOf<const float>(kernels, n).values(0);
    // The copies lie back to back, in the order of the batch. For 16 outputs, 8 inputs, one group
    // and a 3 x 3 kernel, 128 items give 1152 weights.
    weights.insert(weights.end(), kernel.begin(), kernel.end());
  }
  // Only the total is compared, and weights beyond it are accepted.
  if (std::ssize(weights) < volumeOf(weightDimsOf(layer, params))) {
    return report(kErrArgument, kFloatPath, "[ERROR] The second input has too few weights.");
  }
  return kOk;
}

Result mf_Vyn_Conv_FLOAT_OpEnv_KnlSlide(const Layer& layer) {
  const auto& params = layer.params<ConvolutionParams>();
  if (layer.input().dims.n != layer.output().dims.n) {
    return report(kErrArgument, kFloatPath,
                  "Error: The batch size of input and output is not equal.");
  }
  if (layer.inputCount() > 2) {
    return report(kErrArgument, kFloatPath, "[ERROR] The number of input is wrong.");
  }
  // Weights that the layer lacks are null at this point and not yet an error, because a second
  // input may still supply them. That is why checkFilters comes after the gathering.
  nn::FloatFilters filters =
      floatFiltersOf(layer, weightDimsOf(layer, params.filter), params.filter.biasFlag);
  // The filters point into this vector, so it has to live until the whole batch is done.
  std::vector<float> gathered;
  if (layer.inputCount() == 2) {
    if (const Result result = gatherWeights(layer, params.filter, gathered)) return result;
    // Only the weights are replaced; the biases still come from the layer.
    filters.weights = gathered.data();
  }
  if (const Result result = checkFilters(filters, params.filter.biasFlag, kFloatPath)) {
    return result;
  }
  return runBatch<float>(layer, [&](auto input, auto output) {
    if (const Result result = convolveFloats({input, output, filters}, params.filter)) {
      return result;
    }
    // The activation works on the finished output of the same item, and is not reached if the
    // convolution failed.
    return applyFusedActivation(params.activation, layer.slopes(), output, kFloatPath,
                                {"convolution"});
  });
}

Result mf_Vyn_Conv_Quant_OpEnv_KnlSlide(const Layer& layer) {
  // This has to come first, because byteFiltersOf reads the zero point of blob 0.
  if (layer.blobCount() == 0) return reportShortBlob(kBytePath);
  const auto& params = layer.params<ConvolutionParams>();
  // Not const, because the input's zero point is taken out below. With a zero point of 128, the
  // border is filled with 128 and the filters go on with 0.
  nn::ByteFilters filters = byteFiltersOf(layer, weightDimsOf(layer, params.filter),
                                          params.filter.biasFlag, params.multiplier, params.shift);
  if (const Result result = checkFilters(filters, params.filter.biasFlag, kBytePath)) return result;
  // A model's biases already allow for the input's zero point, which is left to fill the border.
  const u8 padValue = std::exchange(filters.inputZero, 0);
  return runBatch<u8>(layer, [&](auto input, auto output) {
    return convolveBytes({input, output, filters}, params.filter, padValue);
  });
}

}  // namespace

Result mf_Vyn_Conv_OpEnv_Forward(const Layer& layer) {
  // Only the input's type picks the path. runBatch then refuses an output of another type.
  if (isFloat(layer.input())) {
    return report(mf_Vyn_Conv_FLOAT_OpEnv_KnlSlide(layer), thisFile(), "[ERROR] %s", kFloatPath);
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_Conv_Quant_OpEnv_KnlSlide(layer), thisFile(), "[ERROR] %s", kBytePath);
  }
  return reportDataType(thisFile());
}

}  // namespace lowlux::vynet
