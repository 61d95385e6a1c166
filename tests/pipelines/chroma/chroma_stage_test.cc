/*
 * Runs the chroma stage on flat frames, where the fused colour can be worked out by hand from the
 * colours and their weights. FlatFrames builds the capture with its work planes, weights, colour
 * mask, owners and fused luma. A test may then change single regions before process() weighs the
 * colours and fuses them, in that order. expectChroma finally compares a rectangle of the result.
 */
#include "pipelines/chroma/chroma_stage.h"

#include <numeric>

#include "pipelines/masks/colour_mask.h"
#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using namespace test;

constexpr Size kWorkSize{160, 90};
constexpr Rect kLeft{0, 0, 30, 90}, kRight{130, 0, 160, 90};
constexpr Rect kLeftHalf{0, 0, 80, 90}, kRightHalf{80, 0, 160, 90};

struct Colour {
  u8 y, u, v;
};

// Flat frames of these colours, all of full weight, under a flat fused luma.
struct FlatFrames : TestCapture {
  FlatFrames(const PipelineTraits& traits, const std::vector<Colour>& colours, u8 fusedLuma)
      : TestCapture(traits, risingEvs(colours.size())) {
    for (std::size_t k = 0; k < colours.size(); ++k) {
      Frame& frame = capture.frames[k];
      frame.work.luma = flatPlane(kWorkSize, colours[k].y);
      frame.work.u = flatPlane(kWorkSize, colours[k].u);
      frame.work.v = flatPlane(kWorkSize, colours[k].v);
      frame.weightMap = flatPlane<u8>(kWorkSize, 128);
    }
    buildColourMask(capture);
    capture.regionOwner = flatPlane(kWorkSize, kNoOwner);
    capture.fusedLuma = flatPlane(kWorkSize, fusedLuma);
  }

  void process() {
    weighColours(capture);
    processChroma(capture);
  }

  // The dither leaves the result half a level high.
  void expectChroma(const Rect& rect, double u, double v) const {
    // Dithering yields neighbouring levels, so the allowance of 1.5 around the half level admits
    // the level below, the two nearest and the one above.
    EXPECT_TRUE(samePlanes(capture.fusedU.crop(rect), flatPlane(rect.size(), u + 0.5), 1.5));
    EXPECT_TRUE(samePlanes(capture.fusedV.crop(rect), flatPlane(rect.size(), v + 0.5), 1.5));
  }

  // Distinct rising exposures keep the colours in the order given and make the last one the
  // reference.
  static std::vector<float> risingEvs(std::size_t count) {
    std::vector<float> evs(count);
    std::iota(evs.begin(), evs.end(), -20.0f);
    return evs;
  }
};

TEST(ChromaStage, OneFrameBrightenedTwofoldDoublesItsChromaInAOnly) {
  FlatFrames a(kPipelineA, {{50, 118, 143}}, 100), b(kPipelineB, {{50, 118, 143}}, 100);
  a.process();
  b.process();
  // Scaling by 100 / 50 doubles the distance from neutral: 118 is 10 below 128 and becomes 108,
  // 143 is 15 above and becomes 158. B adds an offset to the colour, which leaves its chroma
  // alone.
  a.expectChroma({0, 0, 160, 90}, 108, 158);
  b.expectChroma({0, 0, 160, 90}, 118, 143);
}

TEST(ChromaStage, BMixesTheFramesByTheWeightsItIsGivenWithoutASeam) {
  FlatFrames scene(kPipelineB, {{120, 100, 150}, {120, 140, 110}}, 120);
  fillPlane(scene.capture.frames[1].weightMap.crop(kLeftHalf), 0);
  // On the right the shares are 32 and 96 of 128, so u is (100 * 32 + 140 * 96) / 128 = 130 and v
  // is 120.
  fillPlane(scene.capture.frames[0].weightMap.crop(kRightHalf), 32);
  fillPlane(scene.capture.frames[1].weightMap.crop(kRightHalf), 96);
  scene.process();
  scene.expectChroma(kLeft, 100, 150);
  scene.expectChroma(kRight, 130, 120);
  const ConstPlane<u8> u = scene.capture.fusedU;
  // The change from 100 to 130 has to spread over many columns, with at most 3 levels between
  // neighbours. That is why the colours above are checked only near the sides.
  EXPECT_TRUE(samePlanes(u.crop({0, 0, 159, 90}), u.crop({1, 0, 160, 90}), 3));
}

TEST(ChromaStage, AColourEdgeStaysSharpThroughTwentyFrames) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    FlatFrames scene(*traits, std::vector<Colour>(20, {120, 100, 150}), 120);
    for (Frame& frame : scene.capture.frames) fillPlane(frame.work.u.crop(kRightHalf), 160);
    scene.process();
    // Both halves are compared right up to the edge, so smoothing may touch the weights but not
    // the colours themselves.
    scene.expectChroma(kLeftHalf, 100, 150);
    scene.expectChroma(kRightHalf, 160, 150);
  }
}

// The middle frame is the best exposed, and the darkest has a weight of 25 beside its 128.
const std::vector<Colour> kBracket = {{100, 128, 128}, {180, 118, 134}, {235, 138, 120}};
constexpr double kMiddleShare = 128.0 / 153;

TEST(ChromaStage, AWeighsTheFramesAnewAndGivesGhostRegionsToTheirOwner) {
  FlatFrames scene(kPipelineA, kBracket, 100);
  fillPlane(scene.capture.regionOwner.crop(kRightHalf), 0);
  scene.process();
  // The weights of 128 set for all frames are replaced in A. The brightest frame adds nothing, so
  // u is 128 - 10 * 0.84, about 119.6, and v about 133.
  scene.expectChroma(kLeft, 128 - 10 * kMiddleShare, 128 + 6 * kMiddleShare);
  scene.expectChroma(kRight, 128, 128);
}

TEST(ChromaStage, AColoursAFaceFromTheReferenceEvenOnAGhostRegion) {
  FlatFrames scene(kPipelineA, kBracket, 100);
  fillPlane(scene.capture.regionOwner, 0);
  scene.capture.personProtection = flatPlane<u8>(kWorkSize, 0);
  fillPlane(scene.capture.personProtection.crop(kRightHalf), 128);
  scene.process();
  scene.expectChroma(kLeft, 128, 128);
  // The region belongs to frame 0, which is neutral, but where the face is protected the
  // reference's 138 and 120 win.
  scene.expectChroma(kRight, 138, 120);
}

}  // namespace
}  // namespace lowlux
