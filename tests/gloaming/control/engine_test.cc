#include "gloaming/control/engine.h"

#include <gtest/gtest.h>

#include <vector>

namespace lowlux {
namespace {

TEST(GloamingProcess, RefusesWhatItCannotMerge) {
  const Image image = *wicken::imageCreate(nullptr, {128, 104}, kNv21);
  const Image result = *wicken::imageCreate(nullptr, {128, 104}, kNv21);
  std::ranges::fill(image.pixels, 90);
  const ImageRecord good = image.record, out = result.record;
  const ImageRecord grey = grayImageOf(lumaOf(good));
  const ImageRecord odd = withSize(good, {127, 104});
  const ImageRecord tiny = withSize(good, {128, 98});
  const struct {
    const char* name;
    std::vector<ImageRecord> frames;
    ImageRecord output;
    Result expected;
  } cases[] = {
      {"two", {good, good}, out, kOk},
      {"twelve", std::vector(12, good), out, kOk},
      {"one, but tiny", {tiny}, withSize(out, sizeOf(tiny)), kOk},
      {"none", {}, out, kInvalidArgument},
      {"one", {good}, out, kInvalidArgument},
      {"thirteen", std::vector(13, good), out, kInvalidArgument},
      {"mixed sizes", {good, tiny}, out, kInvalidArgument},
      {"mixed formats", {good, grey}, out, kInvalidArgument},
      {"grey", {grey, grey}, grayImageOf(lumaOf(out)), kInvalidArgument},
      {"odd", {odd, odd}, withSize(out, sizeOf(odd)), kInvalidArgument},
      {"other output", {good, good}, withSize(out, {126, 104}), kInvalidArgument},
  };
  GloamingHandle engine;
  ASSERT_EQ(GloamingCreate(nullptr, engine), kOk);
  for (const auto& c : cases) {
    GloamingParams params = GloamingGetDefaultParam();
    EXPECT_EQ(GloamingProcess(*engine, params, c.frames, c.output), c.expected) << c.name;
  }
  EXPECT_NEAR(lumaOf(out).at(127, 103), 90, 1);
}

TEST(GloamingParams, SettersClampAndKeepOneReferenceAndOneFace) {
  GloamingParams params = GloamingGetDefaultParam();
  GloamingSetPrefilterSizeY(params, 0);
  GloamingSetDenoiseLevel(params, 11);
  EXPECT_EQ(params.prefilterSizeY, 1);
  EXPECT_EQ(params.denoiseLevel, 10);

  GloamingSetRefIndex(params, 15);
  EXPECT_EQ(params.refIndex, 11);
  EXPECT_TRUE(params.refFlags[11]);
  GloamingSetRefIndex(params, -3);
  EXPECT_EQ(params.refIndex, -3);
  EXPECT_EQ(std::ranges::count(params.refFlags, true), 0);

  GloamingSetFaceRect(params, {2, {1, 2, 3, 4}, OrientationCode::k0});
  EXPECT_EQ(params.face.count, 0);
}

}  // namespace
}  // namespace lowlux
