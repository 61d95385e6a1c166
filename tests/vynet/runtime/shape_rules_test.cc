/*
 * Checks the dimensions that ops derive from their inputs and parameters, without running a
 * kernel. Inferred builds a net around one layer, presets the output dimensions and calls the
 * shape function of the layer's class. The first test compares outputs and repeats the inference,
 * the second expects refusals together with the text they print, and the third looks at values the
 * inference leaves in the parameters.
 */
#include <gmock/gmock.h>

#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

using enum OpType;
using testing::ElementsAre;
using Inputs = std::vector<Dimensions>;
// Parameters given as bare 32-bit words, for rows that name no parameter struct. A value's
// position decides its meaning, so the zeros in front of it matter.
template <std::size_t kCount>
using Words = std::array<i32, kCount>;

// The outputs start like this.
constexpr Dimensions kStored = {9, 9, 9, 9, 9};
// All five sizes differ, so a rule that reads the wrong axis gives a visibly wrong result.
constexpr Dimensions kSome = {2, 3, 4, 6, 5};

struct Inferred {
  Inferred(const LayerSetup& setup, const Inputs& inputs, int outputs = 1) {
    std::vector<Value> values;
    for (const Dimensions& dims : inputs) values.push_back(builder.input(dims));
    layer = builder.addLayer(setup.type, values, outputs);
    setup.setParams(*layer);
    // Set before the inference, so an axis that the op does not write still shows its 9
    // afterwards.
    for (int i = 0; i < outputs; ++i) layer->output(i).dims = kStored;
    result = infer();
  }
  // Kept apart from the constructor so that a test can infer again on the same layer and its
  // already updated parameters.
  Result infer() {
    return classOf<VynOpClass>(builder.net(), layer->opOffset())
        ->inferShape(builder.net(), layer->opOffset());
  }

  ModelBuilder builder;
  // Optional because the layer can only be made in the constructor's body, once its input values
  // exist.
  std::optional<Layer> layer;
  Result result;
};

// The dilation applies to the height alone, so a row using it expects different results for height
// and width.
ConvolutionParams conv(PadType type, int pad = 0, int stride = 2, int dilation = 1) {
  return {.filter = {.padType = type,
                     .outputs = 16,
                     .kernel = {3, 3},
                     .stride = {stride, stride},
                     .dilation = {dilation, 1},
                     .pads = {pad, pad, pad, pad}}};
}

// The rule and the pad type come in as plain numbers, so a row can also pass values such as 4 or 7
// for the pad type.
VynPoolingParams pool(u32 rule, int kernel, int pad, u32 roundUp = 0, u32 padType = kPadStored) {
  return {.sizeRule = PoolSizeRule{rule},
          .padType = PadType{padType},
          .kernel = {kernel, kernel},
          .stride = {2, 2},
          .pads = {pad, pad, pad, pad},
          .roundUp = roundUp};
}

