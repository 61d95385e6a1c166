// Networks whose answers are known. In an image of 256 x 256, a red pixel at (x, y), both multiples
// of 8, is a face of 16 x 16 from (x - 4, y - 4). More red scores higher, blue moves it to the
// right.
#pragma once

#include <sstream>

#include "facedetect/face_models.h"
#include "layer_list.h"

namespace lowlux::test {

inline vynet::Model modelOf(const char* layers, const std::vector<float>& weights) {
  std::istringstream list(layers);
  return vynet::modelFromList(list, weights);
}

inline vynet::Model markerDetector(float widthOffset = 0) {
  constexpr float kLevel = 1 / 0.017f;  // of the image, per unit of the input
  constexpr float kPixel = 1 / 1.6f;    // as an offset
  std::vector<float> weights;
  const auto addHead = [&](int outputs, float evenBias) {
    weights.resize(weights.size() + 3 * outputs);
    for (int c = 0; c < outputs; ++c) weights.push_back(c % 2 == 0 ? evenBias : 0);
    return &weights.back() + 1 - 4 * outputs;
  };
  float* scores = addHead(4, 3);
  scores[3 + 2] = 2;
  // A quarter of a pixel more, so that no corner lies where truncation turns.
  float* offsets = addHead(8, 0);
  offsets[0] = kLevel * kPixel;
  offsets[24] = (123.68f + 0.25f) * kPixel;
  offsets[25] = 0.25f * kPixel;
  offsets[26] = widthOffset;
  for (const int outputs : {8, 16, 8, 16, 2, 4}) addHead(outputs, 3);
  return modelOf(R"(input x channels=3 height=256 width=256
                    conv a x outputs=4 stride=8
                    conv b x outputs=8 stride=8
                    conv c x outputs=8 stride=16
                    conv d x outputs=16 stride=16
                    conv e x outputs=8 stride=32
                    conv f x outputs=16 stride=32
                    conv g x outputs=2 stride=64
                    conv h x outputs=4 stride=64
                    output a
                    output b
                    output c
                    output d
                    output e
                    output f
                    output g
                    output h)",
                 weights);
}

// Eyes and nose in the middle of every crop, the mouth that far from them.
inline vynet::Model constantLandmarks(float x, float y) {
  std::vector<float> weights(30 + 6);
  weights.insert(weights.end(), {x, y, x, y});
  return modelOf(R"(input x channels=3 height=64 width=64
                    avgpool x x
                    dense x x outputs=10
                    output x)",
                 weights);
}

// A face is brighter in its upper half, as a marker's box is.
inline vynet::Model upperHalfVerifier() {
  return modelOf(R"(input x channels=1 height=64 width=64
                    avgpool x x kernel=32
                    dense x x outputs=2
                    softmax x x
                    output x)",
                 {0, 0, 1, 1, 1, 1, 0, 0, 0.001f, 0});
}

inline vynet::Model constantVerifier(float notAFace, float face) {
  return modelOf(R"(input x channels=1 height=64 width=64
                    avgpool x x
                    dense x x outputs=2
                    output x)",
                 {0, 0, notAFace, face});
}

struct MarkerNets {
  vynet::Model detector = markerDetector();
  vynet::Model landmarks = constantLandmarks(0, 16);
  vynet::Model verifier = upperHalfVerifier();

  facedetect::FaceModels models() const {
    return {{detector.image, detector.weights},
            {landmarks.image, landmarks.weights},
            {verifier.image, verifier.weights}};
  }
};

}  // namespace lowlux::test
