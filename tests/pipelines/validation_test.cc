/*
 * Checks which parameters and faces are accepted, and what validateParams leaves in a field
 * afterwards. The result and the stored value are tested apart, because a refused value may be
 * replaced and an accepted one adjusted.
 */
#include "pipelines/validation.h"

#include <gtest/gtest.h>

namespace lowlux {
namespace {

TEST(ValidateParams, RefusesAValueOutOfThePipelinesRange) {
  const struct {
    const PipelineTraits& traits;
    i32 CoreParams::*field;
    i32 value;
    bool valid;
    // A refused 1001 becomes 20 but a refused 150 stays, and an accepted 0 can become 1.
    i32 valueAfter;
  } cases[] = {
      {kPipelineB, &CoreParams::lBrightness, -20, true, -20},
      {kPipelineA, &CoreParams::lBrightness, -20, false, 0},
      {kPipelineA, &CoreParams::lSaturation, 150, false, 150},
      {kPipelineA, &CoreParams::lDenoiseLevel, -1, true, -1},
      {kPipelineB, &CoreParams::lDenoiseLevel, -1, false, -1},
      {kPipelineA, &CoreParams::lBlockDenoiseSigma, 1001, false, 20},
      {kPipelineB, &CoreParams::lBlockDenoiseSigma, 20, true, 20},
      {kPipelineB, &CoreParams::lPrefilterSizeY, 0, true, 1},
      {kPipelineA, &CoreParams::lPrefilterSizeUV, -3, false, 0},
  };
  for (const auto& c : cases) {
    // A fresh struct for each case leaves the field under test as the one changed value.
    CoreParams params{};
    params.*c.field = c.value;
    EXPECT_EQ(validateParams(c.traits, params) == kOk, c.valid) << "case " << &c - cases;
    EXPECT_EQ(params.*c.field, c.valueAfter) << "case " << &c - cases;
  }
}

TEST(ValidateParams, ChangesNothingBehindTheFirstBadField) {
  CoreParams params{};
  // Both fields are bad, so the untouched radius shows that checking ended at the sharpness.
  params.lSharpness = params.lRefineRadius = 101;
  EXPECT_EQ(validateParams(kPipelineA, params), kInvalidArgument);
  EXPECT_EQ(params.lRefineRadius, 101);
  EXPECT_EQ(params.lPrefilterSizeY, 0);
}

TEST(ValidateFaces, WantsASaneCountAndRightAngles) {
  const struct {
    int count;
    i32 degrees;
    bool valid;
  } cases[] = {
      {1, 270, true}, {1, 45, false}, {1, 360, false}, {-1, 0, false}, {0, 45, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(validateFaces({c.count, &c.degrees}) == kOk, c.valid) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace lowlux