// With stored pads of 1, a 3x3 kernel and stride 2, 256 becomes (256 + 2 - 3) / 2 + 1 = 128,
// rounding the division down. Valid padding ignores the stored pads: dilation 2 stretches the
// kernel's height to 5, giving (256 - 5) / 2 + 1 = 126, while the width gives 127. The
// deconvolution turns 8 into 7 * 2 + 4 - 2 = 16, and its width gains the extra 1 + 2 to reach 19.
TEST(ShapeRules, GiveTheseOutputs) {
  // Pooling divides in the same way but may round up: a height of 8 with kernel 3 and stride 2
  // gives 4 with `roundUp` and 3 without, while a width of 7 divides evenly and gives 3 both
  // times. Rule 4 accepts pad type 7, which shows that it does not look at the type; rule 1
  // refuses type 4 in the next test.
  const struct {
    // The triples of the 3D ops run over the fifth axis, the height and the width. In the
    // convolution, the fifth axis has kernel 2 with dilation 2, which spans 3, and 3 cells of
    // padding at the back: 5 + 3 - 3 + 1 = 6.
    LayerSetup layer;
    // Where several inputs are given, their roles differ by op. Eltwise takes the larger size on
    // each axis, concatenation adds up the channels, 3 + 24 = 27, and keeps the remaining sizes of
    // the first input, and cropping takes height and width from the second.
    Inputs inputs;
    // A 9 marks an axis the op leaves alone, often the fifth. In reshape targets, 0 copies the
    // input's size and -1 takes what remains: {0, -1, 1, 1} turns {1, 3, 5, 5} into 75 channels.
    // Resizing divides and rounds down, so a height of 4 at ratio 0.3 gives 13, and divisors,
    // where set, replace the ratios. The prior boxes come to 8 * 8 cells * 6 boxes * 4 = 1536.
    Dimensions expected;
  } cases[] = {
      {{kReLU}, {kSome}, kSome},
      {{kCopy}, {kSome}, {2, 3, 4, 6, 9}},
      {{kStoredShape}, {kSome}, kStored},
      {{kInnerProduct}, {kSome, kSome}, kStored},
      {{kInnerProduct, InnerProductParams{.channels = 10}}, {kSome}, {2, 10, 1, 1, 9}},
      {{kConvolution, conv(kPadStored, 1)}, {{1, 3, 256, 256}, kSome}, {1, 16, 128, 128, 9}},
      {{kConvolution, conv(kPadSame)}, {{1, 3, 256, 255}}, {1, 16, 128, 128, 9}},
      {{kConvolution, conv(kPadValid, 1, 2, 2)}, {{1, 3, 256, 256}}, {1, 16, 126, 127, 9}},
      {{kConvolution, conv(kPadSame, 0, 0)}, {kSome}, {2, 16, 1, 1, 9}},
      {{kConvolution3D,
        Convolution3DParams{
            .kernel = {2, 3, 1}, .stride = {1, 1, 2}, .dilation = {2, 1, 1}, .back = 3}},
       {kSome},
       {2, 1, 2, 3, 6}},
      {{kDeconvolution,
        DeconvolutionParams{.filter = {.kernel = {4, 4}, .stride = {2, 2}, .pads = {1, 1, 1, 1}},
                            .extraSize = {{0, 1}, {0, 2}}}},
       {{1, 3, 8, 8}},
       {1, 1, 16, 19, 9}},
      {{kPooling, VynPoolingParams{.global = 1}}, {{1, 24, 4, 4}}, {1, 24, 1, 1, 9}},
      {{kPooling, pool(0, 2, 1)}, {{1, 1, 6, 5}}, {1, 1, 4, 3, 9}},
      {{kPooling, pool(1, 3, 0, 0, kPadSame)}, {{1, 1, 8, 7}}, {1, 1, 4, 4, 9}},
      {{kPooling, pool(2, 3, 0, 1)}, {{1, 1, 8, 7}}, {1, 1, 4, 3, 9}},
      {{kPooling, pool(4, 3, 0, 0, 7)}, {{1, 1, 8, 7}}, {1, 1, 3, 3, 9}},
      {{kPooling3D,
        Pooling3DParams{.kernel = {2, 2, 3}, .stride = {2, 1, 3}, .front = 1, .back = 1}},
       {kSome},
       {2, 3, 3, 2, 3}},
      {{kEltwise}, {{1, 24, 64, 1}, {1, 2, 1, 64}}, {1, 24, 64, 64}},
      {{kAxpy}, {{1, 16}, {1, 16, 8, 7}}, {1, 16, 8, 7, 9}},
      {{kMatMul}, {{1, 2, 3, 4}, {1, 2, 4, 5}}, {1, 2, 3, 5, 9}},
      {{kConcat}, {kSome, {2, 24, 7, 7}}, {2, 27, 4, 6, 5}},
      {{kShuffleChannelConcat}, {kSome, kSome}, {2, 6, 4, 6, 9}},
      {{kConstExpand, ConstExpandParams{.axis = kAxisC}}, {kSome}, {2, 4, 4, 6, 5}},
      {{kReduction, ReductionParams{.reduced = {0, 1, 0, 0, 0}}}, {kSome}, {2, 1, 4, 6, 5}},
      {{kFlatten}, {kSome}, {2, 72, 1, 1, 9}},
      {{kReshape, ReshapeParams{.target = {0, -1, 1, 1}}}, {{1, 3, 5, 5}}, {1, 75, 1, 1, 9}},
      {{kReshape, ReshapeParams{.target = {1, 2, 0, 0}, .fifth = -1}}, {kSome}, {1, 6, 4, 6, 9}},
      {{kReshape, ReshapeParams{{1, 2, 0, 0}, ReshapeParams::kWithFifth, -1}},
       {kSome},
       {1, 2, 4, 6, 3}},
      {{kTranspose, TransposeParams{.order = {0, 1, 3, 2, 0}}}, {kSome}, {2, 3, 6, 4, 9}},
      {{kTranspose, TransposeParams{.order = {0, 2, 4, 1, 3}}}, {kSome}, {2, 5, 3, 4, 6}},
      {{kTranspose, TransposeParams{.order = {1, 0, 2, 3, 4}}}, {kSome}, kStored},
      {{kStridedSlice, StridedSliceParams{{1, -1, -1, -1, -1}, {0, 2}, {0, 7}, {1, 2}}},
       {{1, 10}},
       {1, 3}},
      {{kDepth2Space, Depth2SpaceParams{.block = 2}}, {{1, 12, 8, 7}}, {1, 3, 16, 14, 9}},
      {{kSpace2Depth, Space2DepthParams{.block = 2}}, {kSome}, {2, 12, 2, 3, 9}},
      {{kSpace2Batch, BatchBlockParams{2}}, {kSome}, {8, 3, 2, 3, 9}},
      {{kBatch2Space, BatchBlockParams{2}}, {{4, 3, 2, 3}}, {1, 3, 4, 6, 9}},
      {{kUpSample}, {kSome}, {2, 3, 8, 12, 9}},
      {{kResizeBilinear, ResizeBilinearParams{.heightDivisor = 0.5f, .widthDivisor = 4.0f}},
       {kSome},
       {2, 3, 8, 1, 9}},
      {{kResizeNearestNeighbor, ResizeNearestParams{.ratios = {0.3f, 4}}},
       {kSome},
       {2, 3, 13, 1, 9}},
      {{kResizeNearestNeighbor, ResizeNearestParams{.ratios = {1, 1}, .divisors = {2, 0.5f}}},
       {kSome},
       {2, 3, 2, 12, 9}},
      {{kCrop}, {kSome, {1, 1, 2, 3}}, {2, 3, 2, 3, 9}},
      {{kNV21ToRGB}, {{1, 1, 720, 640}}, {1, 3, 480, 640, 9}},
      {{kPriorBox, PriorBoxParams{.boxesPerCell = 6}}, {{1, 16, 8, 8}, kSome}, {1, 2, 1536, 1, 9}},
      {{kTwoChannel}, {kSome}, {2, 2, 4, 6, 9}},
      {{kWidthDouble}, {kSome}, {2, 1, 4, 12, 9}},
      {{kParamWidth, Words<2>{0, 7}}, {kSome}, {2, 3, 4, 7, 9}},
      {{kParamShape}, {kSome}, {1, 1, 1, 1, 9}},
      {{kParamSize, Words<9>{0, 0, 0, 0, 0, 0, 0, 7, 8}}, {kSome}, {2, 3, 7, 8, 9}},
      {{kThreeChannelResize, Words<8>{0, 0, 0, 0, 0, 0, 7, 8}}, {{2, 5}}, {2, 3, 8, 7, 9}},
      {{OpType{74}, Words<7>{0, 0, 0, 0, 0, 7, 8}}, {{2, 5}, kSome}, {2, 5, 8, 8, 9}},
      {{OpType{26}, Words<12>{0, 1, 0, 2, 0, 0, 4, 8, 0, 0, 3, 3}}, {kSome}, {3, 11, 6, 10, 11}},
      {{OpType{68}, Words<10>{0, 0, 1, 0, 0, 2, 3, 0, 4, 4}}, {kSome}, {3, 5, 7, 14, 9}},
      {{OpType{30}, Words<4>{5, 6, 7, 8}}, {kSome}, {5, 6, 7, 8, 9}},
      {{OpType{45}, Words<4>{2, 3, 1, 2}}, {kSome, kSome}, {2, 3, 7, 16, 9}},
      {{OpType{48}, Words<4>{5, 6, 7, 8}}, {kSome}, {5, 6, 7, 8, 1}},
      {{OpType{48}, Words<9>{0, 0, 0, 0, 0, 1, 2, 3, 4}}, {kSome}, {2, 6, 12, 24, 9}},
      {{OpType{54}, Words<6>{1, 7, 0, 0, 0, 21}}, {{}, {}, kSome}, {7, 5, 4, 6, 9}},
      {{OpType{56}, Words<3>{2, 3, 4}}, {kSome}, {2, 3, 16, 18, 10}},
      {{OpType{80}}, {{1, 1, 4, 7}}, {1, 3, 4, 3, 9}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message()
                 << "row " << &test - cases << ", type " << int(test.layer.type));
    Inferred inferred(test.layer, test.inputs);
    EXPECT_EQ(inferred.result, kOk);
    EXPECT_EQ(inferred.layer->output().dims, test.expected);
    // Inference may write into the parameters, as the last test shows for pads and ratios, so a
    // second run starts from changed values and must still arrive at the same output.
    inferred.infer();
    EXPECT_EQ(inferred.layer->output().dims, test.expected) << "the second time";
  }
}

