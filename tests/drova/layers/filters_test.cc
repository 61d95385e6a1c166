// Padding, convolution and deconvolution.
#include "drova/layers/layer_case.h"
#include "nn/layout/strided_copy.h"

namespace lowlux::drova::layer_test {
namespace {

constexpr float kRounding = 2e-5f;

// One filter under test, from which the parameter records of both layers and the plain reference
// are derived. The tests fill it by position, so the order of the fields matters.
struct Filter {
  std::string name;
  nn::Window window;
  nn::Shape input = {3, 9, 11};
  int outputs = 6;
  int groups = 1;
  i32 biasTerm = 1;

  nn::KernelCounts counts() const {
    // Outputs and inputs are counted within one group. Four inputs and ten outputs in two groups
    // give {2, 5, 2, taps}.
    return {groups, outputs / groups, input.channels / groups, window.kernel.area()};
  }
  PST_DROVAMAT weights() const {
    // A row holds the taps for the inputs of its own group: with four inputs, two groups and a 3 x
    // 3 kernel it has 2 * 9 = 18 columns.
    const i32 columns = counts().inputs * counts().taps;
    return {outputs, columns, randomWeights(outputs * columns, 2).data()};
  }
  PST_DROVAPAD pad() const {
    const auto [top, left, bottom, right] = window.pads;
    // The record wants top, bottom, left, right, while the window has top, left, bottom, right.
    // The last flag says that pads are to be applied; the layers refuse a record that has pads but
    // not this flag.
    return {top, bottom, left, right, DROVA_PAD_CONSTANT, window.pads.anyPositive()};
  }
  nn::Shape output(Size size) const { return {outputs, size.height, size.width}; }
};

std::string nameOf(nn::KernelShape shape) {
  return testing::PrintToString(
      std::array{shape.rows, shape.columns, shape.stride, shape.dilation});
}

PST_DROVACONVPARAM convolutionOf(const Filter& filter) {
  const auto [kernel, stride, dilation, pads] = filter.window;
  // The biases are passed even if the bias term is off, so a layer that added them anyway would
  // miss the expected sums.
  return {kernel.height,   kernel.width,   stride.height,    stride.width,
          dilation.height, dilation.width, filter.biasTerm,  0,
          filter.groups,   filter.pad(),   filter.weights(), randomWeights(filter.outputs, 3)};
}

Case convolutionCase(const Filter& filter, u32 padType, float padValue) {
  PST_DROVACONVPARAM param = convolutionOf(filter);
  param.stConvPad.enPadType = padType;
  param.stConvPad.fPadValue = padValue;
  const Map in = randomMap(filter.input);
  const nn::Shape out = filter.output(filter.window.positionsOn(filter.input.size()));
  // Exactly 1 switches the bias on. A flag of 2 counts as no bias, which has its own case below.
  const nn::FloatFilters filters{param.stKnlMat.pfMatData,
                                 filter.biasTerm == 1 ? param.stBias.data() : nullptr};
  const nn::Outside<float> outside{padType == 1 ? Border::kRepeat : Border::kConstant, padValue};
  return {filter.name,
          {DROVA_LAYER_CONV, param, {in}},
          {{out, test::plainConvolution(in.tensor(), filters, filter.window, filter.groups, outside,
                                        out)}},
          kRounding};
}

PST_DROVADECONVPARAM deconvolutionOf(const Filter& filter, i32 framework = DROVA_FRAMEWORK_AA) {
  const auto [kernel, stride, dilation, pads] = filter.window;
  return {kernel.height,   kernel.width,   stride.height,    stride.width,
          dilation.height, dilation.width, filter.biasTerm,  filter.groups,
          framework,       filter.pad(),   filter.weights(), randomWeights(filter.outputs, 3)};
}

// The two frameworks store the kernels in different orders, while the plain reference wants them
// grouped by output. The weights are therefore reordered here, independently of
// dvDeconvReorderKernel.
Case deconvolutionCase(const Filter& filter, i32 framework) {
  const PST_DROVADECONVPARAM param = deconvolutionOf(filter, framework);
  const nn::KernelCounts counts = filter.counts();
  Values outputFirst;
  for (int o = 0; o < filter.outputs; ++o) {
    for (int i = 0; i < counts.inputs; ++i) {
      // First input of the group that o belongs to, plus i. With two groups, four inputs and ten
      // outputs, o = 7 and i = 1 give input 7 / 5 * 2 + 1 = 3. Its kernel is 3 * 5 + 2 = 17 in the
      // order of AA and 7 * 2 + 1 = 15 in the other.
      const int input = o / counts.outputs * counts.inputs + i;
      const int kernel = framework == DROVA_FRAMEWORK_AA
                             ? input * counts.outputs + o % counts.outputs
                             : o * counts.inputs + i;
      const float* taps = param.stKnlMat.pfMatData + kernel * counts.taps;
      outputFirst.insert(outputFirst.end(), taps, taps + counts.taps);
    }
  }
  const nn::Window& window = filter.window;
  const Map in = randomMap(filter.input);
  // The extent is what the kernels cover when laid out in full; the pads are then cut off from it.
  // For two rows, a kernel of 4, stride 2 and pads of 1 it is 6 - 2 = 4.
  const nn::Shape out = filter.output(window.pads.inside(window.extent(in.shape.size())).size());
  const nn::FloatFilters filters{outputFirst.data(),
                                 filter.biasTerm == 1 ? param.stBiasVect.data() : nullptr};
  return {filter.name,
          {DROVA_LAYER_DECONV, param, {in}},
          {{out, test::plainDeconvolution(in.tensor(), filters, window, filter.groups, out)}},
          kRounding};
}

TEST(Padding, FillsRepeatsOrRefuses) {
  // The maps are filled with kUnwritten when they have no values of their own, so this shows that
  // a routine wrote nothing.
  const Values untouched(12, kUnwritten);
  const struct {
    PST_DROVAPAD pad;
    Result result;
    // Pads are top, bottom, left, right. The first case pads although its flag is 0, so the flag
    // has no say in these routines. With no pads the call succeeds and writes nothing, even though
    // the sizes differ. In the last case 2 - 1 extra rows would fit the output, but a negative pad
    // is refused all the same.
    Values expected;
  } kCases[] = {
      {{0, 1, 1, 0, DROVA_PAD_REPLICATE}, kOk, {1, 1, 2, 3, 4, 4, 5, 6, 4, 4, 5, 6}},
      {{1, 0, 0, 1, DROVA_PAD_CONSTANT, 1, 9}, kOk, {9, 9, 9, 9, 1, 2, 3, 9, 4, 5, 6, 9}},
      {{}, kOk, untouched},
      {{0, 1, 1, 0, 2}, 292, untouched},
      {{2, -1, 1, 0}, 292, untouched},
  };
  const Map in{{1, 2, 3}, {1, 2, 3, 4, 5, 6}};
  for (const auto routine : {dvPadFeatureMap, dvMakeBorder3D_neon}) {
    for (const auto& [pad, result, expected] : kCases) {
      const OwnedImage out(Map{{1, 3, 4}});
      EXPECT_EQ(routine(in.tensor(), pad, out.tensor()), result);
      EXPECT_EQ(out.values(), expected);
    }
    EXPECT_EQ(routine(in.tensor(), {1}, {}), 290);
  }
}

TEST(Convolution, GivesTheObviousSums) {
  std::vector<Filter> filters = {
      {"pointwise with stride 2", {{1, 1}, {2, 2}}, {1, 14, 14}, 1},
      {"unequal dilations", {{3, 3}, {1, 1}, {2, 1}, {1, 2, 1, 2}}},
      {"unequal strides", {{2, 3}, {2, 1}, {1, 1}, {0, 1, 2, 0}}},
      {"dilated line", {{3, 1}, {1, 1}, {2, 2}}},
      {"groups", {{3, 3}, {1, 1}, {1, 1}, {1, 1, 1, 1}}, {4, 5, 6}, 10, 2},
      {"groups with stride 2", {{2, 2}, {2, 2}}, {4, 5, 6}, 6, 2},
      {"depthwise", {{3, 3}, {2, 2}, {1, 1}, {1, 1, 1, 1}}, {5, 5, 6}, 5, 5},
      {"no bias", {{3, 3}}, {2, 4, 5}, 5, 1, 0},
      {"no bias by a flag above 1", {{4, 4}}, {2, 4, 5}, 5, 1, 2},
  };
  for (const auto& [shape] : dvConvKernelTable) {
    // Four different pads, so that a swap of two sides changes the result.
    filters.push_back({nameOf(shape), shape.window({5, 4, 3, 2})});
  }
  std::vector<Case> cases;
  for (const Filter& filter : filters) {
    // The constant is not 0, since a border left out of the sums would then go unnoticed.
    cases.push_back(convolutionCase(filter, DROVA_PAD_CONSTANT, 0.5f));
    cases.push_back(convolutionCase(filter, DROVA_PAD_REPLICATE, 0));
  }
  expectResults(cases);
}

TEST(Convolution, NamedKernelsAndStepsAgreeWithTheLayer) {
  for (const DirectConvolution& kernel : dvConvKernelTable) {
    SCOPED_TRACE(nameOf(kernel.shape));
    const Filter filter{"", kernel.shape.window({5, 4, 3, 2})};
    const Case layer = convolutionCase(filter, DROVA_PAD_REPLICATE, 0);
    const auto& param = std::get<PST_DROVACONVPARAM>(layer.layer.param);
    const nn::ConstTensor<float> in = layer.layer.inputs[0].tensor();
    const Values expected = OwnedImage(layer.expected[0]).values();

    const OwnedImage out(Map{layer.expected[0].shape});
    // The kernel takes the pads as they are and fills the border itself; its output must match
    // what the whole layer is expected to give.
    kernel({in,
            {param.stKnlMat.pfMatData, param.stBias.data()},
            param.stKnlMat.iKnlMatWth,
            out.tensor()},
           param.stConvPad);
    EXPECT_THAT(out.values(), testing::Pointwise(testing::FloatNear(kRounding), expected));

    // The same result in separate steps: one channel for each column of the weight matrix, holding
    // the input value under that tap at each output position, then the product with the weights,
    // then the biases. The product works without groups, which these filters do not have.
    const OwnedImage columns(Map{{param.stKnlMat.iKnlMatWth, out.iImgHgt, out.iImgWth}});
    const OwnedImage product(Map{out.shape()});
    EXPECT_EQ(dvIm2Col(in, param, columns.tensor()), kOk);
    dvDeconvGemm_neon(param.stKnlMat.pfMatData, columns.tensor(), product.tensor());
    dvAddChannelBias_neon(product.tensor(), param.stBias.data());
    EXPECT_THAT(product.values(), testing::Pointwise(testing::FloatNear(kRounding), expected));
  }
}

Layer wholeInputConvolution(i32 rows, i32 biasTerm) {
  // Strides and dilations stay 0, which the ordinary convolution refuses. Each channel has a
  // kernel of its own as large as the input: 1 + 20 + 300 = 321 and -4 + 0 + 12 = 8, before the
  // biases 0.5 and -1.
  return {DROVA_LAYER_CONV,
          PST_DROVACONVPARAM{.iKnlH = rows,
                             .iKnlW = 3,
                             .iBiasTerm = biasTerm,
                             .iGlobalConv = 1,
                             .stKnlMat = {2, 3, kept({1, 10, 100, -1, 0, 2}).data()},
                             .stBias = biasTerm ? kept({0.5, -1}) : PST_DROVAVECT{}},
          {{{2, 1, 3}, {1, 2, 3, 4, 5, 6}}}};
}

TEST(Convolution, OfTheWholeInputGivesAValueForEachChannel) {
  expectResults({{"bias", wholeInputConvolution(1, 1), {vectorOf({321.5, 7})}},
                 {"into a map", wholeInputConvolution(1, 1), {{{2, 1, 1}, {321.5, 7}}}},
                 {"no bias", wholeInputConvolution(1, 0), {vectorOf({321, 8})}}});
}

TEST(Convolution, Refusals) {
  using Param = PST_DROVACONVPARAM;
  const Filter filter{"", {{3, 3}, {1, 1}, {1, 1}, {1, 1, 1, 1}}, {4, 5, 5}};
  // Applies one change to a filter that is otherwise sound. The first case changes nothing and
  // must succeed, which shows that the others fail because of their change.
  const auto with = [&](void (*change)(Param&)) {
    Param param = convolutionOf(filter);
    change(param);
    return Layer{DROVA_LAYER_CONV, param, {{filter.input}}};
  };
  const Map out{{6, 5, 5}};
  // Several outputs are sized to agree with the changed field, so that the size is not what is
  // refused: a kernel width of 0 would give 7 - 0 + 1 = 8 columns, and a dilation of 0 gives 7.
  // The pads -1 and 3 add up to the usual 2. A kernel of 8 rows on 7 padded ones gives -1 / 2 + 1
  // = 1, as the division drops the fraction.
  expectRefusals({
      {"sound", with([](Param&) {}), {out}, kOk},
      {"no weights", with([](Param& p) { p.stKnlMat = {}; }), {out}, 2},
      {"no bias", with([](Param& p) { p.stBias = {}; }), {out}, 2},
      {"empty kernel", with([](Param& p) { p.iKnlW = 0; }), {{{6, 5, 8}}}, 4},
      {"negative pad", with([](Param& p) { p.stConvPad = {-1, 3, 1, 1, 0, 1}; }), {out}, 4},
      {"pads not applied", with([](Param& p) { p.stConvPad.enPadTerm = 0; }), {out}, 4},
      {"pad type", with([](Param& p) { p.stConvPad.enPadType = 2; }), {out}, 292},
      {"stride 0", with([](Param& p) { p.iStride_h = 0; }), {{{6, 1, 5}}}, 4},
      {"no groups", with([](Param& p) { p.iGroupNum = 0; }), {out}, 4},
      {"uneven groups", with([](Param& p) { p.iGroupNum = 3; }), {out}, 4},
      {"output size", with([](Param&) {}), {{{6, 4, 5}}}, 4},
      {"dilation 0", with([](Param& p) { p.iDilation_w = 0; }), {{{6, 5, 7}}}, 4},
      {"dilation below everything",
       with([](Param& p) { p.iDilation_h = std::numeric_limits<i32>::min(); }),
       {out},
       4},
      {"beyond the input", with([](Param& p) { p.iKnlH = 8, p.iStride_h = 2; }), {{{6, 1, 5}}}, 4},
      {"even rows dilated", with([](Param& p) { p.iKnlH = p.iDilation_h = 2; }), {out}, 4},
      {"even columns dilated", with([](Param& p) { p.iKnlW = p.iDilation_w = 2; }), {out}, 4},
      {"not the whole input", wholeInputConvolution(2, 1), {vectorOf({0, 0})}, 100},
      {"a channel too many", wholeInputConvolution(1, 1), {vectorOf({0, 0, 0})}, 100},
  });
}

TEST(Convolution, SaysThatItsPadsWereRefused) {
  Filter filter{"", {{3, 3}, {1, 1}, {1, 1}, {1, 1, 1, 1}}, {4, 5, 5}};
  PST_DROVACONVPARAM param = convolutionOf(filter);
  param.stConvPad.enPadType = 2;
  const OwnedImage in(Map{filter.input});
  // 36 channels are the 4 inputs times the 9 taps, so the pad type is the one thing left to
  // refuse.
  const OwnedImage columns(Map{{36, 5, 5}});
  // The step has to run between the two capture calls, and reading the text also ends the capture.
  const auto logOf = [](auto step) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(step(), kErrPadRecord);
    return testing::internal::GetCapturedStderr();
  };
  const auto complains = testing::HasSubstr("[ERROR] dvMakeBorder3D_neon");
  EXPECT_THAT(logOf([&] { return dvIm2Col(in.tensor(), param, columns.tensor()); }), complains);
  const Layer layer{DROVA_LAYER_CONV, param, {{filter.input}}};
  // The whole layer must pass on both the result and the message of the routine that pads, just as
  // the single step does.
  EXPECT_THAT(logOf([&] { return run(layer, {{{6, 5, 5}}}).result; }), complains);
}

TEST(Deconvolution, GivesTheObviousSums) {
  // Cuts 1 row above, none on the left, 2 rows below and 1 column on the right, so that mixed-up
  // sides show.
  constexpr nn::Pads kCut{1, 0, 2, 1};
  std::vector<Filter> filters = {
      {"oblong", {{5, 2}, {3, 1}, {1, 1}, kCut}},
      {"stride beyond the kernel, no bias", {{1, 1}, {2, 2}}, {2, 3, 4}, 5, 1, 0},
      {"dilated", {{3, 2}, {2, 2}, {1, 2}, kCut}},
      {"groups", {{2, 2}, {2, 2}}, {4, 3, 5}, 10, 2},
      {"groups of 5 x 5", {{5, 5}}, {4, 3, 5}, 6, 2},
      {"groups, dilated", {{3, 3}, {1, 1}, {2, 2}}, {4, 3, 5}, 6, 2},
      {"depthwise 4 x 4", {{4, 4}, {2, 2}, {1, 1}, {1, 1, 1, 1}}, {5, 3, 5}, 5, 5},
      {"depthwise 3 x 3", {{3, 3}, {2, 2}}, {5, 3, 5}, 5, 5},
  };
  for (const DirectDeconvolution& kernel : dvDeconvKernelTable) {
    filters.push_back({nameOf(kernel.shape), kernel.shape.window(), {3, 4, 5}});
    filters.push_back({nameOf(kernel.shape) + " cut", kernel.shape.window(kCut), {3, 4, 5}});
  }
  std::vector<Case> cases;
  for (const Filter& filter : filters) {
    // The same stored weights are read in both orders, so the two cases expect different sums
    // unless the orders coincide.
    cases.push_back(deconvolutionCase(filter, DROVA_FRAMEWORK_AA));
    cases.push_back(deconvolutionCase(filter, DROVA_FRAMEWORK_BB));
  }
  expectResults(cases);
}

TEST(Deconvolution, NamedKernelsAndStepsAgreeWithTheLayer) {
  for (const DirectDeconvolution& kernel : dvDeconvKernelTable) {
    SCOPED_TRACE(nameOf(kernel.shape));
    const Filter filter{"", kernel.shape.window({1, 0, 2, 1}), {3, 4, 5}};
    const Case layer = deconvolutionCase(filter, DROVA_FRAMEWORK_AA);
    const auto& param = std::get<PST_DROVADECONVPARAM>(layer.layer.param);
    const nn::ConstTensor<float> in = layer.layer.inputs[0].tensor();
    const Values expected = OwnedImage(layer.expected[0]).values();
    const auto [rows, columns, weights] = param.stKnlMat;

    Values changed(rows * columns);
    // Brings the weights into the order that the named kernels read. The count stays rows *
    // columns, as kernels are moved and not changed.
    EXPECT_EQ(dvDeconvReorderKernel(weights, param.order(), filter.counts(), changed.data()), kOk);
    // The named kernels write the full extent and know nothing of pads. Cutting the border is a
    // step of its own, after which the sizes match the layer's output.
    const OwnedImage full(Map{filter.output(filter.window.extent(in.size()))});
    kernel({in, {changed.data(), param.stBiasVect.data()}, columns, full.tensor()});
    const OwnedImage cut(Map{layer.expected[0].shape});
    EXPECT_EQ(dvCutBorder(full.tensor(), param.stPad, cut.tensor()), kOk);
    EXPECT_THAT(cut.values(), testing::Pointwise(testing::FloatNear(kRounding), expected));

    // Second way, by a matrix product. With one group the weights start out as a row for each
    // input channel, holding the taps of all six outputs: for a 3 x 3 kernel 162 / 3 = 54.
    const int taps = changed.size() / in.channels;
    // Turned round, each row has a weight for each input channel, as the product needs. This
    // overwrites the reordered weights, which is why the named kernel has to run first.
    nn::permute<float>({weights, {1, in.channels, taps}}, {0, 2, 1},
                       {changed.data(), {1, taps, in.channels}});
    const OwnedImage product(Map{{taps, in.height, in.width}});
    const OwnedImage sums(Map{cut.shape()});
    dvDeconvGemm_neon(changed.data(), in, product.tensor());
    // Adds up the overlapping contributions and leaves out what the pads cut off, so the sums have
    // the final size. The biases come last, since added earlier they would count once for each
    // overlap.
    dvDeconvCol2Im(product.tensor(), filter.window, sums.tensor());
    dvAddChannelBias_neon(sums.tensor(), param.stBiasVect.data());
    EXPECT_THAT(sums.values(), testing::Pointwise(testing::FloatNear(kRounding), expected));
  }
}

TEST(Deconvolution, Refusals) {
  using Param = PST_DROVADECONVPARAM;
  // Here 2 x 2 inputs give (2 - 1) * 2 + 4 - 2 = 4 rows and columns, so an output of five rows is
  // one too many.
  const Filter filter{"", {{4, 4}, {2, 2}, {1, 1}, {1, 1, 1, 1}}, {4, 2, 2}};
  const auto with = [&](void (*change)(Param&)) {
    Param param = deconvolutionOf(filter);
    change(param);
    return Layer{DROVA_LAYER_DECONV, param, {{filter.input}}};
  };
  const Map out{{6, 4, 4}};
  expectRefusals({
      {"framework", with([](Param& p) { p.iFramework = DROVA_FRAMEWORK_11; }), {out}, 532, kOk},
      {"no groups", with([](Param& p) { p.iGroup = 0; }), {out}, 532},
      {"uneven groups", with([](Param& p) { p.iGroup = 3; }), {out}, 532},
      {"pads not applied", with([](Param& p) { p.stPad.enPadTerm = 0; }), {out}, 532},
      {"a row too many", with([](Param&) {}), {{{6, 5, 4}}}, 532},
  });
}

TEST(LayerTable, HasEntriesForTheLayerTypesOnly) {
  for (const Variant variant : {Variant::kNeon, Variant::kC}) {
    // Starts one before the first code and runs past the last, 28, so both ends of the table are
    // tested. Codes 15 and 22 lie within it but have no entry in either variant.
    for (int index = -1; index < 40; ++index) {
      EXPECT_EQ(entryFor(LayerCode(21760 + index), variant) != nullptr,
                index >= 0 && index <= 28 && index != 15 && index != 22)
          << index;
    }
  }
}

}  // namespace
}  // namespace lowlux::drova::layer_test
