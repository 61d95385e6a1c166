// Whole runs on what the simulated camera sees.
#include <gtest/gtest.h>

#include "gloaming/control/test_frames.h"
#include "simulation/camera.h"

namespace lowlux::gloaming {
namespace {

constexpr Size kSize{1088, 720};  // just large enough for a mesh
// Ends well above the ball, so that errors here come from noise and alignment, not from motion.
constexpr Rect kStill{40, 40, 1040, 300};
// The ball has a radius of 40 and moves from x 380 to 680 at y 520, so its edges stay inside in
// all four frames.
constexpr Rect kPathOfTheBall{300, 440, 800, 600};

// Softly edged tiles, over which a bright ball flies.
simulation::Scene tiledWall() {
  simulation::Scene scene(kSize.width, kSize.height);
  const auto tiles = test::randomPlane<int>({kSize.width / 24 + 2, kSize.height / 24 + 2}, 4, 20);
  for (int y = 0; y < scene.height; ++y) {
    for (int x = 0; x < scene.width; ++x) {
      int sum = 0;
      // Averages nine lookups shifted by up to two pixels, which softens the tile edges. That
      // reach is also why the table has spare tiles. Dividing by 900 turns 4 to 20 into light from
      // 0.04 to 0.2.
      for (int i = 0; i < 9; ++i) sum += tiles.at((x + i % 3) / 24, (y + i / 3) / 24);
      scene.at(x, y) = simulation::Light{1, 1, 1} * (sum / 900.f);
    }
  }
  scene.moving = [](simulation::Light behind, float x, float y, int frame) {
    return std::hypot(x - 380 - 100 * frame, y - 520) < 40 ? simulation::Light{0.8f, 0.8f, 0.3f}
                                                           : behind;
  };
  return scene;
}

// Four frames at ISO 1600, and what the first would show without noise.
struct Shots {
  // Must stay the first member: the two bursts below are shot from it during initialisation.
  simulation::Scene scene = tiledWall();
  std::vector<simulation::Frame> frames = simulation::shootBurst(scene, {0, 0, 0, 0}, 1600);
  std::vector<simulation::Frame> truth = simulation::shootBurst(scene, {0}, 0);
};

Shots& shots() {
  // Shot once and shared by the tests, so nobody may change these frames; merged() draws its own
  // copies.
  static Shots made;
  return made;
}

// How a picture differs from the truth, in 8-bit levels.
struct Faults {
  Faults(const ImageRecord& picture, int plane, Rect rect) {
    // Chroma has half the rows but as many samples per row, since its two channels are
    // interleaved. The columns therefore stay as they are.
    rect.top >>= plane, rect.bottom >>= plane;
    // Ten-bit samples are four times as large, and dividing brings the errors back to 8-bit
    // levels.
    const double unit = isP010(picture.u32Format) ? 4 : 1;
    const OwnedPlane<int> seen = samplesOf(picture, plane);
    const ConstPlane<u8> truth = planeOf(shots().truth[0].record(), plane);
    double seenSlopes = 0, trueSlopes = 0;
    for (int y = rect.top; y < rect.bottom; ++y) {
      for (int x = rect.left; x < rect.right; ++x) {
        const double error = seen.at(x, y) / unit - truth.at(x, y);
        // Two samples apart, so that in chroma both belong to the same channel. The rectangle must
        // end at least two columns before the picture does.
        const int slope = truth.at(x + 2, y) - truth.at(x, y);
        noise += error * error / static_cast<double>(rect.size().area());
        worst = std::max(worst, std::abs(error));
        seenSlopes += (seen.at(x + 2, y) - seen.at(x, y)) / unit * slope;
        trueSlopes += slope * slope;
      }
    }
    noise = std::sqrt(noise);
    // Weighting by the true slope lets random noise largely cancel out. A picture with half the
    // contrast would give 0.5.
    sharpness = seenSlopes / trueSlopes;
  }

