#include "facemask/raster/components.h"

namespace lowlux::facemask {
namespace {

constexpr std::array<MaskPoint, 4> kEarlierNeighbours{{{-1, -1}, {0, -1}, {1, -1}, {-1, 0}}};

i64 usualCapacity(Size size) { return std::max<i64>(size.area() / 32, 1024); }

i32 rootOf(std::span<const MaskComponent> table, i32 label) {
  while (table[label].label < label) label = table[label].label;
  return label;
}

// Returns how many labels it started; the roots' boxes are complete.
template <typename Sample>
std::optional<i32> giveProvisionalLabels(ConstPlane<Sample> source, Sample background,
                                         Plane<i32> labels, std::span<MaskComponent> table) {
  i32 started = 0;
  for (int y = 1; y < source.height; ++y) {
    for (int x = 1; x < source.width; ++x) {
      if (source.at(x, y) == background) continue;
      i32 label = 0;
      for (const MaskPoint step : kEarlierNeighbours) {
        const i32 other = x + step.x < source.width ? labels.at(x + step.x, y + step.y) : 0;
        if (other != 0 && other != label)
          label = MaskLabelMerge(table, label ? label : other, other);
      }
      if (label == 0) {
        label = ++started;
        if (started + 1 >= std::ssize(table)) return std::nullopt;
        table[label] = {.label = label, .box = boxAt({x, y})};
      }
      table[label].box = widened(table[label].box, {x, y});
      labels.at(x, y) = label;
    }
  }
  return started;
}

// Replaces each entry's parent by its component's number, and returns the components.
Buffer<MaskComponent> numberRoots(MemoryManager* memory, std::span<MaskComponent> table) {
  const auto labelCount = static_cast<i32>(table.size());
  i32 count = 0;
  for (i32 label = 1; label < labelCount; ++label) count += table[label].label == label;
  if (count == 0) return {};
  Buffer<MaskComponent> components(memory, count);
  for (i32 label = 1, number = 0; label < labelCount; ++label) {
    MaskComponent& entry = table[label];
    const bool isRoot = entry.label == label;
    entry.label = isRoot ? ++number : table[entry.label].label;
    if (isRoot) components[number - 1] = entry;
  }
  return components;
}

template <typename Label, typename Visit>
void forEachInnerPixel(Plane<Label> labels, const MaskComponent& component, Visit visit) {
  forEachPixel(exclusive(component.box).intersected(interiorOf(labels.size(), 1)),
               [&](MaskPoint pixel) {
                 if (at(labels, pixel) == component.label) visit(pixel);
               });
}

void measure(Plane<i32> labels, MaskComponent& component) {
  MeanPosition mean;
  forEachInnerPixel(labels, component, [&](MaskPoint pixel) { mean.add(pixel); });
  component.area = static_cast<i32>(mean.count);
  component.centre = mean.value();
}

void centreBySharesOf(Plane<i32> labels, MaskComponent& component) {
  Point<float> sum;
  const double area = component.area;
  forEachInnerPixel(labels, component, [&](MaskPoint pixel) {
    sum = {static_cast<float>(sum.x + pixel.x / area), static_cast<float>(sum.y + pixel.y / area)};
  });
  component.centre = {truncateTo<i32>(sum.x), truncateTo<i32>(sum.y)};
}

// The components, or none and no labels when there are too many.
template <typename Sample>
Buffer<MaskComponent> componentsOf(MemoryManager* memory, ConstPlane<Sample> source,
                                   Sample background, Plane<i32> labels) {
  auto components = labelRegions(memory, source, background, labels, usualCapacity(source.size()));
  if (!components) {
    fillPlane(labels, 0);
    return {};
  }
  if constexpr (std::is_same_v<Sample, i64>) {
    for (MaskComponent& component : *components) centreBySharesOf(labels, component);
  }
  return std::move(*components);
}

template <typename Sample, typename MayFill>
void fillHoles(MemoryManager* memory, Plane<Sample> mask, int fillValue, MayFill mayFill) {
  OwnedPlane<i32> labels(memory, mask.size());
  const Rect inner = interiorOf(mask.size(), 2);
  const auto background = static_cast<Sample>(kFace - fillValue);
  for (const MaskComponent& hole : componentsOf<Sample>(memory, mask, background, labels)) {
    if (exclusive(hole.box).intersected(inner) != exclusive(hole.box)) continue;
    forEachInnerPixel(labels.view(), hole, [&](MaskPoint pixel) {
      if (mayFill(pixel)) at(mask, pixel) = kFace;
    });
  }
}

const MaskComponent* bestOf(std::span<const MaskComponent> components, MaskPoint target,
                            Size size) {
  constexpr float kMuchLarger = 1.8f;
  constexpr float kSimilar = 0.8f;
  const MaskComponent* best = nullptr;
  i64 bestDistance = square(size.width) + square(size.height);
  for (const MaskComponent& component : components) {
    const auto ratio = static_cast<float>(component.area / (best ? double(best->area) : 1.0));
    const i64 distance = squaredLength(component.centre - target);
    if (ratio >= kMuchLarger || (ratio > kSimilar && distance < bestDistance)) {
      best = &component;
      bestDistance = distance;
    }
  }
  return best;
}

template <typename Sample>
i64 keepBest(MemoryManager* memory, Plane<Sample> mask, Sample background, const Rect& rect,
             Rect& box, Sample rest) {
  OwnedPlane<i32> labels(memory, mask.size());
  const Buffer<MaskComponent> components = componentsOf<Sample>(memory, mask, background, labels);
  const MaskComponent* best = bestOf(components, centreOf(rect), mask.size());
  if (!best) return 0;
  box = best->box;
  i64 kept = 0;
  const auto keep = [&](i32 label, Sample& value) {
    kept += label == best->label;
    value = label == best->label ? kFace : rest;
  };
  forEachSample(keep, labels.view(), mask);
  return kept;
}

}  // namespace

void MaskLabelSetRoot(std::span<MaskComponent> table, i32 label, i32 root) {
  while (table[label].label < label) label = std::exchange(table[label].label, root);
  table[label].label = root;
  const Rect box = table[label].box;
  table[root].box = widened(widened(table[root].box, {box.left, box.top}), {box.right, box.bottom});
}

i32 MaskLabelMerge(std::span<MaskComponent> table, i32 a, i32 b) {
  const i32 root = std::min(rootOf(table, a), rootOf(table, b));
  if (a != b) MaskLabelSetRoot(table, b, root);
  MaskLabelSetRoot(table, a, root);
  return root;
}

template <typename Sample>
std::optional<Buffer<MaskComponent>> labelRegions(MemoryManager* memory, ConstPlane<Sample> source,
                                                  Sample background, Plane<i32> labels,
                                                  i64 capacity) {
  Buffer<MaskComponent> table(memory, capacity);
  table[0] = {};
  fillPlane(labels, 0);
  const std::optional<i32> started = giveProvisionalLabels(source, background, labels, table);
  if (!started) return std::nullopt;
  Buffer<MaskComponent> components = numberRoots(memory, std::span(table).first(*started + 1));
  forEachSample([&](i32& label) { label = table[label].label; }, labels);
  for (MaskComponent& component : components) measure(labels, component);
  return components;
}

template <typename Sample, typename Label>
Buffer<MaskComponent> MaskComponentLabels(MemoryManager* memory, ConstPlane<Sample> source,
                                          Sample background, Plane<Label> labels) {
  OwnedPlane<i32> numbers(memory, source.size());
  Buffer<MaskComponent> components = componentsOf(memory, source, background, numbers);
  mapSamples(
      labels, [=](i32 number) { return number != 0 ? number : background; }, numbers.view());
  return components;
}

Buffer<MaskComponent> MaskComponentLabels64(MemoryManager* memory, ConstPlane<i64> source,
                                            i64 background, Plane<i64> labels) {
  return MaskComponentLabels(memory, source, background, labels);
}

Pieces::Pieces(MemoryManager* memory, ConstMask mask)
    : labels(memory, mask.size()), list(componentsOf<u8>(memory, mask, 0, labels)) {}

i64 Pieces::pixelsIn(const MaskComponent& piece, const Rect& rect) const {
  i64 count = 0;
  forEachPixel(clippedTo(rect, labels.size()),
               [&](MaskPoint pixel) { count += at(labels, pixel) == piece.label; });
  return count;
}

template <typename Sample>
void MaskFillHoles(MemoryManager* memory, Plane<Sample> mask, int fillValue) {
  fillHoles(memory, mask, fillValue, [](MaskPoint) { return true; });
}

template <typename Sample>
void MaskFillHolesGuided(MemoryManager* memory, Plane<Sample> mask, int fillValue,
                         ConstMask guide) {
  fillHoles(memory, mask, fillValue, [=](MaskPoint pixel) { return at(guide, pixel) == kFace; });
}

i64 MaskKeepBestComponent(MemoryManager* memory, Plane<i32> mask, i32 background, const Rect& rect,
                          Rect& box) {
  return keepBest<i32>(memory, mask, background, rect, box, 0);
}

i64 MaskKeepBestComponent64(MemoryManager* memory, Plane<i64> mask, i64 background,
                            const Rect& rect, Rect& box) {
  return keepBest<i64>(memory, mask, background, rect, box, 64);
}

template std::optional<Buffer<MaskComponent>> labelRegions(MemoryManager*, ConstMask, u8,
                                                           Plane<i32>, i64);
template Buffer<MaskComponent> MaskComponentLabels(MemoryManager*, ConstMask, u8, Plane<i32>);
template Buffer<MaskComponent> MaskComponentLabels(MemoryManager*, ConstPlane<i32>, i32,
                                                   Plane<i32>);
template void MaskFillHoles(MemoryManager*, Plane<u8>, int);
template void MaskFillHoles(MemoryManager*, Plane<i32>, int);
template void MaskFillHolesGuided(MemoryManager*, Plane<u8>, int, ConstMask);
template void MaskFillHolesGuided(MemoryManager*, Plane<i32>, int, ConstMask);

}  // namespace lowlux::facemask
