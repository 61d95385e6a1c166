/*
 * Averages each chroma pair with its neighbours in the same row and then the same column, on a
 * reduced grid. A tap's weight falls with its difference in luma and chroma, and the farther away
 * the tap, the more a difference costs. Taps turns one tuning into two lookup tables, which both
 * passes share and only read. The image is reduced into planes of the function's own, filtered
 * there and scaled up into the destination at the very end, so source and destination can be one
 * image.
 */
#include "gloaming/denoise/modes/chroma_quarter.h"

#include <array>

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/resample/levels.h"
#include "kernels/binomial.h"

namespace lowlux::gloaming {
namespace {

constexpr int kOwnWeight = 255;

// 255 x (i / 255)^3, rounded.
constexpr auto kCube = [] {
  std::array<u8, 256> cubes;
  // Indices up to 31 round to 0, as 31^3 = 29791 is under half of 255^2, and 32 gives 1. Taps that
  // differ a lot thus drop out entirely.
  for (int i = 0; i < 256; ++i)
    cubes[i] = static_cast<u8>((i * i * i + 255 * 255 / 2) / (255 * 255));
  return cubes;
}();

// What differences count for at a pixel: less towards the corners, where the lens gives less light.
float centreFactor(Point<int> pixel, Size size) {
  constexpr float kByDistance[] = {1.0f, 1.0f, 0.8f, 0.7f, 0.7f};
  const Point<int> centre{size.width / 2, size.height / 2};
  const int distance = std::abs(pixel.x - centre.x) + std::abs(pixel.y - centre.y);
  // The distance is at most centre.x + centre.y, so the index ends at 4. On a 100 x 60 plane, (50,
  // 0) is 30 from the centre: 4 x 30 / 80 = 1 gives 1.0, while the corner (0, 0) gives 0.7. The
  // maximum with 1 covers a plane of one pixel.
  return kByDistance[4 * distance / std::max(centre.x + centre.y, 1)];
}

// Where the taps lie at one strength, and what they weigh.
class Taps {
 public:
  Taps(MemoryManager* memory, ChromaQuarterTuning tuning) : step_(tuning.tapStep) {
    assert(step_ >= 1);
    const int strength = std::max(tuning.strength, 0);
    const float scale =
        static_cast<float>(strength <= 50 ? 6 + 0.12 * strength : 12 + 0.24 * (strength - 50));
    // The whole part of `scale`; only at long steps can rounding take one off.
    radius_ = static_cast<int>(scale / static_cast<float>(step_) * static_cast<float>(step_));
    // Comes after radius_ is set, because the radius sizes the table.
    fillDistanceTable(memory, scale,
                      static_cast<float>(0.01 * std::clamp(tuning.floorPercent, 0, 100)));
    fillDifferenceTable(0.027f * std::min(0.01f * static_cast<float>(strength), 1.f));
  }

  int step() const { return step_; }
  int radius() const { return radius_; }

  // 0 to 255, for a tap at `offset` that differs by so much in luma and in either chroma.
  int weight(int offset, float factor, u8 luma, u8 first, u8 second) const {
    // Chroma differences are doubled before the lookup, so with the squares in the table they cost
    // four times as much as equal luma differences.
    const float loss = (byDifference_[luma] + byDifference_[2 * first]) + byDifference_[2 * second];
    // The loss is 0 or negative, so an equal tap weighs 255 at every distance. At strength 100, a
    // luma difference of 10 alone loses about 2.11: at offset 24 nearness is 0.578, index 147 and
    // weight 49, but at offset 4 the weight is 246.
    const float nearness = byDistance_[std::abs(offset)] * (factor * loss) + 1;
    return kCube[truncateTo<u8>(255.0 * nearness + 0.5)];
  }

 private:
  void fillDistanceTable(MemoryManager* memory, float scale, float floor) {
    const double least = floor * floor;
    const double perSquare = 1 / (scale * scale);
    byDistance_ = Buffer<float>(memory, radius_ + 1);
    for (int i = 0; i <= radius_; ++i) {
      // Grows with the square of the offset, from 0.2 x least at the pixel to about 0.2 at the
      // radius.
      byDistance_[i] = static_cast<float>(0.2 * (least + (1 - least) * i * i * perSquare));
    }
  }

