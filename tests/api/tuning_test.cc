/*
 * Checks the default tuning in two ways: the values picked for given inputs, and whether the
 * pipeline that goes with the mode accepts them. The second test guards the link between the
 * tuning tables and the limits in validation, so a change to either one can make it fail.
 */
#include "api/tuning.h"

#include <gtest/gtest.h>

#include <climits>

#include "pipelines/validation.h"

namespace lowlux {
namespace {

// A band includes its upper end: in mode 1, ISO 300 still gives sharpness 13 and 301 gives 30. The
// rows of mode 1 vary device and process mode within a band to show that they don't matter there.
// An unknown mode or device gives zeros.
TEST(Tuning, PicksByModeDeviceProcessModeAndInclusiveIsoBand) {
  const struct {
    u32 mode, device, processMode;
    i32 iso;
    std::array<i32, 5> expected;
  } kCases[] = {
      // sharpness, denoise level, second luma strength, chroma strength, block sigma
      {1, 1, 0, INT_MIN, {13, 3, 2, 1, 0}},
      {1, 2, 0, 300, {13, 3, 2, 1, 0}},
      {1, 1, 1, 301, {30, 2, 2, 1, 0}},
      {1, 2, 1, 800, {30, 2, 2, 1, 0}},
      {1, 1, 0, 801, {30, 4, 4, 1, 1}},
      {1, 1, 0, 1600, {30, 4, 4, 1, 1}},
      {1, 1, 0, 1601, {30, 8, 20, 1, 1}},
      {1, 1, 0, 6400, {30, 8, 20, 1, 1}},
      {1, 1, 0, 6401, {30, 6, 20, 1, 1}},
      {0, 1, 0, INT_MAX, {10, 10, 5, 0, 0}},
      {0, 2, 5, 6401, {10, 10, 10, 10, 0}},
      {2, 1, 0, 100, {10, 10, 10, 10, 0}},
      {2, 2, 5, 100, {30, 10, 10, 10, 0}},
      {3, 1, 0, 100, {}},
      {0, 0, 0, 100, {}},
      {0, 3, 0, 100, {}},
  };
  for (const auto& [mode, device, processMode, iso, expected] : kCases) {
    const CoreParams p = GetDefaultTuning(iso, mode, device, processMode).params;
    const std::array picked{p.lSharpness, p.lDenoiseLevel, p.lLumaDenoiseStrength2,
                            p.lChromaDenoiseStrength, p.lBlockDenoiseSigma};
    EXPECT_EQ(picked, expected) << "mode " << mode << ", device " << device << ", ISO " << iso;
  }
}

TEST(Tuning, SuitsItsModesPipeline) {
  for (const u32 mode : {0, 1, 2}) {
    // The upper end of each band, and one value beyond the last.
    for (const i32 iso : {300, 800, 1600, 6400, 6401}) {
      for (const auto& [device, processMode] : {std::pair(1, 0), {2, 0}, {2, 1}}) {
        CoreParams params = GetDefaultTuning(iso, mode, device, processMode).params;
        EXPECT_EQ(validateParams(mode == 1 ? kPipelineA : kPipelineB, params), kOk)
            << "mode " << mode << ", device " << device << ", ISO " << iso;
      }
    }
  }
}

}  // namespace
}  // namespace lowlux
