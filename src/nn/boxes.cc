#include "nn/boxes.h"

#include <algorithm>
#include <cmath>

namespace lowlux::nn {
namespace {

float areaOf(const Box& box, float margin) {
  return (box.width() + margin) * (box.height() + margin);
}

float intersectionOverUnion(const Box& a, const Box& b, float margin) {
  const bool apart = a.left > b.right || a.right < b.left || a.top > b.bottom || a.bottom < b.top;
  const Box common = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                      std::min(a.bottom, b.bottom)};
  const float overlap = apart ? 0 : areaOf(common, margin);
  return overlap / (areaOf(a, margin) + areaOf(b, margin) - overlap);
}

void keepBest(std::vector<Detection>& detections, int count) {
  sortByScore(detections);
  detections.resize(std::clamp<i64>(count, 0, std::ssize(detections)));
}

}  // namespace

float* writePriors(const PriorShapes& shapes, Point<float> centre, Size image, float* dst) {
  const auto write = [&](float width, float height) {
    const Box box = Box::around(centre, width, height);
    *dst++ = box.left / image.width;
    *dst++ = box.top / image.height;
    *dst++ = box.right / image.width;
    *dst++ = box.bottom / image.height;
  };
  for (std::size_t k = 0; k < shapes.minSizes.size(); ++k) {
    const float side = shapes.minSizes[k];
    write(side, side);
    if (!shapes.maxSizes.empty()) {
      const float larger = std::sqrt(side * shapes.maxSizes[k]);
      write(larger, larger);
    }
    for (const float ratio : shapes.aspectRatios) {
      const double root = std::sqrt(double{ratio});
      const auto width = static_cast<float>(side * root), height = static_cast<float>(side / root);
      write(width, height);
      if (shapes.flip) write(height, width);
    }
  }
  return dst;
}

Box decodeBox(std::span<const float, 4> prior, std::span<const float, 4> variances,
              std::span<const float, 4> offsets) {
  const auto centre = [&](int axis) {
    const float low = prior[axis], high = prior[axis + 2];
    return (low + high) * 0.5f + (high - low) * (variances[axis] * offsets[axis]);
  };
  const auto length = [&](int axis) {
    const double growth = std::exp(double{variances[axis + 2] * offsets[axis + 2]});
    return static_cast<float>(growth * (prior[axis + 2] - prior[axis]));
  };
  return Box::around({centre(0), centre(1)}, length(0), length(1));
}

// Quicksort around the middle score. It is written out because suppression depends on the ties.
void sortByScore(std::span<Detection> detections) {
  while (detections.size() > 1) {
    std::ptrdiff_t up = 0, down = std::ssize(detections) - 1;
    const float pivot = detections[down / 2].score;
    while (up <= down) {
      while (detections[up].score > pivot) ++up;
      while (detections[down].score < pivot) --down;
      if (up <= down) std::swap(detections[up++], detections[down--]);
    }
    // The smaller part by recursion, which therefore stays shallow.
    auto smaller = detections.first(down + 1), larger = detections.subspan(up);
    if (smaller.size() > larger.size()) std::swap(smaller, larger);
    sortByScore(smaller);
    detections = larger;
  }
}

void suppressOverlaps(std::vector<Detection>& sorted, float threshold, float margin) {
  auto keptEnd = sorted.begin();
  for (const Detection candidate : sorted) {
    const auto hides = [&](const Detection& kept) {
      return intersectionOverUnion(candidate.box, kept.box, margin) > threshold;
    };
    if (std::none_of(sorted.begin(), keptEnd, hides)) *keptEnd++ = candidate;
  }
  sorted.erase(keptEnd, sorted.end());
}

std::vector<Detection> selectDetections(std::span<const Box> boxes,
                                        FunctionRef<float(int box, int label)> scoreOf,
                                        const Selection& selection) {
  std::vector<Detection> all, candidates;
  for (int label = 0; label < selection.classes; ++label) {
    if (label == selection.background) continue;
    candidates.clear();
    for (int i = 0; i < std::ssize(boxes); ++i) {
      const float score = scoreOf(i, label);
      if (score > selection.scoreThreshold) candidates.push_back({boxes[i], label, score});
    }
    keepBest(candidates, selection.perClass);
    suppressOverlaps(candidates, selection.overlapThreshold);
    all.insert(all.end(), candidates.begin(), candidates.end());
  }
  keepBest(all, selection.inAll);
  return all;
}

}  // namespace lowlux::nn
