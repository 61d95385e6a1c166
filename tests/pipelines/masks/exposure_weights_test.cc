/*
 * Feeds flat lumas of three frames, ordered from dark to bright, into buildExposureWeights or
 * buildChromaWeights and checks the weight each frame gets. The best exposed frame receives 128.
 * Which one that is depends on the pipeline and on whether the place is plain, lit in colour or
 * part of a person, and each case isolates one such rule.
 */
#include "pipelines/masks/exposure_weights.h"

#include <array>

#include "pipelines/test_capture.h"

namespace lowlux::test {
namespace {

enum Place { kPlain, kColoured, kPerson };

struct Case {
  const char* rule;
  const PipelineTraits& traits;
  std::array<u8, 3> lumas, weights;
  Place place = kPlain;
  std::array<u8, 3> reds = {};
  // The function and the plane it fills belong together; a case that replaces one has to replace
  // the other.
  void (*build)(Capture&) = buildExposureWeights;
  OwnedPlane<u8> Frame::*built = &Frame::weightMap;
};

// Frames brighter than the chosen one get 0, darker ones (164 - |luma - 164|) / 4 without the
// fraction: 224 gives 26, 158 gives 39. In plain places 164 is the target, so 158 and 170 tie.
// Under coloured light it is 87, which makes 82 and 92 tie.
const Case kCases[] = {
    {"bright comes before dark", kPipelineA, {225, 164, 10}, {128, 0, 0}},
    {"dark reference", kPipelineA, {224, 164, 15}, {26, 41, 128}},
    {"darkest frame suffices", kPipelineA, {169, 164, 16}, {128, 0, 0}},
    {"darkest frame does not", kPipelineA, {168, 164, 16}, {40, 128, 0}},
    {"bright in B", kPipelineB, {169, 164, 10}, {128, 0, 0}},
    {"dark in B", kPipelineB, {0, 255, 47}, {0, 18, 128}},
    {"a tie goes to the brighter", kPipelineA, {80, 158, 170}, {20, 39, 128}},
    {"unless that is nearly white", kPipelineB, {20, 78, 250}, {5, 128, 0}},
    {"clipping costs extra in A", kPipelineA, {20, 40, 243}, {5, 128, 0}},
    {"but not in B", kPipelineB, {20, 40, 243}, {5, 10, 128}},
    {"the highest channel counts", kPipelineA, {40, 100, 164}, {10, 128, 0}, kPlain, {0, 160, 230}},
    {"coloured light", kPipelineA, {80, 100, 164}, {128, 0, 0}, kColoured},
    {"its ties go to the darker", kPipelineB, {20, 82, 92}, {5, 128, 0}, kColoured},
    {"a person in B", kPipelineB, {40, 160, 190}, {10, 40, 128}, kPerson, {0, 0, 255}},
    {"a clipped person in B", kPipelineB, {40, 90, 243}, {10, 128, 0}, kPerson},
    {"no rule for a person in A", kPipelineA, {40, 160, 190}, {10, 128, 0}, kPerson},
    {"chroma",
     kPipelineA,
     {40, 164, 215},
     {10, 41, 128},
     kPlain,
     {},
     buildChromaWeights,
     &Frame::colourWeight},
};

TEST(ExposureWeights, FollowTheBestExposedFrame) {
  // The captures are shared by the cases, so the loop sets each input anew, even the ones a case
  // does not use.
  TestCapture inA(kPipelineA, {-2, -1, 0}), inB(kPipelineB, {-2, -1, 0});
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.rule);
    Capture& capture = &c.traits == &kPipelineA ? inA.capture : inB.capture;
    const auto flat = [&](u8 value) { return flatPlane<u8>(capture.workSize(), value); };
    capture.colourMask = flat(c.place == kColoured ? 255 : 0);
    // 21 is the lowest weight these cases treat as a person; 20 still counts as nobody.
    capture.personWeight = flat(c.place == kPerson ? 21 : 20);
    for (int k = 0; k < 3; ++k) {
      Frame& frame = capture.frames[k];
      frame.work.luma = flat(c.lumas[k]);
      frame.colourR = flat(c.reds[k]);
      frame.colourG = flat(0);
      frame.colourB = flat(0);
    }

    c.build(capture);

    for (int k = 0; k < 3; ++k) {
      EXPECT_TRUE(samePlanes(capture.frames[k].*c.built, flat(c.weights[k]))) << "frame " << k;
    }
  }
}

}  // namespace
}  // namespace lowlux::test
