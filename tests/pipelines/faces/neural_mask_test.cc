/*
 * Checks that pipeline B has no person until a neural mask is adopted, and that the adopted mask
 * is reduced to work size and capped at 128.
 */
#include "pipelines/faces/neural_mask.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

TEST(NeuralMask, PipelineBCapsItWithoutSoftening) {
  test::TestCapture t(kPipelineB, {0, 6, 6});
  computeNeuralMask(t.capture);
  EXPECT_FALSE(t.capture.hasPerson());

  // Each step is eight pixels wide and becomes one work sample. 127 comes through unchanged beside
  // 0 and 200, which softening would alter.
  const auto steps = [](int x, int) { return x < 8 ? 0 : x < 16 ? 127 : 200; };
  adoptNeuralMask(t.capture, test::drawPlane<u8>(t.capture.size, steps).view());
  EXPECT_TRUE(t.capture.hasPerson());
  EXPECT_TRUE(test::samePlanes(t.capture.personWeight.crop({0, 89, 3, 90}),
                               test::planeFromRows<u8>({{0, 127, 128}})));
}

}  // namespace
}  // namespace lowlux
