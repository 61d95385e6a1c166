// Layers that change the size of planes: pooling, unpooling, upsampling and the bilinear resize.
#include <numeric>

#include "drova/layers/layer_case.h"

namespace lowlux::drova::layer_test {
namespace {

constexpr i32 kAA = DROVA_FRAMEWORK_AA;
constexpr i32 kBB = DROVA_FRAMEWORK_BB;
constexpr i32 k11 = DROVA_FRAMEWORK_11;

// Size is width before height, while nn::Shape is channels, height, width. The 0 turns global
// pooling off. In a pad the last two numbers are enPadType and enPadTerm.
PST_DROVAPOOLPARAM poolingOf(Size kernel, Size stride, i32 framework = kAA, PST_DROVAPAD pad = {},
                             i32 method = DROVA_POOL_MAX) {
  return {stride.width, stride.height, kernel.width, kernel.height, 0, pad, method, framework};
}

// The reference for pooling: it gathers the cells of each window one by one, with no special case
// for a kernel or framework. The caller gives the output size, so the framework's rounding is not
// worked out here.
Map plainPooling(const Map& in, const PST_DROVAPOOLPARAM& param, Size out) {
  // Pads count only where enPadTerm is 1. Otherwise the offsets are 0, and type 1 makes windows
  // that hang over the right or bottom edge repeat the edge.
  const PST_DROVAPAD pad =
      param.stPoolPad.enPadTerm == 1 ? param.stPoolPad : PST_DROVAPAD{.enPadType = 1};
  return drawMap({in.shape.channels, out.height, out.width}, [&](int c, int y, int x) {
    Values cells;
    for (int i = 0; i < param.iKernelHgt * param.iKernelWth; ++i) {
      // The index runs through the kernel row by row: with a width of 3, cell 5 is column 2 of row
      // 1.
      const Point<int> at{x * param.iStrideWth + i % param.iKernelWth - pad.iPadLeft,
                          y * param.iStrideHgt + i / param.iKernelWth - pad.iPadTop};
      const Point<int> nearest{std::clamp(at.x, 0, in.shape.width - 1),
                               std::clamp(at.y, 0, in.shape.height - 1)};
      // A cell differs from its nearest inside cell just when it lies outside. Under zero pads it
      // still counts as a 0, which can win a maximum over negative values.
      cells.push_back(at == nearest || pad.enPadType == 1 ? in.at(c, nearest.y, nearest.x) : 0);
    }
    if (param.enPoolMethod == DROVA_POOL_MAX) return double{std::ranges::max(cells)};
    // The divisor is the whole kernel, outside cells included. Starting from 0.0 makes the sum a
    // double.
    return std::accumulate(cells.begin(), cells.end(), 0.0) / cells.size();
  });
}

TEST(Pooling, EveryKernelAndFrameworkGivesTheObviousValues) {
  struct Shapes {
    const char* name;
    Size input;
    PST_DROVAPOOLPARAM param;
    // With a kernel of 3 and a stride of 2, a width of 12 gives 9 / 2 + 1: 6 under kAA, which
    // rounds up, and 5 under k11, which rounds down. Under kBB a width of 11 may give (11 - 3) / 2
    // + 1 = 5, or 6, which is 11 / 2 rounded up.
    Size output;
  } shapes[] = {
      {"2 x 2, rounded up", {11, 8}, poolingOf({2, 2}, {2, 2}), {6, 4}},
      {"2 x 2, padded", {10, 4}, poolingOf({2, 2}, {2, 2}, kAA, {1, 0, 1, 0, 0, 1}), {6, 3}},
      {"3 x 3, repeated pads", {7, 5}, poolingOf({3, 3}, {1, 1}, kAA, {1, 1, 1, 1, 1, 1}), {7, 5}},
      {"5 x 5, zero pads", {7, 5}, poolingOf({5, 5}, {1, 1}, kAA, {2, 1, 3, 0, 0, 1}), {6, 4}},
      {"pads not applied", {12, 8}, poolingOf({3, 3}, {2, 2}, kAA, {1, 1, 1, 1, 0, 0}), {6, 4}},
      {"rounded down", {12, 8}, poolingOf({3, 3}, {2, 2}, k11), {5, 3}},
      {"rounded down, padded", {8, 8}, poolingOf({4, 4}, {4, 4}, k11, {1, 1, 1, 1, 0, 1}), {2, 2}},
      {"all windows inside", {11, 7}, poolingOf({3, 3}, {2, 2}, kBB), {5, 3}},
      {"a window for each stride", {11, 7}, poolingOf({3, 3}, {2, 2}, kBB), {6, 4}},
      {"5 rows of 4", {20, 9}, poolingOf({4, 5}, {4, 4}), {5, 2}},
      {"unequal strides", {7, 6}, poolingOf({2, 2}, {1, 2}), {6, 3}},
  };
  std::vector<Case> cases;
  for (auto& [name, input, param, output] : shapes) {
    const Map in = randomMap({5, input.height, input.width});
    for (const i32 method : {DROVA_POOL_MAX, DROVA_POOL_AVE}) {
      // The case gets its own copy of param, so the next method can overwrite this one.
      param.enPoolMethod = method;
      // A maximum is one of the inputs and must match exactly; an average may differ by its
      // rounding.
      cases.push_back({name,
                       {DROVA_LAYER_POOLING, param, {in}},
                       {plainPooling(in, param, output)},
                       method == DROVA_POOL_MAX ? 0 : 1e-5f});
    }
  }
  expectResults(cases);
}

// Each case has five outputs in a row: a group of four, and one more.
TEST(Pooling, AveragesRoundInTheirOwnWays) {
  const auto averages = [](const Map& in, int side, int stride) {
    const auto param = poolingOf({side, side}, {stride, stride}, kAA, {}, DROVA_POOL_AVE);
    const Values row = run({DROVA_LAYER_POOLING, param, {in}}, {{{1, 1, 5}}}).outputs[0];
    // The last of the group of four, then the one left over.
    return std::pair(row[3], row[4]);
  };
  // Round brackets make 21 ones; braces would make the two values 21 and 1. Nine ones times a
  // shortened ninth fall just below 1, and by different amounts in the group and after it.
  EXPECT_EQ(averages({{1, 3, 7}, Values(21, 1)}, 3, 1), std::pair(9 * 0.111111f, 0.99999f));
  EXPECT_EQ(averages({{1, 3, 11}, Values(33, 1)}, 3, 2), std::pair(9 * 0.11111f, 1.f));
  // Added to 2^24, a 1 is lost but a 2 is not.
  const Map lopsided = drawMap({1, 2, 10}, [](int, int y, int) { return y == 0 ? 1 << 23 : 1; });
  // The exact sum is 16777218, a quarter of which is 4194304.5. The fifth window loses both ones
  // and stays at 16777216, hence 4194304.
  EXPECT_EQ(averages(lopsided, 2, 2), std::pair(4194304.5f, 4194304.f));
}

Layer globalPooling(i32 method, const Map& in) {
  return {DROVA_LAYER_POOLING, PST_DROVAPOOLPARAM{.iGlobalPool = 1, .enPoolMethod = method}, {in}};
}

TEST(Pooling, OfWholePlanesFillsAVectorOrAMap) {
  // The largest value is at the origin, where it equals c. The mean is taken at the centre, row 1
  // and column 3, which gives c - 10.
  const Map in = drawMap({5, 3, 7}, [](int c, int y, int x) { return c - 7 * y - x; });
  const Values maxima = {0, 1, 2, 3, 4}, means = {-10, -9, -8, -7, -6};
  // An unknown method is no refusal: the result is kOk and the output keeps kUnwritten.
  expectResults({
      {"maximum, vector", globalPooling(DROVA_POOL_MAX, in), {vectorOf(maxima)}},
      {"maximum, map", globalPooling(DROVA_POOL_MAX, in), {{{5, 1, 1}, maxima}}},
      {"average, vector", globalPooling(DROVA_POOL_AVE, in), {vectorOf(means)}},
      {"average, map", globalPooling(DROVA_POOL_AVE, in), {{{5, 1, 1}, means}}},
      {"unknown method", globalPooling(2, in), {{{5, 1, 1}}}},
  });
}

TEST(Pooling, Refusals) {
  const Map in{{2, 7, 7}};
  const auto layer = [&](PST_DROVAPOOLPARAM param) {
    return Layer{DROVA_LAYER_POOLING, param, {in}};
  };
  // The size that fits most cases below, as (7 - 3) / 2 + 1 = 3.
  const Map out{{2, 3, 3}};
  // kBB accepts 3 x 3 or 4 x 4 here, but not 4 rows of 3. The endless pad plus a width of 7 no
  // longer fits an i32, and still has to end in a refusal. A stride longer than the kernel leaves
  // gaps, on which the variants differ: NEON takes some of these cases, C none.
  expectRefusals({
      {"channels", layer(poolingOf({3, 3}, {2, 2})), {{{1, 3, 3}}}, 36},
      {"stride 0", layer(poolingOf({3, 3}, {0, 2}, kBB)), {out}, 36},
      {"a row too many", layer(poolingOf({3, 3}, {2, 2})), {{{2, 4, 3}}}, 36},
      {"neither size of BB", layer(poolingOf({3, 3}, {2, 2}, kBB)), {{{2, 4, 3}}}, 36},
      {"framework", layer(poolingOf({3, 3}, {2, 2}, 1)), {out}, 36},
      {"method", layer(poolingOf({3, 3}, {2, 2}, kAA, {}, 2)), {out}, 36},
      {"zero pads applied", layer(poolingOf({3, 3}, {2, 2}, kAA, {.enPadTerm = 1})), {out}, 36},
      {"pad type", layer(poolingOf({3, 3}, {3, 3}, kAA, {1, 1, 1, 1, 2, 1})), {out}, 292},
      {"endless pad",
       layer(poolingOf({3, 3}, {1, 1}, kAA, {std::numeric_limits<i32>::max(), 0, 0, 0, 0, 1})),
       {out},
       36},
      {"gaps both ways", layer(poolingOf({2, 2}, {3, 3})), {out}, 36},
      {"gaps both ways, BB", layer(poolingOf({2, 2}, {3, 3}, kBB)), {out}, kOk, 36},
      {"gaps one way", layer(poolingOf({2, 3}, {3, 3})), {out}, kOk, 36},
      {"global, short vector", globalPooling(DROVA_POOL_MAX, in), {vectorOf({0})}, 36},
      {"global, channels", globalPooling(DROVA_POOL_MAX, in), {{{3, 1, 1}}}, 36},
  });
}

// The second input is the map as it was before pooling. It decides where values go; its own values
// do not reach the output.
Layer unpooling(PST_DROVAUNPOOLPARAM param, const Map& pooled = {{1, 2, 2}, {1, 2, 3, 4}}) {
  return {
      DROVA_LAYER_UNPOOLING, param, {pooled, {{1, 3, 4}, {0, 5, 7, 7, 5, 1, 7, 7, 9, 2, 3, 8}}}};
}

TEST(Unpooling, PutsEachValueOnTheFirstMaximumOfItsWindow) {
  const PST_DROVAPOOLPARAM halving = poolingOf({2, 2}, {2, 2});
  // In the ties case the first window holds 0 5 over 5 1, so the 1 lands on the upper 5; the
  // second holds four sevens, so the 2 lands on the first. Padding shifts each window up and left
  // by one. In the last case the third window starts at column 4, past the edge, and its 3 is
  // dropped.
  expectResults({
      {"ties", unpooling({halving}), {{{1, 3, 4}, {0, 1, 2, 0, 0, 0, 0, 0, 3, 0, 0, 4}}}},
      {"padded",
       unpooling({poolingOf({2, 2}, {2, 2}, kAA, {1, 0, 1, 0, 0, 1})}),
       {{{1, 3, 4}, {1, 0, 2, 0, 0, 0, 4, 0, 3, 0, 0, 0}}}},
      {"a window outside",
       unpooling({halving}, {{1, 1, 3}, {1, 2, 3}}),
       {{{1, 3, 4}, {0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0}}}},
  });
  const Map out{{1, 3, 4}};
  expectRefusals({
      {"scale 0", unpooling({halving, 0, 0}), {out}, -1},
      {"unequal scales", unpooling({halving, 2, 1}), {out}, -1},
      {"gaps", unpooling({poolingOf({1, 2}, {2, 2})}), {out}, -1},
      {"channels", unpooling({halving}, {{2, 2, 2}}), {out}, -1},
  });
  // Just the results are checked for these two, not that the output stays untouched.
  EXPECT_EQ(run(unpooling({halving}), {{{1, 3, 3}}}).result, -1);
  EXPECT_EQ(run(unpooling({poolingOf({2, 2}, {2, 2}, kAA, {}, DROVA_POOL_AVE)}), {out}).result, -1);
}

Layer upsampling(Size factor, i32 scales) {
  return {DROVA_LAYER_UPSAMPLE,
          PST_DROVAUPSAMPLEPARAM{factor.width, factor.height, scales, randomWeights(scales, 2)},
          {randomMap({5, 2, 3})}};
}

// Expects the 2 x 3 planes that upsampling creates. One scale serves every plane; of five, each
// plane has its own.
Map plainUpsampling(const Layer& layer) {
  const auto& param = std::get<PST_DROVAUPSAMPLEPARAM>(layer.param);
  return drawMap({5, 2 * param.iStrideH, 3 * param.iStrideW}, [&](int c, int y, int x) {
    return param.stScale[c % param.iScaleLth] *
           layer.inputs[0].at(c, y / param.iStrideH, x / param.iStrideW);
  });
}

TEST(UpSampling, RepeatsScaledValues) {
  for (const int factor : {2, 3, 4, 8, 16}) {
    for (const int scales : {1, 5}) {
      const Layer layer = upsampling({factor, factor}, scales);
      // The tolerance is 0: each value is a single float product, repeated.
      expectResults({{std::to_string(factor), layer, {plainUpsampling(layer)}}});
    }
  }
  const Layer widening = upsampling({3, 1}, 5);
  const Map wide = plainUpsampling(widening);
  // Only the C variant takes unequal factors, so this goes round expectResults, which wants kOk
  // from both.
  EXPECT_EQ(run(widening, {wide}, {Variant::kC}).outputs[0], wide.values);
  // The sizes are one column off: by 3, a width of 3 must become 9, not 8. Three scales for five
  // planes are neither one for all nor one each.
  expectRefusals({
      {"unequal factors", widening, {wide}, -1, kOk},
      {"size, by 2", upsampling({2, 2}, 1), {{{5, 4, 7}}}, 100},
      {"size, by 3", upsampling({3, 3}, 1), {{{5, 6, 8}}}, -1, 100},
      {"size, by 8", upsampling({8, 8}, 1), {{{5, 16, 25}}}, -1, 100},
      {"scales, by 2", upsampling({2, 2}, 3), {{{5, 4, 6}}}, 100},
      {"scales, by 4", upsampling({4, 4}, 3), {{{5, 8, 12}}}, -1, 100},
  });
  // The same refusal reads 100 without tasks. expectRefusals does not use tasks, so it cannot show
  // this.
  EXPECT_EQ(run(upsampling({2, 2}, 3), {{{5, 4, 6}}}, {.iTaskMode = kInTasks}).result, -1);
}

// Interpolation reproduces a product of ramps, up to the last row and column.
TEST(ResizeBilinear, SamplesWhereTheCornersSay) {
  const auto ramps = [](int c, double y, double x) { return c + (1 + y) * (2 - x); };
  const auto layer = [&](u32 alignCorners) {
    return Layer{DROVA_LAYER_RESIZEBILINEAR,
                 PST_DROVARESIZEPARAM{alignCorners},
                 {drawMap({5, 3, 4}, ramps)}};
  };
  const auto sampled = [&](Size size, double stepY, double stepX) {
    return drawMap({5, size.height, size.width}, [&](int c, int y, int x) {
      // Past the last row or column the edge repeats: at a step of 0.4, column 9 would sample 3.6
      // and gets 3.
      return ramps(c, std::min(y * stepY, 2.0), std::min(x * stepX, 3.0));
    });
  };
  // Steps are input over output size, 3 / 6 and 4 / 10. Aligned corners divide the distances
  // between the outer samples instead: 2 / 5 and 3 / 9. A flag of 2 samples as 0 does.
  expectResults({
      {"larger", layer(0), {sampled({10, 6}, 0.5, 0.4)}, 1e-5f},
      {"smaller", layer(2), {sampled({3, 2}, 1.5, 4.0 / 3)}, 1e-5f},
      {"aligned", layer(1), {sampled({10, 6}, 0.4, 1.0 / 3)}, 1e-5f},
  });
  expectRefusals(
      {{"one row", layer(0), {{{5, 1, 5}}}, 900}, {"channels", layer(0), {{{4, 2, 2}}}, 900}});
}

}  // namespace
}  // namespace lowlux::drova::layer_test
