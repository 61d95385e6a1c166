/*
 * Runs the prior-box and detection-output layers on inputs small enough to work out by hand, and
 * checks the sort of detections on its own. Tables of LayerCase rows hold parameters, inputs and
 * either an expected output or an error code, and expectLayer runs them one by one. The second
 * layer reads boxes in the form the first one writes: a channel of corners, then a channel of
 * variances.
 */
#include "vynet/ops/detection/detection.h"

#include "vynet/bound_net.h"
#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

TEST(PriorBox, WritesBoxesAndVariances) {
  // A map 1 high and 2 wide on an image 4 high and 8 wide gives cells of 4 by 4 pixels, so the
  // first centre is (2, 2).
  const std::vector<Values> inputs = {{{1, 1, 1, 2}}, {{1, 1, 4, 8}}};
  const PriorBoxParams plain = {.variances = {{0.1f}, 1},
                                .minSizes = {{4}, 1},
                                .aspectRatios = {{1, 2}, 2},
                                .boxesPerCell = 2};
  // The square of side 4 spans 0 to 4 both ways, which over width 8 and height 4 is 0, 0, 0.5, 1.
  // Ratio 2 widens it to 4 * sqrt(2), so its left edge is (2 - 2.828) / 8 = -0.1036, kept negative
  // because clip is off.
  Floats expected = {0,    0, 0.5f, 1, -0.10355338f, 0.14644662f, 0.60355341f, 0.85355341f,  //
                     0.5f, 0, 1,    1, 0.39644662f,  0.14644662f, 1.10355341f, 0.85355341f};
  // The single variance is repeated for all four coordinates of the four boxes, which fills the
  // second channel.
  expected.resize(32, 0.1f);
  // Image and step are height first, so the centre is x = 2, y = 1. The second box has side sqrt(2
  // * 8) = 4, and its top of 1 - 2 = -1 is clipped to 0.
  const PriorBoxParams clipped = {.image = {10, 20},
                                  .step = {2, 4},
                                  .variances = {{1, 2, 3, 4}, 4},
                                  .minSizes = {{2}, 1},
                                  .maxSizes = {{8}, 1},
                                  .boxesPerCell = 2,
                                  .clip = 1};
  PriorBoxParams miscounted = plain;
  miscounted.boxesPerCell = 1;
  const LayerCase cases[] = {
      {"ratios", {kPriorBox, plain}, inputs, {{1, 2, 16, 1}, expected}},
      {"clipped",
       {kPriorBox, clipped},
       {{}, {}},
       {{1, 2, 8, 1}, {0.05f, 0, 0.15f, 0.2f, 0, 0, 0.2f, 0.3f, 1, 2, 3, 4, 1, 2, 3, 4}}},
      {"more boxes than said", {kPriorBox, miscounted}, inputs, {}, kErrArgument},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

TEST(DetectionOutput, KeepsTheBestBoxesThatDoNotOverlap) {
  // The second prior overlaps the first by 0.6; the third is moved and doubled in width.
  const Values priors = {{1, 2, 12, 1}, {0, 0, 4, 1, 1, 0, 5, 1, 10,   10,   12,   14,  //
                                         1, 1, 1, 1, 1, 1, 1, 1, 0.1f, 0.1f, 0.2f, 0.2f}};
  // Offsets are scaled by the variances: the centre moves by 5 * 0.1 * 2 = 1 across and -5 * 0.1 *
  // 4 = -2 down, and the width grows by exp(5 * ln 2 * 0.2) = 2. The third box becomes 10, 8, 14,
  // 12.
  const Values offsets = {{1, 12}, {0, 0, 0, 0, 0, 0, 0, 0, 5, -5, 5 * 0.69314718f, 0}};
  // Three class scores per prior. Class 0 yields no rows despite its 0.99, and a score equal to
  // the threshold of 0.25 is dropped too.
  const Values scores = {{1, 9}, {0.99f, 0.7f, 0.25f, 0.99f, 0.9f, 0.1f, 0.99f, 0.25f, 0.8f}};
  const auto detect = [](float overlap, int perClass, int inAll) {
    return LayerSetup(kDetectionOutput, DetectionOutputParams{.classes = 3,
                                                              .nmsThreshold = overlap,
                                                              .topK = perClass,
                                                              .keepTopK = inAll,
                                                              .confidenceThreshold = 0.25f});
  };
  // The first resize keeps the best rows found, the second fills up with zeros to the fixed row
  // count of the output.
  const auto rows = [](int count, int found) {
    Floats all = {0, 1,  0.9f, 1,      0, 5,    1, /**/ 0, 2, 0.8f, 10,
                  8, 14, 12,   /**/ 0, 1, 0.7f, 0, 0,      4, 1};
    all.resize(7 * found);
    all.resize(7 * count);
    return Values{{1, 1, count, 7}, all};
  };
  const std::vector inputs = {offsets, scores, priors};
  const LayerCase cases[] = {
      {"suppressed", detect(0.5f, 9, 4), inputs, rows(4, 2)},
      {"side by side", detect(0.7f, 9, 4), inputs, rows(4, 3)},
      {"one of each class", detect(0.7f, 1, 4), inputs, rows(4, 2)},
      {"one in all", detect(0.7f, 9, 1), inputs, rows(1, 1)},
      {"none of each class", detect(0.7f, -1, 1), inputs, rows(1, 0)},
      {"none in all", detect(0.7f, 9, -1), inputs, rows(0, 0)},
      {"no threshold", detect(1, 9, 4), inputs, {}, kErrArgument},
      {"too few scores", detect(0.5f, 9, 4), {offsets, {{1, 8}}, priors}, {}, kErrArgument},
  };
  for (const LayerCase& test : cases) expectLayer(test, 1e-5f);
}

// The order among equal scores is part of the contract: a stable descending sort would give 4, 1,
// 2, 3, 0 instead.
TEST(DetectionOutput, EqualScoresEndInAFixedOrder) {
  std::vector<nn::Detection> detections;
  for (const float score : {1, 2, 2, 2, 3})
    detections.push_back({{}, int(detections.size()), score});
  mfQuickSortBBoxes(detections);
  std::vector<int> labels;
  for (const nn::Detection& detection : detections) labels.push_back(detection.label);
  EXPECT_THAT(labels, testing::ElementsAre(4, 3, 2, 1, 0));
}

}  // namespace
}  // namespace lowlux::vynet
