/*
 * Checks the convolution, deconvolution and inner product layers as a whole, through their
 * parameters and blobs. One test runs the shapes in kFilters through both filter layers, in floats
 * and in bytes, and compares them with the plain reference loops from the test support. The other
 * holds small hand-computed cases for activations, odd pads, weights that arrive as an input, and
 * refusals. Both end in expectLayer, so a new kernel path needs a row in kFilters and a new rule
 * needs a LayerCase.
 */
#include "support/tensors.h"
#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

using enum OpType;
using test::randomValues;

Blob floats(std::vector<float> values) { return Blob(values); }
// The zero point travels with the blob, which is how the layer learns the zero of its weights.
Blob bytes(std::vector<u8> values, i32 zeroPoint = 0) {
  return Blob(values, VYN_LAYOUT_FILTERS, zeroPoint);
}
Blob integers(std::vector<i32> values) { return Blob(values); }

// One for each way through the kernels.
const struct {
  const char* name;
  nn::Shape input;
  // The kernel here is height first, while nn::Window takes the width first; filter.window()
  // converts between them.
  FilterParams filter;
} kFilters[] = {
    {"groups",
     {4, 5, 6},
     {.groups = 2, .outputs = 6, .kernel = {3, 3}, .stride = {2, 2}, .pads = {1, 0, 1, 2}}},
    {"depthwise", {3, 5, 6}, {.groups = 3, .outputs = 3, .kernel = {3, 3}}},
    {"dilation",
     {4, 7, 6},
     {.groups = 2,
      .outputs = 2,
      .kernel = {2, 3},
      .stride = {1, 2},
      .dilation = {2, 1},
      .pads = {0, 1, 1, 0}}},
    {"in parts",
     {8, 84, 44},
     {.outputs = 16, .kernel = {3, 3}, .stride = {2, 1}, .pads = {1, 1, 1, 1}}},
    {"whole planes in groups", {4, 11, 9}, {.groups = 2, .outputs = 4, .kernel = {11, 9}}},
    {"whole planes, depthwise", {2, 9, 9}, {.groups = 2, .outputs = 2, .kernel = {9, 9}}},
};

// Two items, against the obvious form.
template <typename Filters, typename T = typename Filters::Value>
void expectFilter(const LayerSetup& layer, nn::Shape shape, const FilterParams& filter,
                  const Filters& filters, Encoding in = {}, Encoding out = {}) {
  // The layer type alone decides which reference and which size rule apply, so one helper serves
  // both directions.
  const bool transposed = layer.type == kDeconvolution;
  const nn::Window window = filter.window();
  // A convolution has as many outputs as the window has positions on the padded input. A
  // deconvolution spreads the input to its full extent and then cuts the pads away.
  const Size size = transposed ? window.pads.inside(window.extent(shape.size())).size()
                               : window.positionsOn(shape.size());
  const nn::Shape result{filter.outputs, size.height, size.width};
  // The two items hold different values, so a kernel that reads or writes the wrong item is
  // noticed.
  const auto values = randomValues<T>(2 * shape.count(), 1);
  Values expected{{2, result.channels, result.height, result.width}, {}, out};
  for (int n = 0; n < 2; ++n) {
    const nn::Tensor<const T> item(&values[n * shape.count()], shape);
    // Outside the input lies its zero point, the byte that stands for zero, and not the byte 0.
    const nn::Outside<T> outside{Border::kConstant, static_cast<T>(in.zeroPoint)};
    const auto plain =
        transposed ? test::plainDeconvolution(item, filters, window, filter.groups, result)
                   : test::plainConvolution(item, filters, window, filter.groups, outside, result);
    expected.values.insert(expected.values.end(), plain.begin(), plain.end());
  }
  const Values input{
      {2, shape.channels, shape.height, shape.width}, {values.begin(), values.end()}, in};
  expectLayer({transposed ? "transposed" : "plain", layer, {input}, expected}, 1e-4f);
}

TEST(FilterLayers, GiveTheObviousResultOnEveryPath) {
  // The entry is copied on purpose: the table is const, and the bias flag is set on the copy.
  for (auto [name, shape, filter] : kFilters) {
    SCOPED_TRACE(name);
    filter.biasFlag = 1;
    // Multiplying before dividing keeps this exact: for "groups" it is 6 * 4 / 2 * 9 = 108. The
    // count is the same for both directions, so they can share the weights.
    const i64 count = filter.outputs * shape.channels / filter.groups * filter.kernel.size().area();
    const auto weights = randomValues<float>(count, 2);
    const auto bias = randomValues<float>(filter.outputs, 3);
    const nn::FloatFilters real{weights.data(), bias.data()};
    std::vector blobs = {floats(weights), floats(bias)};
    expectFilter({kConvolution, ConvolutionParams{filter}, blobs}, shape, filter, real);
    expectFilter({kDeconvolution, DeconvolutionParams{filter}, blobs}, shape, filter, real);

    const auto byteWeights = randomValues<u8>(count, 4);
    const auto byteBias = randomValues<i32>(filter.outputs, 5);
    // The convolution is expected to use its input bytes as they are, hence an input zero of 0
    // although the input is encoded with 99. The 99 still fills its border.
    nn::ByteFilters whole{byteWeights.data(), byteBias.data(), 0, 130, 120, {3, 12}};
    blobs = {bytes(byteWeights, 130), integers(byteBias)};
    const ConvolutionParams plain{.filter = filter, .multiplier = 3, .shift = 12};
    expectFilter({kConvolution, plain, blobs}, shape, filter, whole, asBytes(99), asBytes(120));
    // The deconvolution does subtract the input's zero point, so the reference has to change
    // before the next check and not earlier.
    whole.inputZero = 99;
    // A shift of 76 has to act like the 12 in the reference filters: the 64 drops out.
    const DeconvolutionParams transposed{.filter = filter, .multiplier = 3, .shift = 64 + 12};
    expectFilter({kDeconvolution, transposed, blobs}, shape, filter, whole, asBytes(99),
                 asBytes(120));
  }
}

