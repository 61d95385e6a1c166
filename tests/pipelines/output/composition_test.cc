/*
 * Checks the composed output picture byte for byte against a slow, literal model that handles
 * whole planes one step after another. Scene fills a capture with repeatable patches, masks and
 * fused planes, so two scenes built from the same arguments start out equal. One goes through
 * fitFrameMasks and then composeOutput; the other goes through composeWholePlanes, which weighs,
 * rebuilds and shifts each frame in place and then blends them. The results must agree at several
 * frame counts and worker counts.
 */
#include "pipelines/output/composition.h"

#include <gtest/gtest.h>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "core/fusion/guided_weights.h"
#include "imagelib/filters/guided_filter.h"
#include "kernels/pyramid.h"
#include "pipelines/masks/frame_masks.h"
#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using test::drawPlane;
using test::randomPlane;
using test::samePlanes;

// Neither side is a multiple of what the capture works on.
constexpr Size kFrameSize{200, 340};

// Patches from black to white under noise, so that every clamp acts somewhere.
OwnedPlane<u8> patchesAndNoise(Size size, u32 seed, int padding) {
  // Only the top left of this plane is read: pixel (50, 30) takes sample (2, 2), which makes
  // patches 21 wide and 13 high.
  const OwnedPlane<u8> patches = randomPlane<u8>(size, 0, 255, seed);
  test::Random random(seed);
  const auto sample = [&](int x, int y) {
    // On average one sample in a hundred is pure black or white, whatever its patch.
    if (random.between(0, 99) == 0) return 255 * random.between(0, 1);
    return std::clamp(patches.at(x / 21, y / 13) + random.between(-30, 30), 0, 255);
  };
  return drawPlane<u8>(size, sample, padding);
}

// Going down, a frame takes turns to cover everything, nothing and parts, each at its own pace.
OwnedPlane<u8> stripedMask(ConstPlane<u8> luma, int index) {
  return drawPlane<u8>(luma.size(), [=](int x, int y) {
    // On a given row three consecutive frames get three different roles: in rows 0 to 20 frame 0
    // has full weight, frame 1 none and frame 2 half its luma.
    const int stripe = (y / 21 + index) % 3;
    return stripe == 0 ? kFullWeight : stripe == 1 ? 0 : luma.at(x, y) / 2;
  });
}

// What the earlier stages would have left, with other pitches in every plane of every frame.
struct Scene : test::TestCapture {
  Scene(const PipelineTraits& traits, int count, PixelFormat format)
      : TestCapture(traits, std::vector<float>(count), {}, kFrameSize, format) {
    for (int k = 0; k < count; ++k) {
      Frame& frame = capture.frames[k];
      for (const int i : {0, 1}) {
        const Size size = planeOf(frame.image, i).size();
        const auto& plane = planes.emplace_back(patchesAndNoise(size, 2 * k + i, 3 * k + i));
        // The record only borrows these pixels, so `planes` has to live as long as the capture.
        // The paddings are 0 and 1 in frame 0, then 3 and 4 in frame 1.
        frame.image.ppu8Plane[i] = plane.data;
        frame.image.i32Pitch[i] = plane.pitch;
      }
      // Must follow the exchange of planes above, since it reads the new image; the mask in turn
      // needs the luma it makes.
      frame.work = prepareFrameChroma(nullptr, frame.image);
      frame.frameMask = stripedMask(frame.work.luma, k);
    }
    capture.fusedLuma = randomPlane<u8>(capture.workSize(), 0, 255, 101);
    // U is kept low and V high, so that mixing them up would change the picture.
    capture.fusedU = randomPlane<u8>(capture.workSize(), 0, 140, 102);
    capture.fusedV = randomPlane<u8>(capture.workSize(), 100, 255, 103);
  }

  std::vector<OwnedPlane<u8>> planes;
};

// Replaces the coarse part of the luma with the fused luma and scales the detail of the finer
// levels by gain / 32, so that 32 leaves the detail as it was.
void rebuildWholeLuma(Plane<u8> luma, ConstPlane<u8> fused, int gain) {
  std::vector<OwnedPlane<i16>> levels;
  for (Size size = luma.size(); levels.size() < 3;) {
    levels.emplace_back(nullptr, size = size.halved());
  }
  reducePlaneU8(luma, levels[0]);
  for (const int i : {0, 1}) reducePlaneS16(levels[i], levels[i + 1]);
  chromaDetailU8(levels[0], luma);
  // From fine to coarse, because level 0 needs level 1 before that becomes a difference itself.
  // The way back runs from coarse to fine, as each level needs the finished one below it.
  for (const int i : {0, 1}) pyramidSubtractExpanded<i16>(levels[i + 1], levels[i]);
  forEachSample([](i16& top, u8 value) { top = 16 * value; }, levels[2], fused);
  // Detail lies around 128. With a gain of 36, 200 becomes 128 + 72 * 36 / 32 = 209, while 255
  // would reach 270 and is clamped.
  forEachSample([=](u8& v) { v = std::clamp(128 + (v - 128) * gain / 32, 0, 255); }, luma);
  for (const int i : {1, 0}) {
    forEachSample([=](i16& v) { v = v * gain / 32; }, levels[i]);
    pyramidAddExpanded<i16>(levels[i + 1], levels[i]);
  }
  chromaCollapseU8(levels[0], luma);
}

