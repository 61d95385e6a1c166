/*
 * Runs the whole engine on small synthetic bursts and checks its contract: which input it refuses,
 * when it hands back a frame unmerged, where the result goes, and what happens without threads or
 * memory. A run takes frame records and parameters, writes the chosen reference index back into
 * the parameters, and puts the picture into the output or, without one, over the reference frame.
 * Several tests therefore compare a used burst with a freshly drawn one. Noise left in the result
 * serves as the sign of whether frames were merged.
 */
#include "gloaming/control/engine.h"

#include <gtest/gtest.h>

#include <vector>

#include "gloaming/control/context.h"
#include "gloaming/control/test_frames.h"
#include "support/no_threads.h"
#include "support/refusals.h"
#include "support/test_memory.h"

namespace lowlux::gloaming {
namespace {

TEST(GloamingProcess, RefusesWhatItCannotMerge) {
  Image image = *wicken::imageCreate(nullptr, {128, 104}, kNv21);
  Image result = *wicken::imageCreate(nullptr, {128, 104}, kNv21);
  // With all samples at 90, any correct merge gives 90 again, which the last check relies on.
  std::ranges::fill(image.pixels, 90);
  ImageRecord good = image.record, out = result.record;
  const ImageRecord grey = grayImageOf(lumaOf(good));
  // These records change the stated size but still point at the pixels of the first image, so they
  // must not outlive it.
  const ImageRecord odd = withSize(good, {127, 104});
  const ImageRecord tiny = withSize(good, {128, 98});
  ImageRecord noChroma = good;
  noChroma.ppu8Plane[1] = nullptr;
  const struct {
    const char* name;
    std::vector<ImageRecord> frames;
    ImageRecord output;
    Result expected;
  } cases[] = {
      {"two", {good, good}, out, kOk},
      {"twelve", std::vector(12, good), out, kOk},
      {"one, but tiny", {tiny}, withSize(out, sizeOf(tiny)), kOk},
      {"tiny, but the output is smaller", {tiny}, withSize(out, {128, 96}), kInvalidArgument},
      {"none", {}, out, kInvalidArgument},
      {"one", {good}, out, kInvalidArgument},
      {"thirteen", std::vector(13, good), out, kInvalidArgument},
      {"mixed sizes", {good, tiny}, out, kInvalidArgument},
      {"mixed formats", {good, grey}, out, kInvalidArgument},
      {"grey", {grey, grey}, grayImageOf(lumaOf(out)), kInvalidArgument},
      {"odd", {odd, odd}, withSize(out, sizeOf(odd)), kInvalidArgument},
      {"a frame lacks a plane", {good, noChroma}, out, kInvalidArgument},
      {"the output lacks a plane", {good, good}, noChroma, kInvalidArgument},
      {"other output", {good, good}, withSize(out, {126, 104}), kInvalidArgument},
  };
  const GloamingHandle engine = makeEngine();
  // Taken by value because the engine needs a writable output record. The parameters are made anew
  // as well, since a run changes the reference index.
  for (auto c : cases) {
    GloamingParams params = GloamingGetDefaultParam();
    EXPECT_EQ(GloamingProcess(*engine, params, c.frames, &c.output), c.expected) << c.name;
  }
  // Row 103 lies below the 98 rows of the tiny case, so a full-size merge must have written it.
  EXPECT_NEAR(lumaOf(out).at(127, 103), 90, 1);
}

TEST(GloamingProcess, GivesAFrameAsItIsWhenThereIsNothingToMerge) {
  const struct {
    const char* name;
    Size size;
    void (*set)(GloamingParams&);
    // The frame that must come back. A tiny picture gives frame 0 even though 1 was asked for, and
    // index 7 of three frames is held at 2.
    int expected;
  } cases[] = {
      {"tiny", {98, 120}, [](GloamingParams& p) { GloamingSetRefIndex(p, 1); }, 0},
      {"level 0", {120, 120}, [](GloamingParams& p) { p.denoiseLevel = 0, p.refIndex = 7; }, 2},
      {"level 0, no choice", {120, 120}, [](GloamingParams& p) { p.denoiseLevel = 0; }, 0},
      {"the others are blurred", {120, 120}, [](GloamingParams&) {}, 1},
      {"too small to merge unaligned",
       {262, 300},
       [](GloamingParams& p) { GloamingSetRefIndex(p, 2), p.alignMode = kAlignNone; },
       2},
      {"another method",
       {264, 264},
       [](GloamingParams& p) { GloamingSetRefIndex(p, 2), p.fusionMethod = 0; },
       2},
  };
  const GloamingHandle engine = makeEngine();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<Image> frames;
    // The number is both the noise and the seed. Stronger noise means stronger gradients, so frame
    // 1 counts as the sharpest and the others as blurred.
    for (const int noise : {3, 9, 4}) frames.push_back(noisyImage(c.size, kNv12, noise, noise));
    Image output = flatImage(c.size, kNv12, 0);
    GloamingParams params = GloamingGetDefaultParam();
    c.set(params);
    ASSERT_EQ(GloamingProcess(*engine, params, recordsOf(frames), &output.record), kOk);
    EXPECT_EQ(params.refIndex, c.expected);
    EXPECT_TRUE(sameImages(output.record, frames[c.expected].record));
  }
}

// Three still frames, and settings that enter every stage but the aligners.
class SmallRun {
 public:
  // The refusal cases above stop at a width of 262 for unaligned merging, so this size must not
  // shrink much.
  static constexpr Size kSize{264, 266};

