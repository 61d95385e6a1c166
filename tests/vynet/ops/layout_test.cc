/*
 * Checks the layers that move values without computing new ones, along with the activation and
 * requantising that joining can add. Inputs are mostly counted up from 0, so an expected list
 * shows directly where each value came from. Cases that hold for floats and bytes alike go through
 * expectForBothTypes, the others straight to expectLayer. Slicing, chained transposes, cropped
 * images and running in place need nets of their own, built with ModelBuilder or oneLayer.
 */
#include "vynet/bound_net.h"
#include "vynet/layer_case.h"
#include "vynet/ops/layout/reorder.h"
#include "vynet/ops/layout/reshape.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

Values numbered(Dimensions dims, float first = 0) {
  return {dims, counting(dims.n * dims.c * dims.h * dims.w, first)};
}

// For floats, whose planes are padded, and for bytes, whose rows are.
void expectForBothTypes(LayerCase test) {
  expectLayer(test);
  test.name += " of bytes";
  for (Values& input : test.inputs) input.encoding = asBytes();
  test.expected.encoding = asBytes();
  expectLayer(test);
}

LayerSetup permute(std::array<i32, 4> order, u32 length = 4) {
  return {kPermute, PermuteParams{.order = order, .orderLength = length}};
}
LayerSetup concat(i32 axis) { return {kConcat, ConcatParams{axis, {1, 1}, 0}}; }

TEST(Layout, MovesFloatsAndBytesAlike) {
  // Twelve values either way. The second has two items, which shows whether a layer keeps the
  // batch apart.
  const Values cube = numbered({1, 3, 2, 2}), twice = numbered({2, 2, 1, 3});
  // The right one counts from 10, so joined values tell which input they came from.
  const Values left = numbered({2, 1, 2, 1}), right = numbered({2, 1, 2, 1}, 10);
  // In a reshape 0 keeps a dimension and -1 takes what is left: 12 / (2 * 3) = 2. Channels last
  // reads 0, 3, 1, 4, 2, 5 and so on, and deals them out three channels at a time. A permutation
  // may give two entries if the rest follow in order, so 0, 3 works and 0, 2 does not. A crop
  // starts at column 1, row 0, but its size is height first.
  const LayerCase cases[] = {
      {"copy", {kCopy}, {twice}, twice},
      {"flatten", {kFlatten}, {twice}, numbered({2, 6})},
      {"reshape", {kReshape, ReshapeParams{{0, 1, 3, -1}}}, {twice}, numbered({2, 1, 3, 2})},
      {"reshape channels last",
       {kReshape, ReshapeParams{{1, 3, 1, -1}, ReshapeParams::kChannelLast}},
       {twice},
       {{1, 3, 1, 4}, {0, 4, 6, 10, 3, 2, 9, 8, 1, 5, 7, 11}}},
      {"reshape to more", {kReshape, ReshapeParams{{0, 7, 1, 1}}}, {twice}, {}, kErrArgument},
      {"permute",
       permute({0, 2, 3, 1}),
       {cube},
       {{1, 2, 2, 3}, {0, 4, 8, 1, 5, 9, 2, 6, 10, 3, 7, 11}}},
      {"permute by two entries",
       permute({0, 3, 1, 2}, 2),
       {cube},
       {{1, 2, 3, 2}, {0, 2, 4, 6, 8, 10, 1, 3, 5, 7, 9, 11}}},
      {"permute by too few", permute({0, 2, 3, 1}, 2), {cube}, {}, kErrArgument},
      {"permute the batch", permute({1, 0, 2, 3}), {twice}, {}, kErrUnsupported},
      {"shuffle",
       {kChannelShuffle, ChannelShuffleParams{2}},
       {numbered({1, 6})},
       {{1, 6}, {0, 3, 1, 4, 2, 5}}},
      {"shuffle unevenly",
       {kChannelShuffle, ChannelShuffleParams{4}},
       {numbered({1, 6})},
       {},
       kErrArgument},
      {"join channels",
       concat(kAxisC),
       {left, right},
       {{2, 2, 2, 1}, {0, 1, 10, 11, 2, 3, 12, 13}}},
      {"join rows", concat(kAxisH), {left, right}, {{2, 1, 4, 1}, {0, 1, 10, 11, 2, 3, 12, 13}}},
      {"join columns", concat(kAxisW), {left, right}, {{2, 1, 2, 2}, {0, 10, 1, 11, 2, 12, 3, 13}}},
      {"join misfits", concat(kAxisW), {twice, left}, {}, kErrArgument},
      {"join items", concat(kAxisN), {left, right}, {}, kErrUnsupported},
      {"crop", {kCrop, CropParams{{1, 0}, {2, 1}}}, {cube}, {{1, 3, 2, 1}, {1, 3, 5, 7, 9, 11}}},
      {"crop outside", {kCrop, CropParams{{0, 1}, {2, 1}}}, {cube}, {}, kErrArgument},
  };
  for (const LayerCase& test : cases) expectForBothTypes(test);
}