// Moves one of the interleaved channels towards its fused value: the small difference is smoothed
// along the guide, enlarged twice and added to every second byte, starting at `byte`.
void shiftWholeChannel(Plane<u8> pairs, int byte, ConstPlane<u8> own, ConstPlane<u8> fused,
                       ConstPlane<u8> guide, int radius) {
  OwnedPlane<i16> shift = mappedPlane<i16>(nullptr, std::minus(), fused, own);
  wicken::guidedFilterS16c(nullptr, guide, shift, shift, {.radius = radius, .eps = 1, .parts = 1});
  OwnedPlane<i16> half(nullptr, {pairs.width / 2, pairs.height});
  OwnedPlane<i16> quarter(nullptr, half.size().halved());
  pyramidExpand<i16>(shift, quarter);
  pyramidExpand<i16>(quarter, half);
  for (int y = 0; y < half.height; ++y) {
    for (int x = 0; x < half.width; ++x) {
      u8& sample = pairs.at(2 * x + byte, y);
      sample = std::clamp(sample + half.at(x, y), 0, 255);
    }
  }
}

// Works in the frames, and leaves the picture in the first.
ImageRecord composeWholePlanes(Capture& capture, const std::vector<int>& gains, int radius) {
  std::vector<ImageRecord> images;
  std::vector<OwnedPlane<u8>> weights;
  for (Frame& frame : capture.frames) {
    const Plane<u8> luma = lumaOf(frame.image);
    const PixelFormat format = frame.image.u32Format;
    // Needs the frame's own luma, so it comes before rebuildWholeLuma overwrites that in place.
    applyGuidedWeights(nullptr, fitGuideCoefs(nullptr, frame.work.luma, frame.frameMask), luma,
                       weights.emplace_back(nullptr, capture.size));
    // `images` grows at the end of the loop, so its size is the index of this frame.
    rebuildWholeLuma(luma, capture.fusedLuma, gains[images.size()]);
    shiftWholeChannel(chromaOf(frame.image), uOffset(format), frame.work.u, capture.fusedU,
                      capture.fusedLuma, radius);
    shiftWholeChannel(chromaOf(frame.image), vOffset(format), frame.work.v, capture.fusedV,
                      capture.fusedLuma, radius);
    images.push_back(frame.image);
  }
  blendFramesByMasks(images, std::vector<ConstPlane<u8>>(weights.begin(), weights.end()));
  return images[0];
}

TEST(Composition, GivesTheBytesOfWholePlanes) {
  const struct {
    const PipelineTraits& traits;
    PixelFormat format;
    // One gain for each frame, so the length also sets the frame count.
    std::vector<int> gains;
    int chromaRadius;
    int workers;
  } cases[] = {
      {kPipelineA, kNv21, {36, 36, 36, 34, 32}, 4, 4},
      {kPipelineB, kNv12, {36, 24, 24, 30, 32}, 1, 1},
      {kPipelineB, kNv21, {24, 30, 32}, 1, 4},
      {kPipelineA, kNv12, {32}, 4, 1},
  };
  for (const auto& [traits, format, gains, chromaRadius, workers] : cases) {
    SCOPED_TRACE(testing::PrintToString(gains));
    const WorkerBudget budget(workers);
    Scene scene(traits, gains.size(), format), literal(traits, gains.size(), format);

    fitFrameMasks(scene.capture);
    composeOutput(scene.capture);

    const ImageRecord expected = composeWholePlanes(literal.capture, gains, chromaRadius);
    const ImageRecord& picture = scene.capture.picture;
    EXPECT_EQ(sizeOf(picture), kFrameSize);
    EXPECT_EQ(picture.u32Format, format);
    // Only the part within capture.size is compared; the picture itself has the frame's full size.
    const ImageRecord painted = withSize(picture, scene.capture.size);
    EXPECT_TRUE(samePlanes(lumaOf(painted), lumaOf(expected)));
    EXPECT_TRUE(samePlanes(chromaOf(painted), chromaOf(expected)));
  }
}

}  // namespace
}  // namespace lowlux
