/*
 * Lays out the prior boxes of a feature map together with their variances. The layer entry refuses
 * byte output and in-place use, then has the generator fill each output item. The generator
 * compares the number of shapes with the room in `dst` before it writes anything. The inputs give
 * only their sizes: the first that of the feature map, the second that of the image.
 */
#include <cmath>

#include "vynet/ops/detection/detection.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

using nn::kValuesPerBox;

constexpr double kNegligible = 1e-6;

template <int kCapacity>
std::span<const float> entriesOf(const FloatList<kCapacity>& list) {
  // The cap keeps a count larger than the array from reaching past its end. The span points into
  // `list`, which must outlive it.
  return std::span(list.values).first(std::min<u32>(list.count, kCapacity));
}

float stepOf(float given, int image, int features) {
  // A step of about 0 means that it follows from the sizes: an image 300 wide over 38 cells gives
  // about 7.89. The cast comes before the division, which would otherwise drop the fraction.
  return std::abs(given) < kNegligible ? static_cast<float>(image) / features : given;
}

}  // namespace

Result mf_Vyn_PriorBox_Generate(Size features, Size image, const PriorBoxParams& params,
                                nn::Tensor<float> dst) {
  std::vector<float> ratios;  // the squares are there anyway
  for (const float ratio : entriesOf(params.aspectRatios)) {
    if (std::abs(ratio - 1.0) >= kNegligible) ratios.push_back(ratio);
  }
  const nn::PriorShapes shapes = {entriesOf(params.minSizes), entriesOf(params.maxSizes), ratios};
  // Maximum sizes are optional, but if there are some, each minimum size needs one.
  const bool paired = shapes.maxSizes.empty() || shapes.maxSizes.size() >= shapes.minSizes.size();
  if (!paired || static_cast<i64>(shapes.count()) != params.boxesPerCell || dst.channels < 2 ||
      dst.size().area() != features.area() * params.boxesPerCell * kValuesPerBox) {
    return kErrArgument;
  }

  // A side given in the parameters replaces that of the input, each on its own. This has to come
  // before the steps, which are derived from it.
  if (params.image.width != 0) image.width = params.image.width;
  if (params.image.height != 0) image.height = params.image.height;
  const Point<float> step = {stepOf(params.step.width, image.width, features.width),
                             stepOf(params.step.height, image.height, features.height)};
  float* next = dst.data;
  for (int y = 0; y < features.height; ++y) {
    for (int x = 0; x < features.width; ++x) {
      // The centre of a cell is the step times its shifted index: with step 8 and offset 0.5, cell
      // 2 lies at 20. Each call returns where the next cell's boxes begin.
      next = nn::writePriors(shapes, {step.x * (x + params.offset), step.y * (y + params.offset)},
                             image, next);
    }
  }
  if (params.clip) {
    // Only the boxes are clipped; the variances in the second plane stay as given.
    for (float& value : dst.values(0)) value = std::clamp(value, 0.0f, 1.0f);
  }
  const std::span<float> variances = dst.values(1);
  // A single variance serves for each value; otherwise they repeat from box to box.
  const int period = params.variances.count == 1 ? 1 : kValuesPerBox;
  for (std::size_t i = 0; i < variances.size(); ++i) {
    variances[i] = params.variances.values[i % period];
  }
  return kOk;
}

Result mf_Vyn_PriorBox_OpEnv_Forward(const Layer& layer) {
  const VynTensor& out = layer.output();
  if (!isFloat(out)) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Type (U8) in priorbox.");
  }
  if (out.data == layer.input().data) {
    return report(kErrUnsupported, thisFile(), "Error: Unsupported Inplace Operation in priorbox.");
  }
  Result result = kOk;
  for (int n = 0; n < out.dims.n && result == kOk; ++n) {
    result =
        mf_Vyn_PriorBox_Generate(shapeOf(layer.input(0)).size(), shapeOf(layer.input(1)).size(),
                                 layer.params<PriorBoxParams>(), itemOf<float>(out, n));
  }
  return report(result, thisFile(), "Error: mf_Vyn_PriorBox_Generate.");
}

}  // namespace lowlux::vynet
