/*
 * Scores frames by their strongest gradients and picks the sharpest as the reference. A frame's
 * middle is thinned to a quarter of each side, its gradients go into a histogram, and the top bins
 * are summed. Since the score is a sum and not a mean, it grows with the frame's size, so only
 * frames of one size compare fairly.
 */
#include "gloaming/control/analysis/frame_scores.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/owned_plane.h"
#include "base/parallel.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

constexpr Size kLargestCrop{2560, 1920};
constexpr float kStrongestShare = 0.05f;

using GradientHistogram = std::array<int, 256>;

// Both ends are multiples of 4, so each thumbnail pixel has its four columns or rows in full. A
// length of 2570 with a limit of 2560 starts at 5, rounded down to 4, and gives 4 to 2564.
Range middleOf(int length, int longest) {
  const int kept = std::min(length, longest);
  const int begin = roundDown((length - kept) / 2, 4);
  return {begin, roundDown(begin + kept, 4)};
}

template <typename T>
GradientHistogram thumbnailGradients(MemoryManager* memory, ConstPlane<T> luma) {
  const Range columns = middleOf(luma.width, kLargestCrop.width);
  const Range rows = middleOf(luma.height, kLargestCrop.height);
  OwnedPlane<int> lastRows(memory, {columns.size() / 4, 2});
  GradientHistogram histogram{};
  for (int y = 0; y < rows.size() / 4; ++y) {
    const T* upper = luma.row(rows.begin + 4 * y) + columns.begin;
    const T* lower = upper + 2 * luma.pitch;
    // Two rows are enough: they swap roles at each step, so the one just written becomes the one
    // above.
    int* row = lastRows.row(y % 2);
    const int* above = lastRows.row(1 - y % 2);
    for (int x = 0; x < lastRows.width; ++x) {
      row[x] = (upper[4 * x] + upper[4 * x + 2] + lower[4 * x] + lower[4 * x + 2] + 2) >> 2;
      // The pixel is stored before this test, as its right and lower neighbours still need it.
      if (x == 0 || y == 0) continue;
      const int gradient = std::abs(row[x] - row[x - 1]) + std::abs(row[x] - above[x]);
      // Two differences of up to 255 in 8-bit units add up to 510, which the extra shift by one
      // brings to 255, the last bin.
      ++histogram[std::min(gradient >> (Depth<T>::kExtraBits + 1), 255)];
    }
  }
  return histogram;
}

// Of 1000 gradients 50 are wanted. With 30 in bin 200 and 40 in bin 100 below it, the score is 30
// * 200 + 20 * 100 = 8000.
int sumOfStrongest(const GradientHistogram& histogram) {
  int total = 0;
  for (const int count : histogram) total += count;
  int wanted = truncateTo<int>(static_cast<float>(total) * kStrongestShare + 0.5f);
  int score = 0;
  for (int bin = 255; bin > 0; --bin) {
    const int taken = std::min(wanted, histogram[bin]);
    score += taken * bin;
    wanted -= taken;
  }
  return score;
}

}  // namespace

int ScoreFrameSharpness8(MemoryManager* memory, ConstPlane<u8> luma) {
  return sumOfStrongest(thumbnailGradients<u8>(memory, luma));
}

int ScoreFrameSharpness10(MemoryManager* memory, ConstPlane<u16> luma) {
  return sumOfStrongest(thumbnailGradients<u16>(memory, luma));
}

void ScoreFrameRange(MemoryManager* memory, GloamingFrameList frames, Range range,
                     std::span<int> scores) {
  for (int i = range.begin; i < range.end; ++i) {
    scores[i] = isP010(frames[i].u32Format)
                    ? ScoreFrameSharpness10(memory, planeOf<u16>(frames[i], 0))
                    : ScoreFrameSharpness8(memory, lumaOf(frames[i]));
  }
}

int AnalyzeInputFrames(MemoryManager* memory, GloamingFrameList frames, std::span<const bool> inUse,
                       std::span<const bool> refFlags, std::span<int> scores) {
  const int count = static_cast<int>(frames.size());
  // Scores are stored by frame index, so no two parts write the same element.
  runParts(count, [&](int i) { ScoreFrameRange(memory, frames, {i, i + 1}, scores); });
  const auto candidates = std::ranges::count(refFlags.first(count), true) > 0 ? refFlags : inUse;
  int best = -1;
  for (int i = 0; i < count; ++i) {
    // A strict comparison keeps the earlier frame on a tie. With no candidate at all, frame 0 is
    // returned.
    if (candidates[i] && (best < 0 || scores[i] > scores[best])) best = i;
  }
  return std::max(best, 0);
}

}  // namespace lowlux::gloaming
