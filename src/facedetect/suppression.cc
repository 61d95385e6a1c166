#include "facedetect/suppression.h"

#include <algorithm>

namespace lowlux::facedetect {
namespace {

constexpr float kMixedSourceOverlap = 0.3f;

float overlapOf(const FaceBox& a, const FaceBox& b) {
  const float shared = sharedArea(a, b);
  if (shared == 0) return 0;
  return std::max(intersectionOverUnion(a, b), shared / std::min(a.area(), b.area()));
}

// Quicksort about the last entry, written out because its order of equal keys decides which of two
// faces survives. Only the smaller side recurses, which bounds the stack.
template <typename Key>
void sortDescending(std::span<FaceRecord> faces, Key key) {
  while (faces.size() > 1) {
    const float pivot = key(faces.back());
    std::size_t greater = 0;
    for (FaceRecord& face : faces) {
      if (key(face) > pivot) std::swap(faces[greater++], face);
    }
    std::swap(faces[greater], faces.back());
    std::span<FaceRecord> smaller = faces.first(greater);
    faces = faces.subspan(greater + 1);
    if (smaller.size() > faces.size()) std::swap(smaller, faces);
    sortDescending(smaller, key);
  }
}

bool hasSource(const FaceRecord& face) { return face.firstSource || face.secondSource; }

bool suppresses(const FaceRecord& a, const FaceRecord& b, float threshold) {
  if (!hasSource(a) || !hasSource(b)) return false;
  const bool alike = a.firstSource && b.firstSource;
  return overlapOf(a.box, b.box) > (alike ? threshold : kMixedSourceOverlap);
}

}  // namespace

void sortFaces(std::span<FaceRecord> faces, SortKey key) {
  if (key == SortKey::kScore) sortDescending(faces, [](auto& face) { return face.score; });
  if (key == SortKey::kArea) sortDescending(faces, [](auto& face) { return face.box.area(); });
}

void FaceNms(FaceList& faces, SortKey key, float threshold) {
  sortFaces(faces, key);
  FaceRecord* keptEnd = faces.begin();
  for (const FaceRecord& face : faces) {
    const auto hides = [&](const FaceRecord& kept) { return suppresses(kept, face, threshold); };
    if (face.isPresent() && std::none_of(faces.begin(), keptEnd, hides)) *keptEnd++ = face;
  }
  faces.keepFirst(static_cast<int>(keptEnd - faces.begin()));
}

bool FaceDropListHit(const FaceRecord& face, std::span<const FaceRect> rects) {
  return std::ranges::any_of(rects, [&](const FaceRect& rect) {
    return overlapOf(face.box, FaceBox::of(rect)) > kSameFaceOverlap;
  });
}

}  // namespace lowlux::facedetect
