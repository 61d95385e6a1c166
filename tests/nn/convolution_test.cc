/*
 * Checks convolution and its transpose against obvious forms, for float and byte filters, over
 * layers chosen for strides, dilations, groups and padding. Each layer runs under two border
 * rules, then backwards as a deconvolution when its padding leaves an output. Small hand-worked
 * cases pin down byte rounding, a layer without inputs and the order of the weights.
 */
#include <gmock/gmock.h>

#include "support/tensors.h"

namespace lowlux::nn {
namespace {

using test::GappedTensor;
using test::randomValues;
using test::valuesOf;
using testing::ElementsAre;

struct Layer {
  const char* name;
  Shape input;
  int outputs;
  int groups;
  Window window;

  // Each output sees only its own group's inputs: 6 outputs, 4 channels, 2 groups and a 2x3 kernel
  // need 6 * 4 / 2 * 6 = 72 weights. Multiplying first keeps the division exact when the groups
  // divide the channels.
  i64 weightCount() const { return outputs * input.channels / groups * window.kernel.area(); }
  Shape output(Size size) const { return {outputs, size.height, size.width}; }
};

const Layer kLayers[] = {
    {"every kind of tile", {3, 9, 21}, 7, 1, {{3, 3}, {1, 1}, {1, 1}, {1, 1, 1, 1}}},
    {"several bands", {24, 23, 41}, 1, 1, {{3, 3}, {2, 2}, {1, 1}, {1, 1, 1, 1}}},
    {"pointwise", {5, 4, 4}, 4, 1, {}},
    {"stride beyond the kernel", {2, 8, 11}, 2, 1, {{1, 2}, {2, 3}}},
    {"depthwise", {3, 6, 5}, 3, 3, {{5, 5}, {2, 1}, {1, 1}, {2, 2, 2, 2}}},
    {"groups, nothing square", {4, 11, 13}, 6, 2, {{2, 3}, {3, 2}, {4, 3}, {3, 0, 1, 2}}},
    {"windows wholly outside", {1, 1, 1}, 1, 1, {{2, 2}, {1, 1}, {1, 1}, {3, 4, 2, 3}}},
};

template <typename Filters, typename T = typename Filters::Value>
void expectObviousResults(const Layer& layer, const Filters& filters) {
  const Window& window = layer.window;
  const GappedTensor<T> src(layer.input, randomValues<T>(layer.input.count(), 1), 2);
  for (const Outside<T> outside : {Outside<T>{Border::kConstant, 3}, Outside<T>{Border::kRepeat}}) {
    const GappedTensor<T> dst(layer.output(window.positionsOn(src.size())), {}, 1);
    // Floats are compared for equality too, so a change in the order of additions can show up
    // here.
    convolve(src, filters, window, layer.groups, outside, dst);
    EXPECT_EQ(valuesOf(dst),
              test::plainConvolution(src, filters, window, layer.groups, outside, dst.shape()));
  }
  // The transposed output is the area the windows cover, less the padding.
  const Size cut = window.pads.inside(window.extent(src.size())).size();
  // In the last layer the covered area is 2x2 and the padding takes more than that, so there is
  // nothing to deconvolve into.
  if (cut.height < 1) return;
  const GappedTensor<T> dst(layer.output(cut), {}, 1);
  deconvolve(src, filters, WeightOrder::kOutputFirst, window, layer.groups, dst);
  EXPECT_EQ(valuesOf(dst),
            test::plainDeconvolution(src, filters, window, layer.groups, dst.shape()));
}

TEST(Convolution, AndItsTransposeGiveTheBitsOfTheObviousForms) {
  for (const Layer& layer : kLayers) {
    SCOPED_TRACE(layer.name);
    const auto weights = randomValues<float>(layer.weightCount(), 2);
    const auto bias = randomValues<float>(layer.outputs, 3);
    expectObviousResults(layer, FloatFilters{weights.data(), bias.data()});
    const auto bytes = randomValues<u8>(layer.weightCount(), 4);
    const auto wideBias = randomValues<i32>(layer.outputs, 5);
    expectObviousResults(layer, ByteFilters{bytes.data(), wideBias.data(), 120, 130, 125, {3, 11}});
  }
}

TEST(Convolution, BytesCountFromTheirZeroPointsAndRoundHalvesUpwards) {
  const GappedTensor<u8> src({1, 1, 4}, {13, 7, 255, 0});
  const u8 weight = 103;
  const i32 bias = -6;
  const GappedTensor<u8> dst(src.shape());
  convolve(src, {&weight, &bias, 10, 100, 12, {1, 1}}, {}, 1, {}, dst);
  // The first byte is (13 - 10) * (103 - 100) - 6 = 3, halved to 1.5, rounded to 2 and offset by
  // 12. The second is -15 / 2 = -7.5, which rounds up to -7 and gives 5. The others clamp to 255
  // and 0.
  EXPECT_THAT(valuesOf(dst), ElementsAre(14, 5, 255, 0));
}

TEST(Convolution, WithoutInputChannelsGivesTheBias) {
  const float bias = 5;
  const GappedTensor<float> dst({1, 1, 2});
  // With zero input channels there are no weights to read, so their pointer may be null.
  convolve({nullptr, {0, 1, 2}}, FloatFilters{nullptr, &bias}, {}, 1, {}, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(5, 5));
}

TEST(Deconvolution, ReadsWeightsWithTheInputChannelFirst) {
  const float weights[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
  const GappedTensor<float> src({4, 1, 1}, {1, 100, 1, 100});
  const GappedTensor<float> dst({6, 1, 1});
  deconvolve(src, {weights}, WeightOrder::kInputFirst, {}, 2, dst);
  // The weights are one row of three outputs per input channel. The first group mixes inputs 0 and
  // 1, so output 0 is 1 * 1 + 100 * 4 = 401; the second starts at weight 7, giving 7 + 100 * 10 =
  // 1007.
  EXPECT_THAT(valuesOf(dst), ElementsAre(401, 502, 603, 1007, 1108, 1209));

  float reordered[12];
  // One group, two outputs, three inputs and two weights per kernel: the pairs go from three rows
  // of two to two rows of three, and each pair stays together.
  reorderWeights(weights, WeightOrder::kInputFirst, {1, 2, 3, 2}, reordered);
  EXPECT_THAT(reordered, ElementsAre(1, 2, 5, 6, 9, 10, 3, 4, 7, 8, 11, 12));
}

}  // namespace
}  // namespace lowlux::nn
