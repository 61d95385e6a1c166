/*
 * Checks the layers that move values without changing them: concat, slice, flatten, reshape,
 * permute and channel shuffle. Inputs are mostly drawn by places, whose values spell out their own
 * coordinates, so a value in the wrong spot tells where it came from. Small helpers turn an axis,
 * order or group count into a Layer, and the tests hand tables of these to expectResults or
 * expectRefusals.
 */
#include "drova/layers/layer_case.h"

namespace lowlux::drova::layer_test {
namespace {

// Each value tells its place in a larger map, in which this one starts at `corner`.
Map places(nn::Shape shape, i32 dims = kMap, std::array<int, 3> corner = {}) {
  // Channel 1, row 2, column 4 gives 124. Values stay distinct while rows and columns are below
  // 10.
  const auto place = [&](int c, int y, int x) {
    return 100 * (corner[0] + c) + 10 * (corner[1] + y) + corner[2] + x;
  };
  return drawMap(shape, place, dims);
}

Layer concat(i32 axis, std::vector<Map> pieces) {
  return {DROVA_LAYER_CONCAT, PST_DROVAAXISPARAM{axis}, pieces};
}

Layer slice(i32 axis, const Map& whole) {
  return {DROVA_LAYER_SLICE, PST_DROVAAXISPARAM{axis}, {whole}};
}

// Three different sizes, so that mixing up two axes changes the shape as well as the values.
const Map kIn = places({2, 3, 5});

Layer flatten(i32 axis, i32 endAxis) {
  return {DROVA_LAYER_FLATTEN, PST_DROVAAXISPARAM{axis, endAxis}, {kIn}};
}

Layer reshape(const Map& in) { return {DROVA_LAYER_RESHAPE, {}, {in}}; }
Layer permute(i32 order) { return {DROVA_LAYER_PERMUTE, PST_DROVAPERMUTEPARAM{order}, {kIn}}; }

Layer shuffle(i32 groups) {
  return {
      DROVA_LAYER_SHUFFLECHANNEL, PST_DROVASHUFFLEPARAM{groups}, {{{6, 1, 1}, {0, 1, 2, 3, 4, 5}}}};
}

TEST(Layout, ConcatAndSliceUndoEachOtherAlongEveryAxis) {
  const Map map = places({4, 3, 5}), matrix = places({1, 3, 5}, kMatrix);
  const struct {
    i32 axis;
    Map whole;
    std::vector<Map> pieces;
  } kCuts[] = {
      {256, places({1, 1, 5}, kVector), {vectorOf({0, 1}), vectorOf({2, 3, 4})}},
      {512, matrix, {places({1, 1, 5}, kMatrix), places({1, 2, 5}, kMatrix, {0, 1, 0})}},
      {513, matrix, {places({1, 3, 2}, kMatrix), places({1, 3, 3}, kMatrix, {0, 0, 2})}},
      {768, map, {places({1, 3, 5}), places({2, 3, 5}, kMap, {1}), places({1, 3, 5}, kMap, {3})}},
      {769, map, {places({4, 1, 5}), places({4, 2, 5}, kMap, {0, 1, 0})}},
      {770, map, {places({4, 3, 2}), places({4, 3, 3}, kMap, {0, 0, 2})}},
  };
  for (const auto& [axis, whole, pieces] : kCuts) {
    SCOPED_TRACE(axis);
    expectResults(
        {{"concat", concat(axis, pieces), {whole}}, {"slice", slice(axis, whole), pieces}});
  }
}

TEST(Layout, MovesValuesIntoOtherShapes) {
  const Map vector = vectorOf(kIn.values);
  // Flatten and reshape keep the reading order of channel, row and column. The permute lambdas
  // name their arguments after the input's axes, in the order of the output: for HWC, output (2,
  // 4, 1) reads kIn.at(1, 2, 4), which is 124. Shuffling splits six channels into 0 1 2 and 3 4 5
  // and takes one from each group in turn.
  expectResults({
      {"flatten", flatten(0, 2), {vector}},
      {"flatten the planes", flatten(1, 2), {{{1, 2, 15}, kIn.values, kMatrix}}},
      {"flatten the planes of a map", flatten(1, 2), {{{2, 1, 15}, kIn.values}}},
      {"reshape to a vector", reshape(kIn), {vector}},
      {"reshape to a map", reshape(kIn), {{{5, 2, 3}, kIn.values}}},
      {"reshape to planes of one value", reshape(vector), {{{30, 1, 1}, kIn.values}}},
      {"CHW", permute(0), {kIn}},
      {"CWH",
       permute(1),
       {drawMap({2, 5, 3}, [](int c, int x, int y) { return kIn.at(c, y, x); })}},
      {"HCW",
       permute(2),
       {drawMap({3, 2, 5}, [](int y, int c, int x) { return kIn.at(c, y, x); })}},
      {"HWC",
       permute(3),
       {drawMap({3, 5, 2}, [](int y, int x, int c) { return kIn.at(c, y, x); })}},
      {"WCH",
       permute(4),
       {drawMap({5, 2, 3}, [](int x, int c, int y) { return kIn.at(c, y, x); })}},
      {"WHC",
       permute(5),
       {drawMap({5, 3, 2}, [](int x, int y, int c) { return kIn.at(c, y, x); })}},
      {"shuffle", shuffle(2), {{{6, 1, 1}, {0, 3, 1, 4, 2, 5}}}},
  });
}

TEST(Layout, Refusals) {
  const Map vector = vectorOf(kIn.values), lower = places({2, 2, 5});
  // Sizes along the joined axis must add up exactly: 2 + 2 channels fit neither 3 nor 5. A slice
  // may not ask for 2 + 2 rows of 3, and a reshape to a matrix fails on two channels although the
  // count of values is right.
  expectRefusals({
      {"concat, axis", concat(771, {kIn, kIn}), {{{4, 3, 5}}}, 644},
      {"concat, heights", concat(768, {kIn, lower}), {{{4, 3, 5}}}, 644},
      {"concat, heights side by side", concat(770, {kIn, lower}), {{{2, 3, 10}}}, 644},
      {"concat, no room", concat(768, {kIn, kIn}), {{{3, 3, 5}}}, 644},
      {"concat, a channel too many", concat(768, {kIn, kIn}), {{{5, 3, 5}}}, 644},
      {"slice, axis", slice(512, kIn), {kIn}, 660},
      {"slice, too much", slice(769, kIn), {lower, lower}, 660},
      {"flatten, axes", flatten(1, 1), {vector}, 804},
      {"flatten, no room", flatten(0, 2), {vectorOf(Values(28))}, 804},
      {"reshape, count", reshape(kIn), {lower}, 852},
      {"reshape, dims", reshape(kIn), {{kIn.shape, {}, kMatrix}}, 852},
      {"permute, order", permute(-1), {kIn}, 772},
      {"permute, shape", permute(1), {kIn}, 772},
      {"shuffle, uneven groups", shuffle(4), {{{6, 1, 1}}}, 100},
      {"shuffle, no groups", shuffle(0), {{{6, 1, 1}}}, 100},
  });
  // The shape would do here; sharing the buffer is what gets refused. The checker above does not
  // run in place, hence the direct call.
  EXPECT_EQ(run(reshape(kIn), {kIn}, {}, /*inPlace=*/true).result, 852);
}

}  // namespace
}  // namespace lowlux::drova::layer_test
