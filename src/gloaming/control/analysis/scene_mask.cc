/*
 * Marks the dark or bright region of a grey image, or reports none by returning an empty plane.
 * One histogram serves both the test for flatness and the choice of the threshold. The mask is
 * then built in parts and dropped again if it is too thin in every cell of a 3 x 3 grid.
 */
#include "gloaming/control/analysis/scene_mask.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "base/map_in_parts.h"
#include "kernels/histogram.h"

namespace lowlux::gloaming {
namespace {

constexpr double kTailShare = 0.01;
constexpr int kFlatSpread = 9;
constexpr double kLeastShareOfCell = 0.3;

// How many bins, from the first on, hold no more than `tail` pixels together.
int binsOfTail(std::ranges::range auto bins, i64 tail) {
  // With a tail of 8, bins of 3, 4 and 10 pixels leave 5, then 1, then less than 0, so two bins
  // pass.
  int passed = 0;
  for (const u32 count : bins) {
    if ((tail -= count) < 0) break;
    ++passed;
  }
  return passed;
}

// The distance between the darkest and the brightest value once 1 % of the pixels is cut from each
// end, so that a few stray pixels cannot make a flat image look varied. An image of one value
// gives 0.
int spreadOf(const ByteHistogram& histogram, i64 pixels) {
  const i64 tail = truncateTo<i64>(static_cast<double>(pixels) * kTailShare);
  return 255 - binsOfTail(histogram | std::views::reverse, tail) - binsOfTail(histogram, tail);
}

struct PixelClass {
  float share = 0;
  float moment = 0;

  PixelClass(const ByteHistogram& histogram, Range values, i64 pixels) {
    for (int value = values.begin; value < values.end; ++value) {
      const float p = static_cast<float>(histogram[value]) / static_cast<float>(pixels);
      share += p;
      moment += static_cast<float>(value) * p;
    }
  }

  double varianceAbout(float overallMean) const {
    // The small term keeps a class without pixels from dividing 0 by 0; its share of 0 then makes
    // the result 0.
    const double distance = double{moment / (share + 1.0e-7f)} - overallMean;
    return distance * distance * share;
  }
};

int otsuThreshold(const ByteHistogram& histogram, i64 pixels) {
  std::array<float, 256> separation;
  for (int t = 0; t < 256; ++t) {
    // Value t itself counts as dark. Where several thresholds separate equally well, max_element
    // returns the lowest.
    const PixelClass dark(histogram, {0, t + 1}, pixels), bright(histogram, {t + 1, 256}, pixels);
    const float mean = dark.moment + bright.moment;
    separation[t] = static_cast<float>(dark.varianceAbout(mean) + bright.varianceAbout(mean));
  }
  return static_cast<int>(std::ranges::max_element(separation) - separation.begin());
}

bool fillsSomeNinth(ConstPlane<u8> mask) {
  // Rounded up, so there are at most three cells a side. A width of 10 gives columns of 4, 4 and
  // 2; the narrow one is still held to 30 % of a full cell.
  const Size cell{ceilDiv(mask.width, 3), ceilDiv(mask.height, 3)};
  for (int y = 0; y < mask.height; y += cell.height) {
    for (int x = 0; x < mask.width; x += cell.width) {
      int marked = 0;
      forEachSample([&](u8 value) { marked += value != 0; },
                    mask.crop(clippedTo(Rect::at({x, y}, cell), mask.size())));
      if (marked > kLeastShareOfCell * cell.width * cell.height) return true;
    }
  }
  return false;
}

}  // namespace

OwnedPlane<u8> findSceneMask(MemoryManager* memory, ConstPlane<u8> image, int polarity) {
  if (image.empty()) return {};
  const ByteHistogram histogram = histogramOf(image);
  const i64 pixels = image.size().area();
  // Comes before the threshold, since Otsu's method finds one even in an image that holds nothing
  // but slight noise.
  if (spreadOf(histogram, pixels) <= kFlatSpread) return {};

  const u8 threshold = polarity == 0 ? 0 : static_cast<u8>(otsuThreshold(histogram, pixels));
  const auto marked = [threshold, marksDark = polarity == 1](u8 value) {
    return (marksDark ? value < threshold : value > threshold) ? 255 : 0;
  };
  OwnedPlane<u8> mask(memory, image.size());
  mapInParts(mask.view(), marked, image);
  if (!fillsSomeNinth(mask)) return {};
  return mask;
}

}  // namespace lowlux::gloaming
