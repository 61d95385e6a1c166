/*
 * Checks how ditherChroma brings 12-bit samples down to bytes, with pairs of rows that differ by
 * one around the rounding threshold.
 */
#include "pipelines/chroma/chroma_fusion.h"

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

// The first draws are 15, 2, 6 and 13 in pipeline A, and one less each in B.
TEST(DitherChroma, RoundsByTheDrawsAndClamps) {
  const struct {
    const char* what;
    const PipelineTraits& traits;
    std::vector<i16> samples;
    std::vector<u8> expected;
  } cases[] = {
      {"A, at the threshold", kPipelineA, {168, 160, 160, 167}, {10, 11, 11, 11}},
      {"A, the other side", kPipelineA, {169, 160, 160, 166}, {11, 11, 11, 10}},
      {"B, at the threshold", kPipelineB, {166, 153, 157, 164}, {10, 10, 10, 10}},
      {"B, the other side", kPipelineB, {167, 154, 158, 165}, {11, 11, 11, 11}},
      {"A, the top level draws nothing", kPipelineA, {4080, 4095, 160, 160}, {255, 255, 10, 11}},
      {"B, the top level draws nothing", kPipelineB, {4072, 4087, 160, 160}, {255, 255, 10, 11}},
      {"A, clamped samples draw", kPipelineA, {4096, -40, 5000, 160}, {255, 0, 255, 10}},
      {"B, clamped samples draw", kPipelineB, {4088, -40, 5000, 160}, {255, 0, 255, 10}},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(samePlanes(ditherChroma(nullptr, planeFromRows<i16>({c.samples}).view(), c.traits),
                           planeFromRows<u8>({c.expected})))
        << c.what;
  }
}

}  // namespace
}  // namespace lowlux
