/*
 * Checks image warping against a slow model that reproduces its integer arithmetic exactly. The
 * model works on blocks of 32 x 32 pixels: it maps a block's corners to 1/16 pixel, interpolates
 * positions between them, finds the columns and rows whose sources lie inside the image, and
 * samples those. It also narrows the rectangle reported as valid. A thousand random models must
 * match to the byte, while the other tests use results known beforehand or a warp onto a copy.
 */
#include "core/motion/warp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "support/planes.h"

namespace lowlux {
namespace {

using test::samePlanes;

// Noise in planes that are separate blocks of memory, each with a pitch of its own.
struct NoiseImage {
  // The same seed gives the same samples and pitches, so two images can start out equal. The
  // record points into the planes and is usable only while they live.
  NoiseImage(PixelFormat format, Size size, u32 seed)
      : record{format, size.width, size.height, {}, {}} {
    const FormatLayout layout = layoutOf(format).value();
    for (int i = 0; i < layout.planes; ++i) {
      const int width = layout.planes == 2 && i == 1 ? roundUp(size.width, 2) : size.width;
      planes.push_back(test::randomPlane<u8>({width, layout.rows(i, size.height)}, 0, 255,
                                             seed * 3 + i, seed + 2 * i));
      record.ppu8Plane[i] = planes[i].data;
      record.i32Pitch[i] = planes[i].pitch;
    }
  }

  ImageRecord record;
  std::vector<OwnedPlane<u8>> planes;
};

MotionModel shiftBy(double x, double y) { return {.t = {x, y}}; }

// The source positions of a block's corners in 1/16 pixel: top left, top right, bottom left,
// bottom right.
struct SlowBlock {
  SlowBlock(const MotionModel& m, int left, int top) {
    for (int i = 0; i < 4; ++i) {
      const float x = left + 32 * (i % 2), y = top + 32 * (i / 2);
      // The mix of float and double is part of the model: results are truncated and compared
      // exactly, so another precision could change the last sixteenth.
      const float den = 1.0 - double(float(m.p[0]) * x) - double(float(m.p[1]) * y);
      const float u = (float(m.A[0]) * x + float(m.A[1]) * y + float(m.t[0])) / den;
      const float v = (float(m.A[2]) * x + float(m.A[3]) * y + float(m.t[1])) / den;
      // A corner on or beyond the horizon, where the denominator is not positive, stays at its own
      // place.
      sx[i] = truncateTo<i32>(16 * (den > 0 ? u : x));
      sy[i] = truncateTo<i32>(16 * (den > 0 ? v : y));
    }
  }

  // The four weights add up to 1024, so results are in 1/16384 pixel: hence the shift by 14 to
  // compare with whole pixels and by 10 to get sixteenths.
  static i64 position(const i64 (&s)[4], int c, int r) {
    return (s[0] * (32 - c) + s[1] * c) * (32 - r) + (s[2] * (32 - c) + s[3] * c) * r;
  }
  bool ascends() const { return sx[1] > sx[0] && sx[3] > sx[2] && sy[2] > sy[0] && sy[3] > sy[1]; }

  // Found by trying every column and row at both edges.
  Rect part(Size extent, Size size) const {
    Rect found;
    for (int c = 0; c < extent.width; ++c) {
      const auto [low, high] = std::minmax({position(sx, c, 0), position(sx, c, 32)});
      // Positions must ascend here, so columns left of the image come first and their count is the
      // first usable one. The count of those with a right neighbour in the image likewise gives
      // the end.
      found.left += low < 0;
      found.right += high < (size.width - 1) << 14;
    }
    for (int r = 0; r < extent.height; ++r) {
      const auto [low, high] = std::minmax({position(sy, 0, r), position(sy, 32, r)});
      found.top += low < 0;
      found.bottom += high < (size.height - 1) << 14;
    }
    // Dropping one column breaks up the last full group of four, so that its odd columns are no
    // longer placed by their even neighbours. A right of 0 becomes -1, which slowWarp allows for
    // with its max.
    if (std::max(sx[1], sx[3]) >= 16 * (size.width - 1) && found.right % 4 == 0) --found.right;
    return found;
  }

