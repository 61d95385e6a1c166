/*
 * Runs the layers that deal with boxes: prior boxes, detection output, proposals and pooling of
 * regions. Small helpers build a layer with a few hand-made boxes, and the tests compare its
 * output with rows worked out by hand, then list parameters and shapes that must be refused.
 * Outputs larger than the number of boxes found are expected to hold 0 in the rows left over, and
 * outputs that are too small to hold just the best ones.
 */
#include "drova/layers/layer_case.h"

namespace lowlux::drova::layer_test {
namespace {

constexpr float kRounding = 1e-5f;

// Rows that are missing are 0.
Map matrixOf(int rows, int columns, const std::vector<Values>& values = {}) {
  // The values are joined without regard to where a row ends, so four boxes of 4 can fill one row
  // of 16, and Values(8, 0) stands for two rows of 4. The resize then fills up with 0.
  Map matrix{{1, rows, columns}, {}, kMatrix};
  for (const Values& row : values)
    matrix.values.insert(matrix.values.end(), row.begin(), row.end());
  matrix.values.resize(matrix.shape.count());
  return matrix;
}

// On an image of 100 x 50.
Layer priorBox(Size cells, PST_DROVAPRIORBOXPARAM param) {
  // Replaces whatever variances the caller has set, so that the expected second row is the same
  // for all cases.
  param.variances = {1, 2, 3, 4};
  return {DROVA_LAYER_PRIORBOX, param, {{{1, cells.height, cells.width}}, {{1, 50, 100}}}};
}

TEST(PriorBox, WritesTheBoxesOfEachCellAndThenTheVariances) {
  // The one cell has its centre at (50, 25). The sides are 10, then sqrt(10 * 40) = 20, then 10 *
  // 2 by 10 / 2 for the ratio 4, and the same turned round by flip. The first box is 45 to 55 of
  // 100 and 20 to 30 of 50.
  const PST_DROVAPRIORBOXPARAM shapes{.flip = 1,
                                      .offset = 0.5,
                                      .stMinSizesVec = kept({10}),
                                      .stMaxSizesVec = kept({40}),
                                      .stAspectRatiosVec = kept({4})};
  // The sizes given here replace those of the image input. The step down is not set and becomes 40
  // / 2 = 20. The first centre is (0.25 * 16, 0.25 * 20) = (4, 5), so the box runs from -2 to 10
  // and from -1 to 11, clipped to 0 and divided by 20 and 40.
  const PST_DROVAPRIORBOXPARAM grid{.clip = 1,
                                    .imageWidth = 20,
                                    .imageHeight = 40,
                                    .stepWidth = 16,
                                    .offset = 0.25,
                                    .stMinSizesVec = kept({12})};
  const Values variances = {1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 4};
  expectResults({
      {"shapes",
       priorBox({1, 1}, shapes),
       {matrixOf(2, 16,
                 {{0.45, 0.4, 0.55, 0.6},
                  {0.4, 0.3, 0.6, 0.7},
                  {0.4, 0.45, 0.6, 0.55},
                  {0.475, 0.3, 0.525, 0.7},
                  variances})},
       kRounding},
      {"a clipped grid",
       priorBox({2, 2}, grid),
       {matrixOf(2, 16,
                 {{0, 0, 0.5, 0.275},
                  {0.7, 0, 1, 0.275},
                  {0, 0.475, 0.5, 0.775},
                  {0.7, 0.475, 1, 0.775},
                  variances})},
       kRounding},
  });
  const Map out = matrixOf(2, 16);
  expectRefusals({
      {"no sizes", priorBox({1, 1}, {}), {out}, 787},
      {"no cells", priorBox({0, 0}, shapes), {out}, 787},
      {"no room for the boxes", priorBox({2, 2}, shapes), {out}, 787},
      {"no room for the variances", priorBox({1, 1}, shapes), {matrixOf(1, 16)}, 787},
      {"maximum sizes",
       priorBox({1, 1}, {.stMinSizesVec = kept({1, 2}), .stMaxSizesVec = kept({3})}),
       {out},
       787},
  });
}

// The first two boxes nearly coincide. The third is moved to the right and doubled in height.
Layer detection(nn::Selection selection) {
  // For the third prior, 2 wide and high around (7, 7), the centre moves by 5 * 0.1 * 2 = 1 and
  // the height grows by exp(0.5 * 2 * ln 2) = 2, which gives 7, 5, 9, 9.
  const Map offsets = matrixOf(3, 4, {Values(8, 0), {5, 0, 0, 2 * std::log(2.f)}});
  const Map scores = matrixOf(3, 3, {{0.99, 0.6, 0.7}, {0.99, 0.8, 0.5}, {0.99, 0.55, 0.9}});
  const Values variances = {0.1, 0.2, 0.3, 0.5};
  const Map priors =
      matrixOf(2, 12, {{0, 0, 4, 4}, {0, 0, 4, 5}, {6, 6, 8, 8}, variances, variances, variances});
  return {
      DROVA_LAYER_DETECTIONOUTPUT, PST_DROVADETECTIONPARAM{selection}, {offsets, scores, priors}};
}

TEST(DetectionOutput, KeepsTheBestBoxesOfEachClass) {
  // Rows are class, score and box, ordered by score over all classes. The first two boxes overlap
  // by 16 / 20 = 0.8, so in class 1 the score 0.8 removes 0.6. Class 0 is the background: its 0.99
  // must not appear.
  const Values first = {2, 0.9, 7, 5, 9, 9}, second = {1, 0.8, 0, 0, 4, 5};
  const Values third = {2, 0.7, 0, 0, 4, 4}, fourth = {1, 0.55, 7, 5, 9, 9};
  const Layer all = detection({3, 0, 0.5, 0.5, 9, 9});
  expectResults({
      {"all", all, {matrixOf(5, 6, {first, second, third, fourth})}, kRounding},
      {"little room", all, {matrixOf(1, 6, {first})}, kRounding},
      {"one of each class",
       detection({3, 0, 0.5, 0.5, 1, 9}),
       {matrixOf(5, 6, {first, second})},
       kRounding},
      {"three in all",
       detection({3, 0, 0.5, 0.5, 9, 3}),
       {matrixOf(5, 6, {first, second, third})},
       kRounding},
  });
  expectRefusals({{"score threshold", detection({3, 0, 0, 0.5, 9, 9}), {matrixOf(5, 6)}, 835},
                  {"overlap threshold", detection({3, 0, 0.5, 1, 9, 9}), {matrixOf(5, 6)}, 835},
                  {"too few scores", detection({5, 0, 0.5, 0.5, 9, 9}), {matrixOf(5, 6)}, 835}});
}

// Anchors of 16 x 16 and 8 x 32 on two cells, in an image of 100 x 20 at the scale 2. The last box
// is moved to the right by its width and halved in height.
Layer proposal(i32 before, i32 after, i32 minSize, float threshold, Values scales = {2}) {
  // The first two channels are the background scores of the two anchors, the last two their object
  // scores, each for two cells. The offsets have four channels for each anchor.
  const Map scores{{4, 1, 2}, {1, 1, 1, 1, 0.6, 0.9, 0.7, 0.8}};
  const Map offsets{{8, 1, 2}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, std::log(0.5f)}};
  return {DROVA_LAYER_PROPOSAL,
          PST_DROVAPROPOSALPARAM{
              10, 8, before, after, minSize, threshold, {}, kept({1, 4}), kept(scales)},
          {scores, offsets, vectorOf({20, 100, 2})}};
}

TEST(Proposal, DecodesClipsAndSuppresses) {
  // Scores 0.9, 0.8, 0.7 and 0.6 in this order. The second comes from an anchor at 10 to 18, moved
  // by 8; the third ends at 19, the last row of the image.
  const Values first = {6, 0, 22, 12}, second = {18, 0, 26, 12};
  const Values third = {0, 0, 8, 19}, fourth = {0, 0, 12, 12};
  const auto boxes = [](const std::vector<Values>& rows) { return matrixOf(4, 4, rows); };
  // Ends count as part of a box: third and fourth share 9 * 13 = 117 of 232 places, or 0.504, just
  // above 0.5. Without that it would be 96 / 200 and the fourth would stay. The minimum size 5 is
  // multiplied by the image scale 2, which drops the boxes 8 wide.
  expectResults({
      {"all", proposal(0, 9, 0, 0.9), {boxes({first, second, third, fourth})}, kRounding},
      {"overlap", proposal(0, 9, 0, 0.5), {boxes({first, second, third})}, kRounding},
      {"two enter", proposal(2, 9, 0, 0.9), {boxes({first, second})}, kRounding},
      {"one leaves", proposal(0, 1, 0, 0.9), {boxes({first})}, kRounding},
      {"too small", proposal(0, 9, 5, 0.9), {boxes({first, fourth})}, kRounding},
      {"little room", proposal(0, 9, 0, 0.9), {matrixOf(1, 4, {first})}, kRounding},
  });
  expectRefusals({{"anchors", proposal(0, 9, 0, 0.9, {1, 2}), {boxes({})}, 884}});

  const Layer layer = proposal(0, 3, 0, 0.9);
  // Larger than needed on purpose: the routine must set the shape to the three boxes that it
  // wrote.
  OwnedImage out(Map{{2, 4, 4}});
  EXPECT_EQ(
      dvProposal(OwnedImage(layer.inputs[0]), OwnedImage(layer.inputs[1]),
                 OwnedImage(layer.inputs[2]), std::get<PST_DROVAPROPOSALPARAM>(layer.param), out),
      kOk);
  EXPECT_EQ(out.shape(), (nn::Shape{1, 3, 4}));
}

TEST(RoiPool, PoolsTheBinsOfTheLastRegion) {
  // The digits of a value tell its channel, row and column, so an expected number shows which
  // place was used.
  const Map features = drawMap({2, 4, 5}, [](int c, int y, int x) { return 100 * c + 10 * y + x; });
  const auto layer = [&](u32 type, Values region) {
    return Layer{DROVA_LAYER_ROIPOOL,
                 PST_DROVAROIPOOLPARAM{type, 0.5},
                 {features, matrixOf(2, 4, {{0, 0, 2, 2}, region})}};
  };
  const auto bins = [](Values values) { return Map{{2, 2, 2}, values}; };
  // At scale 0.5 the region covers columns 1 to 3, as 0.5 is rounded up, and rows 0 to 3. Three
  // columns in two bins share the middle one: 1 to 2 and 2 to 3. The last case covers rows 3 to 6
  // of a map with four rows; its average counts the places inside alone, and a bin wholly outside
  // gives 0.
  expectResults({
      {"maximum", layer(0, {1, 0, 6, 6}), {bins({12, 13, 32, 33, 112, 113, 132, 133})}},
      {"average",
       layer(1, {1, 0, 6, 6}),
       {bins({6.5, 7.5, 26.5, 27.5, 106.5, 107.5, 126.5, 127.5})}},
      {"no width, half outside", layer(1, {2, 6, 2, 12}), {bins({31, 31, 0, 0, 131, 131, 0, 0})}},
  });
  expectRefusals({{"channels", layer(0, {0, 0, 1, 1}), {{{1, 2, 2}}}, 20},
                  {"no region",
                   {DROVA_LAYER_ROIPOOL, PST_DROVAROIPOOLPARAM{}, {features, matrixOf(0, 4)}},
                   {bins({})},
                   884}});
}

}  // namespace
}  // namespace lowlux::drova::layer_test
