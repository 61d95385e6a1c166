/*
 * Checks the colour side of mask making on small drawn pictures whose counts, means and labels can
 * be worked out by hand. It goes from tables of colour bins and region statistics to pruning and
 * growing a mask by colour, then to clustering, thresholding and the skin table. Masks are written
 * as text or rectangles, and results are read back as text or as counts. Several tests pass one
 * mask or one pair of tables through call after call, so the order of those calls is part of the
 * check.
 */
#include <functional>

#include "facemask/colour/clustering.h"
#include "facemask/colour/colour_models.h"
#include "facemask/colour/colour_stats.h"
#include "facemask/colour/otsu.h"
#include "facemask/colour/skin_table.h"
#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

// Eight bins over 256 values are 32 wide, with centres at 16, 48 and so on. 16 hits a centre, so
// one bin takes all of 255; 32 lies halfway to 48, so two bins take 127 each, the fraction being
// cut off. At 0 the other half has no bin to go to and is lost. The call returns the share of one
// bin, not the sum of both.
TEST(ColourBins, ShareAWeightBetweenCentres) {
  const struct {
    BinCounts bins;
    Colour colour;
    i64 first;
    i64 next;
  } cases[] = {{{8, 8, 8}, {16, 16, 16}, 255, 0},
               {{8, 8, 8}, {32, 16, 16}, 127, 127},
               {{8, 8, 8}, {0, 16, 16}, 127, 0},
               {{8, 8, 6}, {16, 16, 16}, 0, 0}};
  for (const auto& [counts, colour, first, next] : cases) {
    MaskColourBins bins = MaskColourBinsAlloc(nullptr, counts);
    EXPECT_EQ(MaskColourBinsSplat(colour, 255, bins), first);
    // One step in the first channel is 8 x 8 = 64 entries on.
    EXPECT_EQ(bins.table[64], next);
  }
}

TEST(ColourBins, FillTwoClasses) {
  // 48 is the centre of the second bin of the last channel, so the whole weight of a pixel lands
  // in table[1].
  const auto image = drawImage(MaskFormat::kBgr, {4, 1}, [](MaskPoint) {
    return Colour{16, 16, 48};
  });
  const auto labels = maskOf({"##.5"});
  MaskColourBins a = MaskColourBinsAlloc(nullptr, {8, 8, 8});
  MaskColourBins b = MaskColourBinsAlloc(nullptr, {8, 8, 8});
  const auto outcome = [&](FaceMaskStatus status) {
    return std::array<i64, 3>{status, a.level, b.table[1]};
  };
  EXPECT_EQ(outcome(MaskColourBinsByLabelBgr(image, labels, {}, a, b)),
            (std::array<i64, 3>{0, 1600, 800}));
  // Here the mask value is the weight: a gets 255 + 255 + 0 + 5 = 515, and b the rest up to 255, 0
  // + 0 + 255 + 250 = 505. Nothing is left of the 1600 and 800 from the call before, so a fill
  // starts its tables anew.
  EXPECT_EQ(outcome(MaskColourBinsByWeightBgr(image, labels, a, b)),
            (std::array<i64, 3>{0, 515, 505}));
  EXPECT_EQ(outcome(MaskColourBinsCount(image, labels, {}, a, b)), (std::array<i64, 3>{0, 2, 1}));
  EXPECT_EQ(MaskColourBinsByWeight(image, labels, a, b), FaceMaskErrBadValue);
  b = MaskColourBinsAlloc(nullptr, {4, 4, 4});
  EXPECT_EQ(MaskColourBinsCount(image, labels, {}, a, b), FaceMaskErrBadValue);
}

TEST(ColourStats, StayExactOverManyPixels) {
  // The squares of 128 over 302 x 302 pixels add up to 1,494,286,336, far above 16,777,216, up to
  // which a float holds every whole number. The second channel alternates between 0 and 5: its
  // mean of 2.5 and variance of 6.25 are cut to 2 and 6.
  const auto colours = drawColours({302, 302}, [](MaskPoint p) {
    return Colour{128, u8(p.x % 2 * 5), 0};
  });
  const auto mask = test::flatPlane<u8>(colours.size(), kFace);
  MaskColourMoments moments;
  EXPECT_EQ(MaskRegionColourStats(colours, mask, 0, moments), FaceMaskErrEmptyRegion);
  EXPECT_EQ(MaskRegionColourStats(colours, mask, kFace, moments), FaceMaskOk);
  EXPECT_EQ(moments, (MaskColourMoments{{128, 2, 0}, {0, 6, 0}}));
  // The mask is as small as the rectangle and is laid at its corner: its one face pixel falls on x
  // = 7, an odd column, where the value is 5.
  EXPECT_EQ(MaskRowRangeColourStats(colours, maskOf({"#."}).view(), kFace, {7, 7, 9, 8}).mean[1],
            5);
}