TEST(FilterLayers, Examples) {
  const Values row{{1, 1, 1, 3}, {-2, 1, 4}};
  // Weight 2, bias 100 and slope 0.25. The bias is added for flag 1 only, so with flags 0 and 2
  // the row gives -4, 2, 8 before activation; PReLU then turns -4 into -1.
  const auto doubling = [](FusedActivation activation, FilterParams filter = {}) {
    return LayerSetup(kConvolution, ConvolutionParams{.filter = filter, .activation = activation},
                      {floats({2}), floats({100}), floats({0.25})});
  };
  const Values plane{{1, 1, 2, 2}, {1, 2, 3, 4}};
  // The lowest left pad and the highest right pad add up to -1, so the output is 3 - 1 = 2 wide
  // while its taps lie far outside and give zeros. The right pad is written as -(kLowest + 1)
  // because -kLowest would overflow.
  constexpr i32 kLowest = std::numeric_limits<i32>::min();
  const ConvolutionParams two{{.outputs = 2, .kernel = {1, 3}}};
  // A lone negative pad narrows the output but does not move the window: with left -1 the results
  // are -4 and 2, from the first two inputs. In the byte inner product, inputs 3 and 102 after the
  // zero point give 207, 510 and -3; halved, rounded and raised by 1 they become 105, 255 and 0,
  // the last two by saturation.
  const LayerCase cases[] = {
      {"ReLU", doubling(kFusedRelu), {row}, {row.dims, {0, 2, 8}}},
      {"ReLU6", doubling(kFusedRelu6), {row}, {row.dims, {0, 2, 6}}},
      {"PReLU", doubling(kFusedPRelu), {row}, {row.dims, {-1, 2, 8}}},
      {"bias flag 2", doubling(kFusedNone, {.biasFlag = 2}), {row}, {row.dims, {-4, 2, 8}}},
      {"unknown activation", doubling(FusedActivation{4}), {row}, {}, kErrArgument},
      {"no groups", doubling(kFusedNone, {.groups = 0}), {row}, {}, kErrArgument},
      {"negative pad", doubling(kFusedNone, {.pads = {1, -1}}), {row}, {}, kErrArgument},
      {"negative pad, and no positive one",
       doubling(kFusedNone, {.pads = {.left = -1}}),
       {row},
       {{1, 1, 1, 2}, {-4, 2}}},
      {"the same of bytes",
       {kConvolution,
        ConvolutionParams{.filter = {.pads = {.left = -1}}, .multiplier = 1},
        {bytes({2})}},
       {{row.dims, {1, 2, 3}, asBytes()}},
       {{1, 1, 1, 2}, {2, 4}, asBytes()}},
      {"bytes, all taps far beyond the input",
       {kConvolution,
        ConvolutionParams{.filter = {.pads = {.top = 1, .left = kLowest, .right = -(kLowest + 1)}},
                          .multiplier = 1},
        {bytes({2})}},
       {{row.dims, {1, 2, 3}, asBytes()}},
       {{1, 1, 2, 2}, {0, 0, 0, 0}, asBytes()}},
      {"no weights", {kConvolution, two}, {row}, {}, kErrArgument},
      {"weights from an input",
       {kConvolution, two},
       {row, {{2, 1, 1, 3}, {1, 1, 1, 1, 10, 100}}},
       {{1, 2, 1, 1}, {3, 408}}},
      {"too few of them", {kConvolution, two}, {row, row}, {}, kErrArgument},
      {"activated deconvolution",
       {kDeconvolution, DeconvolutionParams{.activation = kFusedRelu6}, {floats({2})}},
       {row},
       {row.dims, {0, 2, 6}}},
      {"deconvolution with extra rows",
       {kDeconvolution,
        DeconvolutionParams{.filter = {.kernel = {2, 2}, .stride = {2, 2}}, .extraSize = {{1, 0}}},
        {floats({1, 2, 3, 4})}},
       {row},
       {},
       kErrArgument},
      {"deconvolution whose groups do not divide its outputs",
       {kDeconvolution,
        DeconvolutionParams{.filter = {.groups = 2, .outputs = 3}},
        {floats({1, 2, 3, 4, 5, 6})}},
       {{{1, 2, 1, 1}, {1, 2}}},
       {},
       kErrArgument},
      {"inner product",
       {kInnerProduct,
        InnerProductParams{.outputs = 2, .biasFlag = 1, .channels = 2, .activation = kFusedRelu},
        {floats({1, 10, 100, 1000, -1, -1, -1, -1}), floats({0.5, 9})}},
       {{{1, 2, 1, 2}, plane.values}},
       {{1, 2, 1, 1}, {4321.5, 0}}},
      {"inner product of bytes",
       {kInnerProduct,
        InnerProductParams{.multiplier = 1, .shift = 1, .outputs = 3, .channels = 3},
        {bytes({11, 12, 10, 15, 9, 10}, 10)}},
       {{{1, 1, 2, 1}, {8, 107}, asBytes(5)}},
       {{1, 3, 1, 1}, {105, 255, 0}, asBytes(1)}},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

}  // namespace
}  // namespace lowlux::vynet
