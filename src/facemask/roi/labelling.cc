#include "facemask/roi/labelling.h"

#include "facemask/raster/components.h"

namespace lowlux::facemask {
namespace {

constexpr i16 kFlag = MaskLabelEntry::kTouchesBorder;
constexpr int kNoEntry = kFlag;  // above every index

// An entry that was merged holds the complement of its successor's code.
int rootOf(std::span<const MaskLabelEntry> table, int entry) {
  while (table[entry].code < 0) entry = ~table[entry].code & ~kFlag;
  return entry;
}

void absorb(MaskLabelEntry& root, MaskLabelEntry& other) {
  root.code |= other.code & kFlag;
  root.count += other.count;
  other.code = static_cast<i16>(~root.code);
}

}  // namespace

u64 MaskUnionFindJoin(std::span<u64> parents, u64 a, u64 b) {
  const auto topOf = [&](u64 entry) {
    while (parents[entry] < entry) entry = parents[entry];
    return entry;
  };
  const u64 root = std::min(topOf(a), topOf(b));
  for (u64 entry : {b, a}) {
    while (parents[entry] < entry) entry = std::exchange(parents[entry], root);
    parents[entry] = root;
  }
  return root;
}

FaceMaskStatus MaskRoiPlaneLabel(MemoryManager* memory, const MaskRoiPlane& plane, u8 background,
                                 Plane<i32> labels, Buffer<MaskLabelBox>& boxes) {
  if (!plane.data || !labels.data) return FaceMaskErrNoPixels;
  if (labels.size() != plane.roi.size()) return FaceMaskErrPlaneSize;
  const i64 capacity = std::max<i64>(labels.size().area() / 32, 1000);
  const auto components =
      labelRegions<u8>(memory, plane.crop(plane.roi), background, labels, capacity);
  if (!components) return FaceMaskErrExhausted;
  boxes = {};
  if (components->size() == 0) return FaceMaskOk;
  boxes = Buffer<MaskLabelBox>(memory, components->size());
  std::ranges::transform(*components, boxes.begin(), [&](const MaskComponent& component) {
    const Rect& box = component.box;
    return MaskLabelBox{Rect::at({plane.roi.left + box.left, plane.roi.top + box.top}, box.size()),
                        0};
  });
  forEachPixel(labels.size(), [&](MaskPoint pixel) {
    if (at(labels, pixel) != 0) ++boxes[at(labels, pixel) - 1].count;
  });
  return FaceMaskOk;
}

void MaskPlaneLabel16(ConstMask plane, PixelMatch match, Plane<i16> labels,
                      std::span<MaskLabelEntry> table) {
  const auto capacity = std::min<i64>(std::ssize(table), kNoEntry);
  const auto rootAt = [&](int x, int y) {
    return x >= 0 && y >= 0 && labels.at(x, y) != 0 ? rootOf(table, labels.at(x, y) - 1) : kNoEntry;
  };
  int used = 0;
  fillPlane(labels, 0);
  forEachPixel(plane.size(), [&](MaskPoint pixel) {
    if (!match(at(plane, pixel))) return;
    const int left = rootAt(pixel.x - 1, pixel.y);
    const int above = rootAt(pixel.x, pixel.y - 1);
    int root = std::min(left, above);
    if (root == kNoEntry) {
      if (used == capacity) return;
      root = used++;
      table[root] = {0, static_cast<i16>(root)};
    } else if (const int other = std::max(left, above); other != root && other != kNoEntry) {
      absorb(table[root], table[other]);
    }
    if (!contains(interiorOf(plane.size(), 1), pixel)) table[root].code |= kFlag;
    ++table[root].count;
    at(labels, pixel) = static_cast<i16>(root + 1);
  });
  // From the back, so that every chain is still whole when it is followed.
  for (int entry = used - 1; entry >= 0; --entry) table[entry] = table[rootOf(table, entry)];
}

}  // namespace lowlux::facemask
