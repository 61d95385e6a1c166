#include "imagelib/masks/components.h"

#include <span>

#include "base/log.h"

namespace lowlux::wicken {
namespace {

void absorb(Component& whole, const Component& piece) {
  const Rect a = whole.bounds, b = piece.bounds;
  whole.area += piece.area;
  whole.bounds = {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
                  std::max(a.bottom, b.bottom)};
}

// The provisional labels as a union-find forest. Links point to higher labels, which are older.
class LabelTable {
 public:
  explicit LabelTable(int maximumCount) : entries_(maximumCount), newest_(maximumCount) {}

  // The label for a run that touches the labels `above`, which are thereby joined; 0 for none.
  int addRun(const Component& run, std::span<const i16> above) {
    if (above.empty()) {
      if (newest_ == 1) return 0;
      entries_[--newest_].runs = run;
      return newest_;
    }
    const int label = above.size() == 1 ? above.front() : join(above);
    absorb(entries_[label].runs, run);
    return label;
  }

  // Makes a record of each tree, and returns the component number of every label.
  std::vector<i16> componentsMerge(std::vector<Component>& records) const {
    std::vector<i16> numbers(entries_.size());
    for (int label = static_cast<int>(entries_.size()) - 1; label >= newest_; --label) {
      const Entry& entry = entries_[label];
      if (entry.link == 0) {
        records.push_back(entry.runs);
        numbers[label] = static_cast<i16>(records.size());
      } else {
        numbers[label] = numbers[entry.link];
        absorb(records[numbers[label] - 1], entry.runs);
      }
    }
    return numbers;
  }

 private:
  struct Entry {
    int link = 0;  // 0 for a root
    Component runs;
  };

  int join(std::span<const i16> labels) {
    int root = 0;
    for (int label : labels) {
      while (entries_[label].link != 0) label = entries_[label].link;
      root = std::max(root, label);
    }
    for (int label : labels) {
      while (label != 0 && label != root) label = std::exchange(entries_[label].link, root);
    }
    return root;
  }

  std::vector<Entry> entries_;
  int newest_;
};

// The last run of `value` that ends at or before `end`; empty when there is none.
Range lastRun(const u8* row, int end, u8 value) {
  while (end > 0 && row[end - 1] != value) --end;
  int begin = end;
  while (begin > 0 && row[begin - 1] == value) --begin;
  return {begin, end};
}

// One label for each labelled run that has samples in the window.
void collectLabels(const i16* row, Range window, std::vector<i16>& found) {
  i16 previous = 0;
  for (int x = window.begin; x < window.end; previous = row[x++]) {
    if (row[x] != previous && previous == 0) found.push_back(row[x]);
  }
}

void labelRuns(ConstPlane<u8> mask, const ComponentParams& params, LabelTable& table,
               Plane<i16> labels) {
  const int diagonal = params.connectivity == Connectivity::kEight ? 1 : 0;
  std::vector<i16> above;
  for (int y = 0; y < mask.height; ++y) {
    for (Range run = lastRun(mask.row(y), mask.width, params.value); run.size() > 0;
         run = lastRun(mask.row(y), run.begin, params.value)) {
      const Range window{std::max(run.begin - diagonal, 0),
                         std::min(run.end + diagonal, mask.width)};
      above.clear();
      if (y > 0) collectLabels(labels.row(y - 1), window, above);
      const int label = table.addRun({run.size(), {run.begin, y, run.end, y + 1}}, above);
      std::fill_n(labels.row(y) + run.begin, run.size(), static_cast<i16>(label));
    }
  }
}

}  // namespace

ComponentSet componentsLabel(MemoryManager* memory, ConstPlane<u8> mask,
                             const ComponentParams& params) {
  ComponentSet set{{}, {memory, mask.size(), 0}};
  if (!WK_Assert(params.maximumCount >= 1 && params.maximumCount <= 32768)) return set;

  LabelTable table(params.maximumCount);
  labelRuns(mask, params, table, set.labels);
  const std::vector<i16> numbers = table.componentsMerge(set.records);
  if (params.relabel) forEachSample([&](i16& label) { label = numbers[label]; }, set.labels);
  return set;
}

}  // namespace lowlux::wicken