  void fillDifferenceTable(float range) {
    const float falloff = -1 / (range * range);
    for (std::size_t i = 0; i < byDifference_.size(); ++i) {
      const float difference = static_cast<float>(static_cast<double>(i) / 255);
      byDifference_[i] = falloff * (difference * difference);
    }
  }

  int step_;
  int radius_;
  Buffer<float> byDistance_;
  // Reaches 510 because a chroma difference of 255 is looked up at twice its value.
  std::array<float, 2 * 255 + 1> byDifference_;
};

// Filters the pairs along `direction`, which is one step across or down.
void filterAlong(const Taps& taps, Point<int> direction, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                 Plane<u8> dst) {
  const int length = direction.x ? luma.width : luma.height;
  const auto filterPixel = [&](Point<int> pixel) {
    const u8* own = &pairs.at(2 * pixel.x, pixel.y);
    const float factor = centreFactor(pixel, luma.size());
    const int position = direction.x ? pixel.x : pixel.y;
    const int last = std::min(taps.radius(), length - 1 - position);
    // The pixel's own weight is counted up front, so the total is never 0 and the loop skips
    // offset 0.
    int total = kOwnWeight;
    int sums[] = {kOwnWeight * own[0], kOwnWeight * own[1]};
    // Taps are clipped to the plane, and counting starts at the clipped end. At position 5 with
    // radius 24 and step 4 the offsets are -5, -1, 3, 7 and so on.
    for (int offset = -std::min(taps.radius(), position); offset <= last; offset += taps.step()) {
      if (offset == 0) continue;
      const Point<int> tap = pixel + direction * offset;
      const u8* other = &pairs.at(2 * tap.x, tap.y);
      const int weight = taps.weight(
          offset, factor, absoluteDifference(luma.at(pixel.x, pixel.y), luma.at(tap.x, tap.y)),
          absoluteDifference(own[0], other[0]), absoluteDifference(own[1], other[1]));
      total += weight;
      for (const int c : {0, 1}) sums[c] += weight * other[c];
    }
    for (const int c : {0, 1}) {
      dst.at(2 * pixel.x + c, pixel.y) = static_cast<u8>((sums[c] + total / 2) / total);
    }
  };
  forRows({0, luma.height}, [&](int y) {
    for (int x = 0; x < luma.width; ++x) filterPixel({x, y});
  });
}

}  // namespace

void QuarterDownscale(const ImageRecord& src, Plane<u8> luma, Plane<u8> pairs) {
  forBands({0, luma.height},
           [&](Range rows) { binomialRows<5, 4>(lumaOf(src), luma, rows, kRepeatedBorders); });
  PyramidReduceLevel(chromaOf(src), pairs, 2);
}

void ChromaQuarterFilter(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                         Plane<u8> dst, ChromaQuarterTuning tuning) {
  // Each pass reads neighbours that must still be unfiltered along its direction, so it cannot
  // write over its input. The plane between them is what lets `dst` be `pairs`.
  OwnedPlane<u8> halfway(memory, pairs.size());
  const Taps taps(memory, tuning);
  filterAlong(taps, {1, 0}, luma, pairs, halfway);
  filterAlong(taps, {0, 1}, luma, halfway, dst);
}

Result ChromaDenoiseQuarter(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                            int strength) {
  const Size quarter = quarterOf(sizeOf(src));
  if (Rect::of(quarter).empty() || sizeOf(dst) != sizeOf(src)) return kInvalidArgument;

  OwnedPlane<u8> luma(memory, quarter);
  OwnedPlane<u8> pairs(memory, {2 * quarter.width, quarter.height});
  QuarterDownscale(src, luma, pairs);
  // Strength 60 gives a floor of 25 - 15 = 10 percent and a step of 120 / 25 + 1 = 5, held at 4.
  ChromaQuarterFilter(memory, luma, pairs, pairs, ChromaQuarterTuning::forStrength(strength));
  ChromaUpsample2xParallel(pairs, chromaOf(dst));
  return kOk;
}

}  // namespace lowlux::gloaming
