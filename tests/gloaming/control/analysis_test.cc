/*
 * Checks how frames are judged before merging: scored for sharpness, ranked against a reference,
 * measured for noise and split into a scene mask. The inputs are drawn so that edges, variances
 * and area shares are known exactly, and many cases sit right beside a limit.
 */
#include <gtest/gtest.h>

#include "gloaming/control/analysis/frame_scores.h"
#include "gloaming/control/analysis/noise_level.h"
#include "gloaming/control/analysis/ranking.h"
#include "gloaming/control/analysis/scene_mask.h"
#include "gloaming/control/test_frames.h"

namespace lowlux::gloaming {
namespace {

TEST(FrameScores, SumTheStrongestGradientsOfTheMiddleAndChooseTheSharpest) {
  for (const PixelFormat format : {kNv12, kP010Lsb}) {
    // The middle 2560 columns start at 20 and give 639 x 4 gradients, of which 128 count. Four of
    // them are an edge; the one at column 16 is out of sight.
    std::vector<Image> frames;
    for (const int edge : {50, 40, 70, 60, 70}) {
      frames.push_back(drawImage({2606, 22}, format, [&](int, int x, int) {
        // Ten-bit samples are the same picture times four, yet both formats must give the same
        // scores, twice the height of the edge.
        return (x < 16 ? 255 : x < 24 ? 0 : edge) << 2 * isP010(format);
      }));
    }
    const auto choose = [&](std::array<bool, 5> inUse, std::array<bool, 5> flags) {
      std::vector<int> scores(5);
      const int best = AnalyzeInputFrames(nullptr, recordsOf(frames), inUse, flags, scores);
      EXPECT_EQ(scores, (std::vector{100, 80, 140, 120, 140}));
      return best;
    };
    // Frames 2 and 4 tie at 140 and the earlier one wins. Without frame 2 its equal takes over.
    // Once flags are set, the choice is among flagged frames, so 120 beats the unflagged 140.
    EXPECT_EQ(choose({1, 1, 1, 1, 1}, {}), 2);
    EXPECT_EQ(choose({1, 1, 0, 1, 1}, {}), 4);
    EXPECT_EQ(choose({1, 1, 1, 1, 1}, {0, 1, 0, 1, 0}), 3);
  }
}

TEST(Ranking, DropsBlurredFramesAndKeepsTheReferenceUnderACap) {
  // With the best at 100, a score of 85 stays and 84 goes. A cap then drops the lowest scores, but
  // not the reference; ties favour earlier frames, and the result is in index order. The cap of 1
  // has no effect.
  const struct {
    std::vector<int> scores;
    int refIndex, cap;
    std::vector<int> expected;
  } cases[] = {{{100, 85, 84, 60}, 0, -1, {0, 1}},
               {{90, 100, 95, 99}, 1, 3, {1, 2, 3}},
               {{7, 7, 7, 7, 7}, 3, 2, {0, 3}},
               {{7, 7, 7}, 0, 1, {0, 1, 2}}};
  for (const auto& c : cases) EXPECT_EQ(rankFrames(c.scores, c.refIndex, c.cap), c.expected);
}

TEST(NoiseLevel, IsTheVarianceOfFlatAreasByBrightness) {
  // Even noise of +-6 has the variance 14 and of +-12 the variance 52; stripes are not flat.
  test::Random random;
  // A band spans 32 levels, so 48 falls into band 1 and 208 into band 6. Whole numbers from -6 to
  // 6 have the variance (13 * 13 - 1) / 12 = 14.
  const auto luma = test::drawPlane<u8>({300, 100}, [&](int x, int) {
    if (x < 100) return 48 + random.between(-6, 6);
    return x < 200 ? 208 + random.between(-12, 12) : x / 8 % 2 * 255;
  });
  std::array<float, 8> bands;
  for (const bool wide : {false, true}) {
    const float overall = EstimateNoiseLevel(nullptr, luma, bands, wide);
    EXPECT_NEAR(bands[1], 14, 1);
    EXPECT_NEAR(bands[6], 52, 3);
    EXPECT_NEAR(overall, 33, 3);
    // A band without flat samples takes the overall level, here the mean of 14 and 52.
    EXPECT_EQ(bands[3], overall);
  }

  const auto levelOf = [](PixelFormat format, int denoiseLevel) {
    return noiseLevelFor(nullptr, flatImage({64, 64}, format, 100).record, denoiseLevel);
  };
  EXPECT_EQ(levelOf(kNv12, -1), 15);
  EXPECT_EQ(levelOf(kP010Lsb, -1), 45);
  EXPECT_EQ(levelOf(kNv12, 7), 70);
  // A given level counts tenfold, up to 160.
  EXPECT_EQ(levelOf(kNv12, 99), 160);
}

TEST(SceneMask, MarksOneSideOfTheThresholdIfThatFillsEnough) {
  const struct {
    const char* name;
    int (*column)(int x);
    int polarity;
    // An empty range means that no mask is expected. The limit on the share is a tenth of the 300
    // columns: 31 dark ones are enough, 30 are not.
    Range marked;
  } cases[] = {
      {"nearly flat", [](int x) { return x < 100 ? 120 : 129; }, 2, {}},
      {"only the tails differ", [](int x) { return x < 3 ? 0 : 200; }, 2, {}},
      {"two levels, brighter", [](int x) { return x < 100 ? 20 : 200; }, 2, {100, 300}},
      {"two levels, darker", [](int x) { return x < 100 ? 20 : 200; }, 1, {}},
      {"soft, darker", [](int x) { return x < 31   ? 20
                                          : x < 40 ? 30
                                                   : 200; }, 1, {0, 31}},
      {"too thin", [](int x) { return x < 30   ? 20
                                      : x < 40 ? 30
                                               : 200; }, 1, {}},
      {"all but black", [](int x) { return x < 50    ? 0
                                           : x < 100 ? 5
                                                     : 200; }, 0, {50, 300}},
  };
  for (const auto& c : cases) {
    const auto image = test::drawPlane<u8>({300, 30}, [&](int x, int) { return c.column(x); });
    const auto expected = test::drawPlane<u8>(
        c.marked.end ? image.size() : Size{},
        [&](int x, int) { return c.marked.begin <= x && x < c.marked.end ? 255 : 0; });
    EXPECT_TRUE(test::samePlanes(findSceneMask(nullptr, image, c.polarity), expected)) << c.name;
  }
  // A colour image is refused here, whereas the fusion tests pass a grey one.
  EXPECT_EQ(GloamingCheckScene(*makeEngine(), flatImage({8, 8}, kNv12, 0).record, 1), kUnsupported);
}

}  // namespace
}  // namespace lowlux::gloaming
