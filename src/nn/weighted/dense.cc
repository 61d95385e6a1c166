/*
 * Multiplies the whole input with one row of weights for each output value, or each plane with its
 * own weights. Float sums depend on the order of addition, so there is a plain loop and two forms
 * that add in lanes, each with fixed steps. The lane forms share the walk over blocks and differ
 * in how they add a block and join the lanes.
 */
#include "nn/weighted/dense.h"

#include <array>
#include <cmath>

namespace lowlux::nn {
namespace {

constexpr int kBlock = 8;

template <typename Filters, typename Sum = typename Filters::Sum>
Sum addProducts(Sum sum, ConstTensor<typename Filters::Value> src, const Filters& filters,
                i64 weight) {
  for (int c = 0; c < src.channels; ++c) {
    for (int y = 0; y < src.height; ++y) {
      for (int x = 0; x < src.width; ++x) {
        sum += filters.input(src.at(c, y, x)) * filters.weight(weight++);
      }
    }
  }
  return sum;
}

// Hands each whole block to addBlock(values, weights), and adds the other products to `sum`.
template <typename AddBlock>
float addBlocks(float sum, ConstTensor<float> src, const float* weights, AddBlock addBlock) {
  // Blocks do not cross from one plane into the next. Planes of 11 values give one block and three
  // single products each.
  const i64 count = src.size().area();
  for (int c = 0; c < src.channels; ++c, weights += count) {
    const float* values = src.values(c).data();
    i64 i = 0;
    for (; i + kBlock <= count; i += kBlock) addBlock(values + i, weights + i);
    for (; i < count; ++i) sum += values[i] * weights[i];
  }
  return sum;
}

float dotInFourLanes(float bias, ConstTensor<float> src, const float* weights) {
  std::array<float, 4> lanes{};
  const float rest = addBlocks(bias, src, weights, [&](const float* x, const float* w) {
    // The brackets fix the rounding: a lane takes the product from the first half of the block,
    // then the one from the second. The lanes carry on from plane to plane.
    for (int i = 0; i < 4; ++i) lanes[i] = (lanes[i] + x[i] * w[i]) + x[i + 4] * w[i + 4];
  });
  // `rest` already holds the bias and the single products, and meets the lanes last.
  return rest + ((lanes[0] + lanes[2]) + (lanes[1] + lanes[3]));
}

float dotInFusedLanes(float bias, ConstTensor<float> src, const float* weights) {
  std::array<float, kBlock> lanes{};
  const float rest = addBlocks(bias, src, weights, [&](const float* x, const float* w) {
    for (int i = 0; i < kBlock; ++i) lanes[i] = std::fma(x[i], w[i], lanes[i]);
  });
  for (int i = 0; i < 4; ++i) lanes[i] += lanes[i + 4];
  return rest + ((lanes[0] + lanes[1]) + (lanes[2] + lanes[3]));
}

// Value o of `dst` = valueOf(o).
template <typename T, typename ValueOf>
void generate(Tensor<T> dst, ValueOf valueOf) {
  // Counts the calls and ignores the coordinates, so the order in which fillPositions visits `dst`
  // decides which row of weights a value gets.
  int o = 0;
  fillPositions(dst, [&](int, int, int) { return valueOf(o++); });
}

}  // namespace

void dense(ConstTensor<float> src, const FloatFilters& filters, DotOrder order, Tensor<float> dst) {
  generate(dst, [&](int o) {
    const i64 row = o * src.shape().count();
    // Reads through at(), while the lanes run along each plane as one stretch of memory.
    if (order == DotOrder::kOneByOne) return addProducts(filters.start(o), src, filters, row);
    const auto dot = order == DotOrder::kFourLanes ? dotInFourLanes : dotInFusedLanes;
    return dot(filters.start(o), src, filters.weights + row);
  });
}

void dense(ConstTensor<u8> src, const ByteFilters& filters, Tensor<u8> dst) {
  generate(dst, [&](int o) {
    return filters.output(addProducts(filters.start(o), src, filters, o * src.shape().count()));
  });
}

void dotPlanes(ConstTensor<float> src, const FloatFilters& filters, Tensor<float> dst) {
  assert(src.channels == dst.channels);
  for (int c = 0; c < src.channels; ++c) {
    // Starts at zero because adding the bias first could round differently.
    const float sum = addProducts(0.0f, src.channel(c), filters, c * src.size().area());
    dst.at(c, 0, 0) = sum + filters.start(c);
  }
}

}  // namespace lowlux::nn
