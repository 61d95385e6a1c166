/*
 * Smooths an image by pulling each sample toward its already smoothed neighbour, less so the
 * farther apart the guide puts the two. domainTransformFilter turns the guide into distances along
 * rows and columns once, then runs the row filter and the column filter in each iteration with a
 * smaller sigma. Both filters turn distances into weights and sweep forward, then back.
 */
#include "imagelib/filters/domain_transform.h"

#include <array>
#include <cmath>
#include <numbers>

#include "base/log.h"
#include "base/owned_plane.h"

namespace lowlux::wicken {
namespace {

// A sweep along a row is a chain of dependent steps; this many rows hide each other's waits.
constexpr int kRowsAbreast = 8;

// exp(-sqrt(2) * distance / sigma), with exp(t) taken as (1 + t / 256)^256.
auto weightOfDistance(float sigma) {
  return [rate = static_cast<float>(-std::numbers::sqrt2 / sigma)](float distance) {
    // Eight squarings make the power 256. Without the floor at 0, a very long distance would make
    // the base negative, and the even power would turn that into a weight that grows with
    // distance.
    float weight = std::max(distance * rate * (1.0f / 256) + 1, 0.0f);
    for (int squaring = 0; squaring < 8; ++squaring) weight *= weight;
    return weight;
  };
}

constexpr auto pulled = [](float value, float neighbour, float weight) {
  return value + weight * (neighbour - value);
};

template <int kRows>
void sweepRows(ConstPlane<float> weights, Plane<float> image) {
  std::array<float, kRows> last;
  for (int y = 0; y < kRows; ++y) last[y] = image.at(0, y);
  for (int x = 1; x < image.width; ++x) {
    for (int y = 0; y < kRows; ++y) {
      // Entry x - 1 holds the weight between samples x - 1 and x; the way back uses the same entry
      // for that pair.
      image.at(x, y) = last[y] = pulled(image.at(x, y), last[y], weights.at(x - 1, y));
    }
  }
  // At this point last still holds the final column, which the backward sweep leaves as it is.
  for (int x = image.width - 2; x >= 0; --x) {
    for (int y = 0; y < kRows; ++y) {
      image.at(x, y) = last[y] = pulled(image.at(x, y), last[y], weights.at(x, y));
    }
  }
}

// From each sample to the one dx to the right and dy below; 0 where there is none.
OwnedPlane<float> stretchedDistances(MemoryManager* memory, ConstPlane<float> guide, int dx, int dy,
                                     float stretch) {
  // The last column or row keeps its 0, and the sweeps do not read it.
  OwnedPlane<float> distances(memory, guide.size(), 0);
  const Rect here{0, 0, guide.width - dx, guide.height - dy};
  const Rect next{dx, dy, guide.width, guide.height};
  if (here.empty()) return distances;
  const auto distance = [=](float from, float to) { return stretch * std::abs(to - from) + 1; };
  mapSamples(distances.crop(here), distance, guide.crop(here), guide.crop(next));
  return distances;
}

}  // namespace

void recursiveFilterRows(MemoryManager* memory, ConstPlane<float> distances, Plane<float> image,
                         float sigma) {
  if (image.empty()) return;
  OwnedPlane<float> weights(memory, {image.width, kRowsAbreast});
  for (int y = 0; y < image.height;) {
    const bool abreast = y + kRowsAbreast <= image.height;
    const Range rows{y, y + (abreast ? kRowsAbreast : 1)};
    mapSamples(weights.rows({0, rows.size()}), weightOfDistance(sigma), distances.rows(rows));
    (abreast ? sweepRows<kRowsAbreast> : sweepRows<1>)(weights, image.rows(rows));
    y = rows.end;
  }
}

void recursiveFilterColumns(MemoryManager* memory, ConstPlane<float> distances, Plane<float> image,
                            float sigma) {
  const OwnedPlane<float> weights = mappedPlane<float>(memory, weightOfDistance(sigma), distances);
  // The rows must go in order, as each uses the finished one above; within a row the samples do
  // not depend on each other.
  for (int y = 1; y < image.height; ++y) {
    mapRow(image.row(y), image.width, pulled, image.row(y), image.row(y - 1), weights.row(y - 1));
  }
  for (int y = image.height - 2; y >= 0; --y) {
    mapRow(image.row(y), image.width, pulled, image.row(y), image.row(y + 1), weights.row(y));
  }
}

void domainTransformFilter(MemoryManager* memory, ConstPlane<float> guide, Plane<float> image,
                           int iterations, float sigmaS, float sigmaR) {
  check(iterations <= 2, "WK_Assert failed: maxiter <= 2");
  if (iterations < 1 || image.empty()) return;

  // Both planes are measured before the image changes, since the guide may be the image itself;
  // later iterations then still see the original steps.
  const OwnedPlane<float> alongRows = stretchedDistances(memory, guide, 1, 0, sigmaS / sigmaR);
  const OwnedPlane<float> alongColumns = stretchedDistances(memory, guide, 0, 1, sigmaS / sigmaR);
  // The scale halves from one iteration to the next, and the variances add up to sigmaS squared.
  const double norm = std::sqrt(std::ldexp(1.0, 2 * iterations) - 1);
  // The largest sigma comes first. For two iterations and a sigmaS of 10 they are 8.94 and 4.47,
  // whose squares add up to 80 + 20 = 100.
  for (int i = iterations - 1; i >= 0; --i) {
    const float sigma = static_cast<float>(std::ldexp(sigmaS * std::numbers::sqrt3, i) / norm);
    recursiveFilterRows(memory, alongRows, image, sigma);
    recursiveFilterColumns(memory, alongColumns, image, sigma);
  }
}

}  // namespace lowlux::wicken