// Skin on the left, wall on the right; the mask has the upper half of the skin and one speck of
// wall.
TEST(ColourModels, PruneTheOddAndGrowTheLike) {
  using M = MaskPlaneView;
  const auto c = drawColours({40, 40}, [](MaskPoint p) {
    Colour colour = p.x < 30 ? kSkin : kWall;
    for (u8& value : colour) value = static_cast<u8>(value + p.y % 2);
    return colour;
  });
  // The mask starts with 30 x 20 + 1 = 601 pixels. 600 means that only the speck went, and 1201
  // that the skin grew to its full 30 x 40 while the speck stayed.
  const std::pair<std::function<void(M)>, int> cases[] = {
      {[&](M m) { MaskColourHistogramPrune(nullptr, c, m, 0); }, 600},
      {[&](M m) { MaskColourHistogramPrune(nullptr, c, m, 3); }, 601},
      {[&](M m) { MaskColourHistogramGrow(nullptr, c, m); }, 1201},
      {[&](M m) { MaskColourGaussianPrune(c, m, 4); }, 600},
      {[&](M m) { MaskColourGaussianPrune(c, m, 5); }, 601},
      {[&](M m) {
         MaskColourGaussianGrow(c, m, 2, {10, -20, 50, 20});
       },
       601 + 10 * 19},
      {[&](M m) { MaskColourBoxPrune(c, m, 3); }, 600},
      {[&](M m) { MaskColourBoxPrune(c, m, 7); }, 0},
      {[&](M m) { MaskColourBoxPrune3(c, m); }, 600}};
  for (int i = 0; const auto& [edit, count] : cases) {
    // The edits work in place, so each case needs a fresh mask.
    auto mask = maskOf(c.size(), {{0, 0, 30, 20}, {35, 5, 36, 6}});
    edit(mask);
    EXPECT_EQ(countOf(mask), count) << "case " << i++;
  }
}

TEST(Clustering, FindsFlatRegions) {
  const auto colours = drawColours({12, 12}, [](MaskPoint p) {
    return p.y < 3 ? Colour{9, 9, 9} : contains({3, 3, 9, 9}, p) ? kSkin : Colour{250, 250, 250};
  });
  const auto lower = maskOf({12, 12}, {{0, 3, 12, 12}});
  auto labels = maskOf({12, 12}, {});
  EXPECT_EQ(MaskColourSplitCentre(colours, maskOf({12, 12}, {{4, 4, 6, 6}}).view(), labels),
            FaceMaskErrNoPixels);
  EXPECT_EQ(MaskColourSplitCentre(colours, lower, labels), FaceMaskOk);
  EXPECT_EQ(artOf(labels)[3], "...######...");
  // The labels of the split above go in and the three classes come out in the same plane.
  MaskColourThreeClass(colours, labels);
  EXPECT_EQ(artOf(labels)[2] + artOf(labels)[8], "++++++++++++...######...");
  EXPECT_EQ(MaskColourKMeansMasked(colours, lower, 2, labels), FaceMaskOk);
  EXPECT_EQ(artOf(labels)[2] + artOf(labels)[8], "++++++++++++111......111");
  EXPECT_EQ(MaskColourKMeans(colours, 2, labels), FaceMaskOk);
  // Which number a cluster gets is left open here; only the dark top and the bright bottom must
  // differ.
  EXPECT_NE(labels.at(0, 0), labels.at(0, 11));
  Colour mean[1];
  EXPECT_EQ(MaskGreyLevelColours(colours, mean), FaceMaskOk);
  // Of 144 pixels 36 are dark, 36 skin and 72 bright, hence the weights 1, 1 and 2. The mask below
  // leaves out the dark rows.
  EXPECT_EQ(mean[0][0], (9 + 150 + 2 * 250) / 4);
  EXPECT_EQ(MaskGreyLevelColoursMasked(colours, lower, mean), FaceMaskOk);
  EXPECT_EQ(mean[0][0], (150 + 2 * 250) / 3);
}

TEST(Otsu, PartsDarkFromBright) {
  const auto grey = test::planeFromRows<u8>({{50, 50}, {200, 200}});
  const auto mask = maskOf({"##", "##"});
  auto out = maskOf({"11", "11"});
  EXPECT_FALSE(MaskOtsuThreshold(grey, out, out));
  EXPECT_EQ(MaskOtsuThresholdBox(grey, mask, {0, 0, 2, 1}, true, out)->threshold, -1);
  EXPECT_EQ(MaskOtsuThresholdBox(grey, mask, {0, 0, 2, 2}, true, out)->threshold, 43);
  // The two box calls only measured: out still holds the ones it began with.
  EXPECT_EQ(countOf(out, 1), 4);
  // Two halves that differ by 150 have a variance between them of 0.5 x 0.5 x 150 x 150 = 5625.
  EXPECT_EQ(MaskOtsuThreshold(grey, mask, out)->variance, 5625);
  EXPECT_EQ(artOf(out), (Art{"..", "##"}));
}

TEST(SkinTable, LowersOnlyOtherColours) {
  auto image =
      drawImage(MaskFormat::kYuv444, {2, 1}, [](MaskPoint p) { return p.x ? kWall : kSkin; });
  auto mask = maskOf({"88"});
  EXPECT_EQ(MaskRefineBySkinTable(image, {0, 0, 9, 9}, 128, mask), FaceMaskErrBadValue);
  image.format = MaskFormat::kSkinLookup;
  EXPECT_EQ(MaskRefineBySkinTable(image, {0, 0, 9, 9}, 128, mask), FaceMaskOk);
  EXPECT_EQ(artOf(mask), Art{"84"});
  // The chroma differences 3 and 2 count as 9 and as twice 4, while a luma difference of 10 adds
  // only 1.
  EXPECT_EQ(MaskColourDistanceYuv2({10, 3, 2}, {}), 1 + 9 + 8);
}

}  // namespace
}  // namespace lowlux::facemask
