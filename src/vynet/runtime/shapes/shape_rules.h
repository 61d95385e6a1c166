// The rules in the table of layer classes. Each may count on the numbers of tensors in its row.
// Most leave the output's fifth dimension alone.
#pragma once

#include "base/log.h"
#include "vynet/runtime/layer.h"

namespace lowlux::vynet::rules {

using Rule = Result(const Layer& layer);

// shape_rules.cc: the same shape, or one that the parameters give.
Rule stored, sameFour, sameFive, fromUser, toUser;
Rule eltwise, axpy, matMul, innerProduct, reduction, constExpand;
Rule upSample, upSample3D, resizeBilinear, resizeNearest, crop, cropResize, cropResizeToThree;
Rule nv21ToRgb, widthHalf, widthDouble, paramWidth, padFour, padFive, tile, unpool;
Rule sizeOfThirdInput, priorBox, detectionOutput;

// window_rules.cc: a window that slides over the input.
Rule convolution, convolution3D, deconvolution, pooling, pooling3D;

// layout_rules.cc: axes that are joined, split, reordered or worked along.
Rule flatten, reshape, permute, transpose, concat, concatFour, slice, stridedSlice;
Rule depth2Space, space2Depth, space2Batch, batch2Space, softmax;

// What the rules calculate with. An output's dimensions are clamped to 32 bits, and one that has
// thereby grown too large for its place does not run.
struct Sides {
  i64 n, c, h, w, fifth;
};
inline Sides sidesOf(const VynTensor& tensor) {
  const auto& [n, c, h, w, fifth] = tensor.dims;
  return {n, c, h, w, fifth};
}

// Truncates toward zero; a divisor of 0 gives 0.
constexpr i64 quotient(i64 a, i64 b) { return b == 0 ? 0 : a / b; }
constexpr i64 remainderOf(i64 a, i64 b) { return a - quotient(a, b) * b; }

// The parameters of a layer that has no record of its own.
inline i32* wordsOf(const Layer& layer) { return &layer.params<i32>(); }

inline Result setOutput(const Layer& layer, i64 n, i64 c, i64 h, i64 w) {
  Dimensions& out = layer.output().dims;
  out = {clampTo<i32>(n), clampTo<i32>(c), clampTo<i32>(h), clampTo<i32>(w), out.fifth};
  return kOk;
}

inline Result setOutputSize(const Layer& layer, i64 h, i64 w) {
  return setOutput(layer, layer.input().dims.n, layer.input().dims.c, h, w);
}

inline Result refuse(Result result, const char* message) {
  printLine("%s", message);
  return result;
}

template <int kChannels>
Result withChannels(const Layer& layer) {
  const Dimensions in = layer.input().dims;
  return setOutput(layer, in.n, kChannels, in.h, in.w);
}

// N, C, H and W stand in the parameters, from this word on.
template <int kFirst>
Result shapeInWords(const Layer& layer) {
  const i32* dims = wordsOf(layer) + kFirst;
  return setOutput(layer, dims[0], dims[1], dims[2], dims[3]);
}

// H and W likewise.
template <int kFirst>
Result sizeInWords(const Layer& layer) {
  return setOutputSize(layer, wordsOf(layer)[kFirst], wordsOf(layer)[kFirst + 1]);
}

}  // namespace lowlux::vynet::rules
