#include "core/track/patch_descriptor.h"

#include <algorithm>
#include <bit>

#include "core/track/patch_descriptor_pattern.h"

namespace lowlux {
namespace {

constexpr int kBox = 7;
constexpr int kCentres = BoxComparison::kMaxOffset - BoxComparison::kMinOffset + 1;
constexpr int kSide = kCentres + kBox - 1;
constexpr int kReach = kBox / 2 - BoxComparison::kMinOffset;  // to the left and upwards

// Rows follow each other without a gap, so that each pass over a patch is a single loop.
using Patch = std::array<u8, kSide * kSide>;
using BoxSums = std::array<u16, kSide * kCentres>;

Patch patchAt(ConstPlane<u8> plane, int left, int top) {
  Patch patch;
  const bool inside = left >= 0 && left + kSide <= plane.width;
  for (int y = 0; y < kSide; ++y) {
    const u8* const row = plane.clampedRow(top + y);
    u8* const out = &patch[y * kSide];
    if (inside) {
      std::copy_n(row + left, kSide, out);
    } else {
      for (int x = 0; x < kSide; ++x) out[x] = row[std::clamp(left + x, 0, plane.width - 1)];
    }
  }
  return patch;
}

// Each box's sum stands at its top left sample; the last columns of a row mean nothing.
BoxSums boxSumsOf(const Patch& patch) {
  BoxSums boxes;
  std::array<u16, boxes.size() + kBox - 1> columns{};
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    u16 sum = 0;
    for (int k = 0; k < kBox; ++k) sum += patch[i + k * kSide];
    columns[i] = sum;
  }
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    u16 sum = 0;
    for (int k = 0; k < kBox; ++k) sum += columns[i + k];
    boxes[i] = sum;
  }
  return boxes;
}

}  // namespace

PatchDescriptor computePatchDescriptor(ConstPlane<u8> plane, int x, int y) {
  const BoxSums boxes = boxSumsOf(patchAt(plane, x - kReach, y - kReach));
  const u16* const centre = &boxes[-BoxComparison::kMinOffset * (kSide + 1)];
  PatchDescriptor descriptor;
  for (std::size_t byte = 0; byte < descriptor.size(); ++byte) {
    int bits = 0;
    for (int bit = 0; bit < 8; ++bit) {
      const auto [x1, y1, x2, y2] = kDescriptorPattern[8 * byte + bit];
      bits |= (centre[y1 * kSide + x1] > centre[y2 * kSide + x2]) << bit;
    }
    descriptor[byte] = static_cast<u8>(bits);
  }
  return descriptor;
}

int hammingDistance256(const PatchDescriptor& a, const PatchDescriptor& b) {
  int distance = 0;
  for (std::size_t i = 0; i < a.size(); ++i) distance += std::popcount<u8>(a[i] ^ b[i]);
  return distance;
}

}  // namespace lowlux