  SmallRun() {
    for (const u32 seed : {1, 2, 3}) frames.push_back(noisyImage(kSize, kNv21, 9, seed));
    // Fixes where the result lands: without an output, frame 1 is overwritten.
    GloamingSetRefIndex(params, 1);
    GloamingSetAlignMode(params, kAlignNone);
    GloamingSetRefineEnable(params, 1);
    // Set directly: a negative level asks for the noise to be measured.
    params.denoiseLevel = -1;
  }

  // Good for one run per object when there is no output, because the reference is then no longer
  // the original.
  Result into(GloamingContext& engine, ImageRecord* output) {
    return GloamingProcess(engine, params, recordsOf(frames), output);
  }

  std::vector<Image> frames;
  GloamingParams params = GloamingGetDefaultParam();
};

TEST(GloamingProcess, GivesTheSamePictureWhereverItGoesAndWhoeverOwnsTheThreads) {
  Image expected = flatImage(SmallRun::kSize, kNv21, 0);
  ASSERT_EQ(SmallRun().into(*makeEngine(), &expected.record), kOk);

  // Declared before the engines so that it is destroyed after them; they merely borrow it.
  const OwnedThreadPool pool = ThreadPool_Create(1);
  GloamingHandle borrower, sharer;
  ASSERT_EQ(createOnOnePool(nullptr, sharer, pool.get()), kOk);
  ASSERT_EQ(GloamingCreateWithPool(nullptr, borrower, pool.get()), kOk);
  SmallRun intoReference, overOnePlane;
  ASSERT_EQ(intoReference.into(*borrower, nullptr), kOk);
  EXPECT_TRUE(sameImages(intoReference.frames[1].record, expected.record));

  Image output = flatImage(SmallRun::kSize, kNv21, 0);
  // The output shares its chroma with an input that is not the reference. The engine must be done
  // reading that plane before it writes there.
  output.record.ppu8Plane[1] = overOnePlane.frames[2].record.ppu8Plane[1];
  ASSERT_EQ(overOnePlane.into(*sharer, &output.record), kOk);
  EXPECT_TRUE(sameImages(output.record, expected.record));
}

TEST(GloamingProcess, AnEarlierRunsGuideMaskSteersOnlyFramesOfItsSize) {
  const GloamingHandle engine = makeEngine();
  for (const Size size : {SmallRun::kSize, Size{120, 120}}) {
    // Planted as if an earlier run had left it. The burst keeps one size, so the second mask does
    // not fit and must be ignored.
    engine->guideMask = test::flatPlane<u8>(quarterOf(size), 255);
    SmallRun run;
    run.params.protectionStrength = 10;
    // Refinement would smooth the noise as well and blur the difference between protected and
    // merged.
    run.params.refineEnable = 0;
    ASSERT_EQ(run.into(*engine, nullptr), kOk);
    // Above 3.5 the reference kept its noise, which means the mask held the other frames off.
    EXPECT_EQ(noiseOf(run.frames[1].record, 0, {0, 0, 100, 100}) > 3.5, size == SmallRun::kSize);
  }
}

TEST(GloamingCreate, SaysWhenItGetsNoThreadsAndCanDoWithout) {
  const test::NoThreads noThreads;
  GloamingHandle engine;
  EXPECT_EQ(GloamingCreate(nullptr, engine), kNoThreads);
  // A failed creation must leave the handle empty.
  EXPECT_FALSE(engine);
  // Without any pool the work still gets done, and the noise below shows that it really merged.
  ASSERT_EQ(createOnOnePool(nullptr, engine, nullptr), kOk);
  SmallRun run;
  ASSERT_EQ(run.into(*engine, nullptr), kOk);
  EXPECT_LT(noiseOf(run.frames[1].record, 0, {0, 0, 200, 200}), 3.5);
}

// A refusal that the run outlasts costs at most the refinement of the chroma.
TEST(GloamingProcess, LeavesTheFramesAloneWhenMemoryRunsOut) {
  SmallRun untouched, whole;
  ASSERT_EQ(whole.into(*makeEngine(), nullptr), kOk);
  // If merging changed nothing, the comparisons below could not tell a finished run from an
  // abandoned one.
  ASSERT_FALSE(sameImages(whole.frames[1].record, untouched.frames[1].record));
  const auto attempt = [&](int refusedRequest) {
    // Must outlive the engine and whatever the run allocated from it.
    test::TestMemory memory(refusedRequest);
    SmallRun run;
    const Result result = run.into(*makeEngine(&memory), nullptr);
    const ImageRecord& picture = run.frames[1].record;
    if (result == kOk) {
      // Luma alone is compared, as chroma may lack its refinement after a refusal.
      EXPECT_TRUE(test::samePlanes(lumaOf(picture), lumaOf(whole.frames[1].record)));
    } else {
      EXPECT_TRUE(result == kOutOfMemory && memory.hasRefused()) << result;
      EXPECT_TRUE(sameImages(picture, untouched.frames[1].record));
    }
    return memory.requests();
  };
  // The first attempt refuses nothing and counts the requests. The loop then refuses one request
  // at a time, spread over that count.
  const int requests = attempt(test::TestMemory::kNever);
  for (int k = 0; k < requests; k += test::refusalStride(requests)) attempt(k);
}

TEST(GloamingParams, SettersClampAndKeepOneReferenceAndOneFace) {
  GloamingParams params = GloamingGetDefaultParam();
  GloamingSetPrefilterSizeY(params, 0);
  GloamingSetDenoiseLevel(params, 11);
  // Bit 40 would be lost if the value passed through 32 bits.
  GloamingSetReservedValue(params, u64{1} << 40);
  EXPECT_EQ(params.prefilterSizeY, 1);
  EXPECT_EQ(params.denoiseLevel, 10);
  EXPECT_EQ(params.reservedValue, u64{1} << 40);

  GloamingSetRefIndex(params, 15);
  // Twelve frames are the most a run takes, so 11 is the last index. A negative index is stored as
  // it is and clears all flags, which leaves the choice to the engine.
  EXPECT_EQ(params.refIndex, 11);
  EXPECT_TRUE(params.refFlags[11]);
  GloamingSetRefIndex(params, -3);
  EXPECT_EQ(params.refIndex, -3);
  EXPECT_EQ(std::ranges::count(params.refFlags, true), 0);

  // Two faces are more than the one that can be held, and the count becomes 0.
  GloamingSetFaceRect(params, {2, {1, 2, 3, 4}, OrientationCode::k0});
  EXPECT_EQ(params.face.count, 0);
}

}  // namespace
}  // namespace lowlux::gloaming