// Block ops need whole blocks: with a block of 2, 10 channels or 3 batch items do not divide by 2
// * 2 = 4. MatMul needs the first input's width to equal the second's height, and 4 does not match
// 5.
TEST(ShapeRules, RefuseThese) {
  const struct {
    LayerSetup layer;
    Inputs inputs;
    Result result;
    // Left empty, it demands that the refusal prints nothing at all.
    std::string message = "";
  } cases[] = {
      {{kConvolution}, {kSome, kSome, kSome}, kErrArgument},
      {{kConvolution, conv(PadType{4})}, {kSome}, kErrArgument, "Invalid pad type!\n"},
      {{kPooling, pool(1, 3, 0, 0, 4)}, {kSome}, kErrArgument, "Pooling: Invalid pad type!\n"},
      {{kHardSwish}, {kSome, kSome}, kErrShape, "Wrong input or output shape in HardSwish op.\n"},
      {{kEltwise}, {{1}, {2}}, kErrShape, "input batch size must be same size.\n"},
      {{kConstExpand}, {kSome}, kErrUnsupported, "Unsupported axis in ConstExpand.\n"},
      {{kSoftmax, SoftmaxParams{.axis = 0}},
       {kSome},
       kErrAxis,
       "Unsupported axis in Softmax op!\n"},
      {{kReduction}, {kSome}, kErrArgument, "Unsupport attribute of axis in ReductionOp.\n"},
      {{kPriorBox}, {kSome, kSome}, kErrArgument, "dimsize must be positive.\n"},
      {{kSpace2Depth, Space2DepthParams{.block = 0}},
       {kSome},
       kErrArgument,
       "Input height and width dimension should be divisible by: block_size!\n"},
      {{kDepth2Space, Depth2SpaceParams{.block = 2}}, {{1, 10, 8, 8}}, kErrArgument},
      {{kBatch2Space, BatchBlockParams{2}}, {{3, 3, 2, 3}}, kErrArgument},
      {{kMatMul}, {{1, 2, 3, 4}, {1, 2, 5, 4}}, kErrArgument},
      {{kConcat, ConcatParams{.axis = 5}}, {kSome, kSome}, kErrArgument},
      {{kTranspose, TransposeParams{.order = {0, 1, 2, 7, 0}}}, {kSome}, kErrArgument},
      {{kStridedSlice, StridedSliceParams{.axes = {5}}}, {kSome}, kErrArgument},
      {{kSlice, SliceParams{.axis = kAxisC, .count = 0}}, {kSome}, kErrArgument},
      {{kSlice, SliceParams{.axis = kAxisC, .count = 11}}, {kSome}, kErrArgument},
      {{kSlice, SliceParams{.axis = kAxisN, .count = 1}}, {kSome}, kErrUnsupported},
  };
  for (const auto& test : cases) {
    // Started afresh for each row and before the layer is built, so that the captured text belongs
    // to this row alone.
    testing::internal::CaptureStdout();
    const Result result = Inferred(test.layer, test.inputs).result;
    EXPECT_EQ(testing::internal::GetCapturedStdout(), test.message);
    EXPECT_EQ(result, test.result) << "row " << &test - cases;
  }
}