  i64 sx[4];
  i64 sy[4];
};

void slowWarpPixel(const NoiseImage& src, NoiseImage& dst, const SlowBlock& block, int x, int y,
                   const Rect& part) {
  const int c = x % 32, r = y % 32;
  // An odd column in a full group of four takes the position of the column before it plus one
  // whole pixel, rather than its own. The part is already cut to the area, so the area's edges
  // also decide which groups are full.
  const bool led = c % 2 == 1 && c / 4 * 4 >= part.left && c / 4 * 4 + 4 <= part.right;
  const int u = (SlowBlock::position(block.sx, c - led, r) >> 10) + 16 * led;
  const int v = SlowBlock::position(block.sy, c - led, r) >> 10;
  const int fx = u % 16, fy = v % 16;
  const bool pairs = isSemiPlanar420(src.record.u32Format);
  for (std::size_t i = 0; i < (pairs ? 1 : src.planes.size()); ++i) {
    const auto column = [&](int at) {
      // A led column can land past the last sample when the model magnifies, so it is held at the
      // edge.
      at = std::min(at, src.record.i32Width - 1);
      return src.planes[i].at(at, v / 16) * (16 - fy) + src.planes[i].at(at, v / 16 + 1) * fy;
    };
    dst.planes[i].at(x, y) = (column(u / 16) * (16 - fx) + column(u / 16 + 1) * fx + 128) / 256;
  }
  // Within a part each pair is written once, by the odd row and the even column, or by the first
  // column if the part starts at an odd one.
  if (pairs && y % 2 == 1 && (x % 2 == 0 || c == part.left)) {
    // The pair is copied unfiltered, from an even column so that its two bytes keep their order:
    // with x even, u / 16 = 7 gives 8 and 6 gives 6.
    const int from = (u / 16 - x % 2 + 1) & ~1;
    std::copy_n(&src.planes[1].at(from, v / 32), 2, &dst.planes[1].at(x & ~1, y / 2));
  }
}

Rect slowWarp(const NoiseImage& src, NoiseImage& dst, const MotionModel& model, const Rect& area) {
  const Size size = sizeOf(dst.record);
  Rect valid = Rect::of(size);
  for (int top = area.top / 32 * 32; top < area.bottom; top += 32) {
    for (int left = area.left / 32 * 32; left < area.right; left += 32) {
      const SlowBlock block(model, left, top);
      // Skipped blocks leave their pixels as they are and do not narrow the rectangle.
      if (!block.ascends()) continue;
      const Size extent{std::min(32, size.width - left), std::min(32, size.height - top)};
      Rect part = block.part(extent, size);
      // An empty part narrows only the sides on which the whole block lies outside; otherwise a
      // block with its source above the image could also cut columns.
      if (part.left >= (part.empty() ? extent.width : 1)) {
        valid.left = std::max(valid.left, left + part.left);
      }
      if (part.top >= (part.empty() ? extent.height : 1)) {
        valid.top = std::max(valid.top, top + part.top);
      }
      if (part.right < (part.empty() ? 1 : extent.width)) {
        valid.right = std::min(valid.right, left + std::max(part.right, 0));
      }
      if (part.bottom < (part.empty() ? 1 : extent.height)) {
        valid.bottom = std::min(valid.bottom, top + part.bottom);
      }
      // Cut to the area only after the narrowing, so that the rectangle depends on whole blocks.
      part = part.intersected(
          {area.left - left, area.top - top, area.right - left, area.bottom - top});
      for (int r = part.top; r < part.bottom; ++r) {
        for (int c = part.left; c < part.right; ++c) {
          slowWarpPixel(src, dst, block, left + c, top + r, part);
        }
      }
    }
  }
  return valid;
}

// From a trembling hand to models that magnify, mirror and have their horizon in the picture.
// None rounds to a shift by whole pixels.
MotionModel randomModel(test::Random& random, Size size, double strength) {
  const auto any = [&](double most) { return random.real(-most, most); };
  for (;;) {
    const MotionModel model{{1 + any(strength), any(strength), any(strength), 1 + any(strength)},
                            {any(5 + 60 * strength), any(5 + 60 * strength)},
                            {any(strength / 100), any(strength / 100)}};
    // Keeps only models that tilt the top edge by more than a pixel, as none of those is a plain
    // shift.
    if (std::abs(model.map({1.0 * size.width, 0}).y - model.t[1]) > 1.01) return model;
  }
}

// Also the proof, under the sanitizers, that nothing outside the planes is touched.
TEST(WarpImage, MatchesTheObviousFormForAThousandModels) {
  constexpr PixelFormat kFormats[] = {kGray8, kI444, kNv12, kNv21};
  constexpr double kStrengths[] = {0.04, 0.2, 1.2};
  test::Random random;
  for (int trial = 0; trial < 1000; ++trial) {
    SCOPED_TRACE(trial);
    Size size{random.between(30, 130), random.between(2, 70)};
    if (trial % 5 == 0) size.width = roundUp(size.width, 32);
    if (trial == 3) size = {640, 400};
    std::optional<Rect> area;
    if (trial % 7 < 2) {
      area = {random.between(0, size.width / 2 - 1), random.between(0, size.height / 2 - 1),
              random.between(size.width / 2, size.width),
              random.between(size.height / 2, size.height)};
    }
    const MotionModel model = randomModel(random, size, kStrengths[trial % 3]);
    const NoiseImage src(kFormats[trial % 4], size, 0);
    NoiseImage dst(kFormats[trial % 4], size, 1), expected(kFormats[trial % 4], size, 1);

    ASSERT_EQ(warpImage(src.record, dst.record, model, area),
              slowWarp(src, expected, model, area.value_or(Rect::of(size))));
    for (std::size_t i = 0; i < dst.planes.size(); ++i) {
      // Rows widened to the full pitch bring the padding into the comparison, except for the last
      // row.
      const Plane<u8> withPadding{dst.planes[i].data, dst.planes[i].pitch, dst.planes[i].height - 1,
                                  dst.planes[i].pitch};
      Plane<u8> expectedWithPadding = withPadding;
      expectedWithPadding.data = expected.planes[i].data;
      ASSERT_TRUE(samePlanes(dst.planes[i], expected.planes[i])) << "plane " << i;
      ASSERT_TRUE(samePlanes(withPadding, expectedWithPadding)) << "plane " << i;
    }
  }
}

TEST(WarpImage, FillsTheRectangleItReportsWithTheMovedScene) {
  const Size size{120, 100};
  const MotionModel model{{0.9995, -0.03, 0.03, 0.9995}, {3.3, -4.6}, {2e-5, -1e-5}};
  // Linear in x and y, so bilinear sampling reproduces it, and at most 238.5 within the image, so
  // nothing is clamped there.
  const auto scene = [](Position v) { return 20.5 + v.x + v.y; };
  auto src = test::drawPlane<u8>(size, [&](double x, double y) { return scene({x, y}); });
  const auto expected = test::drawPlane<u8>(size, [&](double x, double y) {
    return scene(model.map({x, y}));
  });
  auto dst = test::flatPlane<u8>(size, 0);

  const Rect valid = warpImage(grayImageOf(src), grayImageOf(dst), model);
  EXPECT_TRUE(samePlanes(dst.crop(valid), expected.crop(valid), 1));
  EXPECT_GE(valid.width(), 112);
  EXPECT_GE(valid.height(), 92);
  EXPECT_EQ(dst.at(0, 0), 0);
}

// Column 30 looks at 62.2 and leads column 31 to 63.2, past the last sample.
TEST(WarpImage, ReadsNothingBeyondTheRightEdgeWhenItMagnifies) {
  auto src = test::flatPlane<u8>({64, 8}, 200), dst = test::flatPlane<u8>({64, 8}, 0);
  warpImage(grayImageOf(src), grayImageOf(dst), {.A = {0.25, 0, 0, 1}, .t = {54.7, 0}});
  EXPECT_EQ(dst.at(31, 0), 200);
}

TEST(WarpImage, KeepsTheColoursOfRawImagesApart) {
  const Size size{40, 36};
  for (const PixelFormat format : {kBayer10, kBayer10 + 3, kGray10Packed}) {
    const int channels = format == kGray10Packed ? 3 : 1;
    const auto scene = [=](int x, int y, Position at) {
      const int colour = channels == 3 ? x % 3 : x % 2 + 2 * (y % 2);
      // Colours lie 5000 apart while the shifts change a value by at most 48, so the tolerance of
      // 100 at the borders still catches a mixed-up colour.
      return 5000 * colour - 6000 + 16 * at.x + 32 * at.y;
    };
    const auto seenAt = [&](Position shift) {
      return test::drawPlane<i16>({channels * size.width, size.height}, [&](int x, int y) {
        return scene(x, y, Position{double(x / channels), double(y)} + shift);
      });
    };
    const auto recordOf = [&](Plane<i16> plane) {
      return ImageRecord{
          format, size.width, size.height, {reinterpret_cast<u8*>(plane.data)}, {2 * plane.pitch}};
    };
    auto src = seenAt({0, 0}), dst = seenAt({0, 0});
    for (const Position shift : {Position{1.5, -0.5}, {-1, 2}}) {  // the first is no whole shift
      warpImage(recordOf(src), recordOf(dst), shiftBy(shift.x, shift.y));
      const auto expected = seenAt(shift);
      const Rect inner{2 * channels, 2, 36 * channels, 32};
      EXPECT_TRUE(samePlanes(dst.crop(inner), expected.crop(inner)));
      EXPECT_TRUE(samePlanes(dst, expected, 100));
    }
  }
}

TEST(WarpImage, CopiesForAShiftByWholePixels) {
  const Size size{40, 20};
  const Rect whole = Rect::of(size);
  // Without an area the whole image is reported; with one, only the part that was copied. A shift
  // of (-3, 2) needs x >= 3 and y < 18, which cuts the area to {3, 4, 30, 18}.
  const struct {
    MotionModel model;
    std::optional<Rect> area;
    Rect from, to, reported;
  } cases[] = {
      {{}, {}, whole, whole, whole},
      {shiftBy(5, 0), {}, {5, 0, 40, 20}, {0, 0, 35, 20}, whole},
      {shiftBy(5.4, -0.4), whole, {5, 0, 40, 20}, {0, 0, 35, 20}, {0, 0, 35, 20}},
      {shiftBy(-3, 2), Rect{2, 4, 30, 19}, {0, 6, 27, 20}, {3, 4, 30, 18}, {3, 4, 30, 18}},
      {shiftBy(50, 0), whole, {}, {}, {}},
      {shiftBy(1e30, NAN), {}, {}, {}, whole},
  };
  // No source sample is 0, so 0 marks the pixels that were not written.
  auto src = test::randomPlane<u8>(size, 1, 255);
  for (const auto& c : cases) {
    auto dst = test::flatPlane<u8>(size, 0), expected = test::flatPlane<u8>(size, 0);
    copyPlane(src.crop(c.from), expected.crop(c.to));
    EXPECT_EQ(warpImage(grayImageOf(src), grayImageOf(dst), c.model, c.area), c.reported);
    EXPECT_TRUE(samePlanes(dst, expected));
  }
}

// Against a warp onto a copy, which is how pixels without a source keep their value.
TEST(WarpFrame, MovesTheFrameIntoTheSparePixels) {
  const Size size{80, 70};
  for (const MotionModel& model :
       {MotionModel{}, shiftBy(0.3, -0.2), shiftBy(3, -5), shiftBy(200, 0),
        MotionModel{{0.995, -0.03, 0.03, 0.995}, {3.3, -4.6}, {2e-5, -1e-5}},
        MotionModel{{-1, 0, 0, 1}, {79, 0}}}) {
    const NoiseImage frame(kNv21, size, 0), spare(kNv21, size, 1), expected(kNv21, size, 0);
    const Rect valid = warpImage(frame.record, expected.record, model, Rect::of(size));
    ImageRecord moved = frame.record, left = spare.record;
    EXPECT_EQ(warpFrame(moved, left, model), valid);
    EXPECT_TRUE(samePlanes(lumaOf(moved), lumaOf(expected.record)));
    EXPECT_TRUE(samePlanes(chromaOf(moved), chromaOf(expected.record)));
    // The two records must still name different memory afterwards, whichever buffer holds the
    // result.
    EXPECT_NE(moved.ppu8Plane[0], left.ppu8Plane[0]);
  }
}

TEST(CopyImageOutsideRect, CopiesEveryPlaneAroundTheRectangle) {
  const Size size{9, 7};
  for (const PixelFormat format : {kGray8, kI444}) {
    // The last rectangle has its right edge left of its left edge and so encloses nothing:
    // everything is copied. The whole image as the rectangle leaves the target as it was.
    for (const Rect rect : {Rect{2, 1, 6, 5}, Rect::of(size), Rect{9, 0, 3, 7}}) {
      const NoiseImage src(format, size, 0), dst(format, size, 1), before(format, size, 1);
      copyImageOutsideRect(src.record, dst.record, rect);
      for (std::size_t i = 0; i < dst.planes.size(); ++i) {
        auto expected = clonePlane(nullptr, src.planes[i]);
        copyPlane(before.planes[i].crop(rect), expected.crop(rect));
        EXPECT_TRUE(samePlanes(dst.planes[i], expected));
      }
    }
  }
}

}  // namespace
}  // namespace lowlux
