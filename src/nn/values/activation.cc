/*
 * Applies activations value by value; sigmoid walks whole planes itself, because a value's place
 * in its plane decides which exponential it gets.
 */
#include "nn/values/activation.h"

namespace lowlux::nn {

void relu(ConstTensor<float> src, Tensor<float> dst) {
  // A NaN fails the comparison and passes through.
  mapValues(src, dst, [](float x) { return x < 0 ? 0 : x; });
}

void relu6(ConstTensor<float> src, Tensor<float> dst) {
  mapValues(src, dst, [](float x) { return std::clamp(x, 0.0f, 6.0f); });
}

void leakyRelu(ConstTensor<float> src, std::span<const float> slopes, Tensor<float> dst) {
  assert(slopes.size() == 1 || std::ssize(slopes) == src.channels);
  for (int c = 0; c < src.channels; ++c) {
    const float slope = slopes[slopes.size() == 1 ? 0 : c];
    mapValues(src.channel(c), dst.channel(c), [slope](float x) { return x < 0 ? slope * x : x; });
  }
}

void sigmoid(ConstTensor<float> src, Exponential exponential, Tensor<float> dst) {
  const int run = src.height * src.width;
  // With kPolynomialInFours, a plane of 10 values sends the first 8 through exp4 and the last 2
  // through std::exp in double.
  const int fast = polynomialCount(exponential, run);
  forEachRow(src.flattened(), dst.flattened(), [=](const float* from, float* to) {
    for (int i = 0; i < fast; ++i) to[i] = 1 / (exp4(-from[i]) + 1);
    for (int i = fast; i < run; ++i) {
      to[i] = static_cast<float>(1 / (std::exp(-double{from[i]}) + 1));
    }
  });
}

}  // namespace lowlux::nn
