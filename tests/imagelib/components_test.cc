/*
 * Checks component labelling on small drawn pictures and against a recursive flood fill on random
 * masks. Labels are numbered in the order in which components are met, rows from the top and each
 * row from right to left. The flood fill loop has to scan the same way, or equal components would
 * carry different numbers.
 */
#include "imagelib/masks/components.h"

#include <string_view>

#include "support/planes.h"

namespace lowlux::wicken {
namespace {

using namespace test;

// A digit for each sample; a dot is 0.
using Picture = std::vector<std::string_view>;

// The first row sets the width, so there must be at least one row and none may be shorter than it.
OwnedPlane<u8> planeOf(const Picture& rows) {
  return drawPlane<u8>({int(rows[0].size()), int(rows.size())},
                       [&](int x, int y) { return rows[y][x] == '.' ? 0 : rows[y][x] - '0'; });
}

TEST(Components, LabelsSmallPictures) {
  // Without relabelling, labels count down from maximumCount - 1, and the left arm of the U keeps
  // its 7 although it joins 9. A maximumCount of 3 yields two labels: the third run met stays 0,
  // even where a labelled run touches it below. 32769 labels nothing.
  const struct {
    const char* name;
    ComponentParams params;
    Picture mask, labels;
  } cases[] = {
      {"nothing", {.value = 7}, {"1.2"}, {"..."}},
      {"corners part", {.value = 1}, {"1.1", ".1."}, {"2.1", ".3."}},
      {"corners join", {1, Connectivity::kEight}, {"1.1", ".1."}, {"1.1", ".1."}},
      {"zeros", {.value = 0}, {".1.", ".11"}, {"2.1", "2.."}},
      {"a U", {.value = 1}, {"1.1.1", "1...1", "11111"}, {"1.2.1", "1...1", "11111"}},
      {"provisional",
       {.value = 1, .maximumCount = 10, .relabel = false},
       {"1.1.1", "1...1", "11111"},
       {"7.8.9", "7...9", "99999"}},
      {"labels run out", {.value = 1, .maximumCount = 3}, {"1.1.1", "111.."}, {"..2.1", "222.."}},
      {"too many labels", {.value = 1, .maximumCount = 32769}, {"1"}, {"."}},
  };
  for (const auto& [name, params, mask, labels] : cases) {
    EXPECT_TRUE(
        samePlanes(componentsLabel(nullptr, planeOf(mask).view(), params).labels, planeOf(labels)))
        << name;
  }
}

void flood(ConstPlane<u8> mask, int x, int y, int diagonal, int number, ComponentSet& set) {
  // The label plane doubles as the visited mark, which ends the recursion.
  if (!Rect{x, y, x + 1, y + 1}.liesIn(mask.size()) || !mask.at(x, y) || set.labels.at(x, y))
    return;
  set.labels.at(x, y) = number;
  // A new record starts with an empty box, as right and bottom are exclusive. Its top is final at
  // once, because the caller scans from the top row down.
  if (std::ssize(set.records) < number) set.records.push_back({0, {x, y, x, y}});
  auto& [area, box] = set.records.back();
  ++area;
  box = {std::min(box.left, x), box.top, std::max(box.right, x + 1), std::max(box.bottom, y + 1)};
  for (int dy = -1; dy <= 1; ++dy) {
    for (int dx = -1; dx <= 1; ++dx) {
      if (diagonal || dx * dy == 0) flood(mask, x + dx, y + dy, diagonal, number, set);
    }
  }
}

TEST(Components, AgreeWithFloodFillOnTangledMasks) {
  for (u32 seed = 0; seed < 6; ++seed) {
    const bool diagonal = seed % 2;
    const auto mask = randomPlane<u8>({41, 33}, 0, 1, seed);
    ComponentSet expected{{}, {nullptr, mask.size(), 0}};
    for (int y = 0; y < mask.height; ++y) {
      for (int x = mask.width - 1; x >= 0; --x) {
        flood(mask, x, y, diagonal, expected.records.size() + 1, expected);
      }
    }
    const ComponentSet found =
        componentsLabel(nullptr, mask, {1, diagonal ? Connectivity::kEight : Connectivity::kFour});
    EXPECT_TRUE(samePlanes(found.labels, expected.labels));
    EXPECT_EQ(found.records, expected.records);
  }
}

}  // namespace
}  // namespace lowlux::wicken