TEST(Layout, MovesOneType) {
  const Values twice = numbered({2, 2, 1, 1});
  // Depth to space takes every second channel for one output: 0, 2, 4 and 6 fill the first.
  // Multipliers have 22 fraction bits, so 1 << 21 is a half: 201 gives 100.5, rounded to 101, plus
  // the output zero 5 is 106. The other input gives (9 - 10) * 2 + 5 = 3.
  const LayerCase cases[] = {
      {"channels to items",
       {kReshape, ReshapeParams{{2, 1, 0, 0}}},
       {numbered({1, 2, 1, 3})},
       numbered({2, 1, 1, 3})},
      {"items to channels", {kReshape, ReshapeParams{{1, 4, 1, 1}}}, {twice}, {}, kErrUnsupported},
      {"transpose",
       {kTranspose, TransposeParams{.order = {0, 1, 2, 4, 3}}},
       {numbered({2, 1, 2, 3})},
       {{2, 1, 3, 2}, {0, 3, 1, 4, 2, 5, 6, 9, 7, 10, 8, 11}}},
      {"transpose otherwise",
       {kTranspose, TransposeParams{.order = {0, 2, 4, 1, 3}}},
       {twice},
       {},
       kErrArgument},
      {"depth to space",
       {kDepth2Space, Depth2SpaceParams{.block = 2}},
       {numbered({1, 8, 1, 2})},
       {{1, 2, 2, 4}, {0, 4, 1, 5, 8, 12, 9, 13, 2, 6, 3, 7, 10, 14, 11, 15}}},
      {"blocks of three",
       {kDepth2Space, Depth2SpaceParams{.block = 3}},
       {{{1, 9}}},
       {},
       kErrUnsupported},
      {"take turns",
       {kShuffleChannelConcat},
       {twice, numbered(twice.dims, 10)},
       {{2, 4}, {0, 10, 1, 11, 2, 12, 3, 13}}},
      {"unequal turns", {kShuffleChannelConcat}, {twice, {{2, 3}}}, {}, kErrArgument},
      {"join and activate",
       {kConcat, ConcatParams{.activation = kFusedRelu6}},
       {{{2}, {-1, 2}}, {{2}, {3, 7}}},
       {{2, 2}, {0, 3, 2, 6}}},
      {"join and requantise",
       {kConcat, ConcatParams{.multipliers = {1 << 21, 1 << 23}}},
       {{{1, 2}, {201, 200}, asBytes()}, {{}, {9}, asBytes(10)}},
       {{1, 3}, {106, 105, 3}, asBytes(5)}},
      {"copy to another type", {kCopy}, {twice}, {{}, {}, asBytes()}, kErrArgument},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

TEST(Layout, TransposesPlanesAlongTheOpsOwnAxes) {
  ModelBuilder builder;
  // The net sees items of six channels, while the layer is told to treat them as a plane of the
  // given rows and columns.
  const auto exchange = [&](Value from, int rows, int columns) {
    return builder.add(
        kTranspose, {from},
        TransposeParams{.order = {0, 2, 1, 3, 4}, .inputDims = {1, rows, columns, 1, 1}});
  };
  // The inner exchange does the reordering, 0, 3, 1, 4, 2, 5 in each item. The outer one turns a
  // single row of six into a column, which must leave the order as it is.
  builder.output(exchange(exchange(builder.input({2, 6}), 2, 3), 1, 6));
  EXPECT_EQ(BoundNet(builder.finish()).run({counting(12)}),
            (Floats{0, 3, 1, 4, 2, 5, 6, 9, 7, 10, 8, 11}));
}

TEST(Layout, SlicesAlongEachAxis) {
  // Without points the axis is cut into equal parts. The refused cases have a cut at the very end
  // of a height of 1, which leaves nothing for the second slice, and a cut at 6 in a width of 4.
  const struct {
    Dimensions dims;
    SliceParams params;
    Floats first, second;  // none: refused
  } cases[] = {
      {{2, 3, 1, 1}, {.axis = kAxisC, .points = {1}, .count = 2}, {0, 3}, {1, 2, 4, 5}},
      {{1, 2, 2, 2}, {.axis = kAxisH, .count = 2}, {0, 1, 4, 5}, {2, 3, 6, 7}},
      {{1, 1, 2, 3}, {.axis = kAxisW, .points = {2}, .count = 2}, {0, 1, 3, 4}, {2, 5}},
      {{1, 1, 1, 4}, {.axis = kAxisH, .points = {1}, .count = 2}, {}, {}},
      {{1, 2, 1, 4}, {.axis = kAxisW, .points = {3, 6}, .count = 3}, {}, {}},
  };
  for (const Encoding& encoding : {Encoding{}, kBytes}) {
    for (const auto& test : cases) {
      ModelBuilder builder;
      const Layer layer = builder.addLayer(kSlice, {builder.input(test.dims, encoding)}, 2);
      // The parameters have to be in place before inferShapes, which derives the slice sizes from
      // them.
      layer.params<SliceParams>() = test.params;
      for (const Value slice : builder.inferShapes(layer)) builder.output(slice);
      BoundNet net(builder.finish());
      ASSERT_EQ(net.forward({numbered(test.dims).values}), test.first.empty() ? kErrArgument : kOk);
      // After a refusal there are no slices to compare.
      if (test.first.empty()) continue;
      EXPECT_EQ(net.output(0), test.first);
      EXPECT_EQ(net.output(1), test.second);
    }
  }
}

TEST(Layout, CropsTheChromaOfAnImageAtEvenPositions) {
  const Encoding nv21 = {.type = VYN_DATATYPE_U8, .layout = VYN_LAYOUT_NV21};
  const Port image = {{1, 2, 4, 6}, nv21};
  // The crop starts at column 3, row 2 and takes two rows of two.
  BoundNet net(oneLayer(kCrop, {image}, CropParams{{3, 2}, {2, 2}}, {}, nv21));
  // Luma begins at 2 * 6 + 3 = 15. Chroma begins after 24 luma bytes, one row down for two luma
  // rows, and at column 2, because a pair may not be split: 24 + 6 + 2 = 32. The last two bytes of
  // the output are left at zero.
  EXPECT_EQ(net.run({counting(36)}), (Floats{15, 16, 21, 22, 32, 33, 0, 0}));
  EXPECT_EQ(BoundNet(oneLayer(kCrop, {image}, CropParams{{}, {3, 2}})).forward({{}}), kErrArgument);
}

TEST(Layout, OnlyCopyRunsInPlace) {
  for (const OpType type : {kCopy, kFlatten, kReshape}) {
    BoundNet net(oneLayer(type, {{}}));
    // Makes both tensors share memory after binding, so the layer has to notice it when it runs.
    net.layer().output().data = net.layer().input().data;
    EXPECT_EQ(net.forward({{1}}), type == kCopy ? kOk : kErrUnsupported);
  }
}

TEST(LayoutRoutines, RefuseNullTensors) {
  float values[2] = {};
  // The null tensor still has a proper shape, so the missing data is the only reason to refuse it.
  const nn::Tensor<float> some(values, {2, 1, 1}), none(nullptr, {2, 1, 1});
  // Source and destination take turns at being null, so a check of just one of them is not enough.
  for (const auto& [src, dst] : {std::pair{some, none}, {none, some}}) {
    EXPECT_EQ(mf_Vyn_Permute_C_FL(src, nn::kChannelsFirst, dst), kErrArgument);
    EXPECT_EQ(mf_Vyn_ChannelShuffle_C_FL(src, 2, dst), kErrArgument);
    EXPECT_EQ(mf_Vyn_Flatten_C_FL(src, dst), kErrArgument);
  }
}

}  // namespace
}  // namespace lowlux::vynet
