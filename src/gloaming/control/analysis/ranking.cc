/*
 * Chooses the frames to merge by sorting twice: by score, to cut the list to the cap, then by
 * index, to restore the frames' order.
 */
#include "gloaming/control/analysis/ranking.h"

#include <algorithm>

#include "base/numbers.h"

namespace lowlux::gloaming {
namespace {

constexpr float kLeastShareOfReference = 0.85f;

struct FrameRank {
  int index;
  int score;
};

bool FrameRankByIndex(FrameRank a, FrameRank b) { return a.index < b.index; }
// Ties go to the lower index, so the cut at the cap is well defined.
bool FrameRankByScore(FrameRank a, FrameRank b) {
  return a.score != b.score ? a.score > b.score : FrameRankByIndex(a, b);
}

}  // namespace

std::vector<int> rankFrames(std::span<const int> scores, int refIndex, int cap) {
  const int least = truncateTo<int>(static_cast<float>(scores[refIndex]) * kLeastShareOfReference);
  std::vector<FrameRank> ranks;
  for (int i = 0; i < std::ssize(scores); ++i) {
    if (i != refIndex && scores[i] >= least) ranks.push_back({i, scores[i]});
  }
  std::ranges::sort(ranks, FrameRankByScore);
  // One place is left for the reference, which joins after the cut and so cannot be dropped. A cap
  // of 4 keeps three others.
  if (cap > 1 && std::ssize(ranks) >= cap) ranks.resize(cap - 1);
  ranks.push_back({refIndex, scores[refIndex]});
  std::ranges::sort(ranks, FrameRankByIndex);

  std::vector<int> kept;
  for (const FrameRank& rank : ranks) kept.push_back(rank.index);
  return kept;
}

}  // namespace lowlux::gloaming