  double noise = 0;
  double worst = 0;
  double sharpness = 0;  // the share of the true slopes that is there
};

Image merged(PixelFormat format, void (*set)(GloamingParams&), bool withMask = false) {
  std::vector<Image> frames;
  for (simulation::Frame& shot : shots().frames) {
    const ConstPlane<u8> planes[] = {lumaOf(shot.record()), chromaOf(shot.record())};
    frames.push_back(drawImage(
        kSize, format,
        [&](int p, int x, int y) { return planes[p].at(x, y) << 2 * isP010(format); },
        2 * static_cast<int>(frames.size())));
  }
  const GloamingHandle engine = makeEngine();
  if (withMask) {  // marks the left part, and has half the size
    // Dark up to column 200 and full from 216, which is 400 to 432 in the frame. The regions
    // checked for protection, up to 380 and from 500, keep clear of this ramp.
    auto fade = test::drawPlane<u8>(kSize.halved(),
                                    [](int x, int) { return std::clamp(16 * (x - 200), 0, 255); });
    // Has to come before the run and on the same engine, which keeps the mask for it.
    EXPECT_EQ(GloamingCheckScene(*engine, grayImageOf(fade), 1), kOk);
  }
  GloamingParams params = GloamingGetDefaultParam();
  // The truth shows the first frame's moment, so that frame must be the reference. Without an
  // output it also receives the result.
  GloamingSetRefIndex(params, 0);
  GloamingSetRefineStrength(params, 3);
  GloamingSetRefineRadius(params, 6);
  set(params);
  EXPECT_EQ(GloamingProcess(*engine, params, recordsOf(frames), nullptr), kOk);
  EXPECT_GT(params.validRect.size().area(), 0.9 * kSize.area());
  return std::move(frames[0]);
}

TEST(Fusion, FourHandHeldFramesAreCleanerAndAsSharpAndWhatMovedStandsOnce) {
  const struct {
    const char* name;
    PixelFormat format;
    void (*set)(GloamingParams&);
    bool withMask = false;
  } cases[] = {
      {"frame by frame", kNv21, [](GloamingParams&) {}},
      {"10 bits", kP010Lsb, [](GloamingParams&) {}},
      {"half-size ghost maps", kNv21, [](GloamingParams& p) { p.ghostMapMode = 2; }},
      {"all at once", kNv21, [](GloamingParams& p) { p.alignMode = kAlignBatch; }, true},
  };
  const ImageRecord first = shots().frames[0].record();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Image picture = merged(c.format, c.set, c.withMask);
    for (const int plane : {0, 1}) {
      // Averaging four frames with independent noise would at best halve it; 0.6 leaves room for
      // imperfect merging.
      EXPECT_LT(Faults(picture.record, plane, kStill).noise,
                0.6 * Faults(first, plane, kStill).noise);
      // A second ball blended in from another frame would be a far larger error than the noise of
      // a single shot.
      EXPECT_LE(Faults(picture.record, plane, kPathOfTheBall).worst,
                Faults(first, plane, kPathOfTheBall).worst);
    }
    EXPECT_GT(Faults(picture.record, 0, kStill).sharpness, 0.93);
  }
}

TEST(Fusion, ProtectionKeepsOtherFramesOutOfTheScenesRegion) {
  const Image picture = merged(
      kNv21, [](GloamingParams& p) { p.protectionStrength = 15; }, true);
  const ImageRecord first = shots().frames[0].record();
  constexpr Rect kInside{0, 0, 380, 720}, kOutside{500, 40, 1040, 300};
  // Exact equality: inside the region not even a small share of another frame may get in.
  EXPECT_TRUE(test::samePlanes(lumaOf(picture.record).crop(kInside), lumaOf(first).crop(kInside)));
  // Shows that the protection ends with the region and the rest was still merged.
  EXPECT_LT(Faults(picture.record, 0, kOutside).noise, 0.6 * Faults(first, 0, kOutside).noise);
}

}  // namespace
}  // namespace lowlux::gloaming