TEST(ShapeRules, LeaveTheKernelsWhatTheyNeed) {
  // The bindings hold a copy of the pads, which is needed because the Inferred object and its net
  // are gone at the end of this statement.
  const auto [top, left, bottom, right] =
      Inferred({kConvolution, conv(kPadSame)}, {{1, 3, 256, 255}})
          .layer->params<FilterParams>()
          .pads;
  // Same padding wants 128 outputs, which span 127 * 2 + 3 = 257 cells. A height of 256 lacks one,
  // which goes to the bottom, and a width of 255 lacks two, one for each side.
  EXPECT_THAT((Words<4>{top, left, bottom, right}), ElementsAre(0, 1, 1, 1));

  const auto softmax = Inferred({kSoftmax, SoftmaxParams{.axis = kAxisFifth}}, {{1, 3, 5, 7, 2}})
                           .layer->params<SoftmaxParams>();
  // The axis sizes split around the channels: 5 * 7 = 35 inside and 1 * 3 = 3 outside, while the
  // softmax itself runs over the fifth axis.
  EXPECT_THAT((Words<2>{softmax.inner, softmax.outer}), ElementsAre(35, 3));

  const auto permute = Inferred({kPermute}, {{2, 3, 4, 5}}).layer->params<PermuteParams>();
  EXPECT_THAT(permute.inputStrides, ElementsAre(60, 20, 5, 1));
  // These are the strides of a {2, 4, 5, 3} output, in which the channels have moved to the end: 4
  // * 5 * 3 = 60, 5 * 3 = 15, then 3 and 1.
  EXPECT_THAT(permute.outputStrides, ElementsAre(60, 15, 3, 1));
  EXPECT_EQ(permute.count, 120);

  const ResizeNearestParams corners = {.mode = kNearestAlignCorners, .size = {19, 4}};
  // Aligning corners relates the gaps between cells rather than the cells: (10 - 1) / (19 - 1) =
  // 0.5, where 10 / 19 would give about 0.53.
  EXPECT_EQ(Inferred({kResizeNearestNeighbor, corners}, {{1, 1, 10, 4}})
                .layer->params<ResizeNearestParams>()
                .ratios.height,
            0.5f);

  const auto slice = Inferred({kSlice, SliceParams{.axis = kAxisC, .points = {2, 5}, .count = 3}},
                              {{2, 10, 3, 4}}, 3)
                         .layer->params<SliceParams>();
  // Cutting 10 channels at 2 and 5 leaves slices of 2, 3 and 5, so two points make three outputs.
  // The axes before the channels multiply to 2 and those after them to 3 * 4 = 12.
  EXPECT_THAT((Words<5>{slice.sizes[0], slice.sizes[1], slice.sizes[2], slice.outer, slice.inner}),
              ElementsAre(2, 3, 5, 2, 12));
}

}  // namespace
}  // namespace lowlux::vynet
