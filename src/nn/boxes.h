// The boxes of a detection head: priors, decoding, sorting and suppression.
#pragma once

#include <span>
#include <vector>

#include "base/function_ref.h"
#include "base/geometry.h"

namespace lowlux::nn {

inline constexpr int kValuesPerBox = 4;

// Its four values, in the order in which they lie in a tensor.
struct Box {
  float left = 0;
  float top = 0;
  float right = 0;
  float bottom = 0;

  static constexpr Box around(Point<float> centre, float width, float height) {
    return {centre.x - width / 2, centre.y - height / 2, centre.x + width / 2,
            centre.y + height / 2};
  }

  constexpr float width() const { return right - left; }
  constexpr float height() const { return bottom - top; }

  friend constexpr bool operator==(const Box&, const Box&) = default;
};

struct Detection {
  Box box;
  int label;
  float score;
};

struct PriorShapes {
  std::span<const float> minSizes;
  std::span<const float> maxSizes;  // none, or one for each of the minSizes
  std::span<const float> aspectRatios;
  bool flip = false;  // each ratio also upright

  constexpr std::size_t count() const {
    return minSizes.size() * (1 + !maxSizes.empty() + aspectRatios.size() * (flip ? 2 : 1));
  }
};

// Writes the priors around a centre in pixels as fractions of the image, and returns their end. For
// each minimum size: its square, the square between it and its maximum size, a box for each ratio.
float* writePriors(const PriorShapes& shapes, Point<float> centre, Size image, float* dst);

// Moves the prior's centre by the first two offsets, in units of its size, and multiplies its size
// by the exponentials of the other two. Each offset is scaled by its variance first.
Box decodeBox(std::span<const float, 4> prior, std::span<const float, 4> variances,
              std::span<const float, 4> offsets);

// Best first. Not stable, but equal scores end in the same order everywhere.
void sortByScore(std::span<Detection> detections);

// Drops each detection whose intersection over union with one kept before it exceeds the threshold.
// `margin` is added to all lengths: 1 for boxes that include their last pixel.
void suppressOverlaps(std::vector<Detection>& sorted, float threshold, float margin = 0);

struct Selection {
  int classes;
  int background;  // the class that is left out
  float scoreThreshold;
  float overlapThreshold;
  int perClass;  // so many of a class enter the suppression; below 1 none
  int inAll;

  // Whether both lie strictly between 0 and 1.
  constexpr bool hasValidThresholds() const {
    return 0 < scoreThreshold && scoreThreshold < 1 && 0 < overlapThreshold && overlapThreshold < 1;
  }
};

// The best of the boxes that score above the threshold and survive suppression in their class.
std::vector<Detection> selectDetections(std::span<const Box> boxes,
                                        FunctionRef<float(int box, int label)> scoreOf,
                                        const Selection& selection);

}  // namespace lowlux::nn
