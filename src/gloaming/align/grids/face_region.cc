/*
 * Fits a face's rectangle to the mask around it, marks the face there, and sums the mask up in
 * meshes of 12, 6 and 3 cells a side. Growing counts only fully masked pixels, and marking turns
 * those inside the face into face pixels, so growing has to come before marking. The summary tells
 * the two kinds apart and therefore reads the mask after both.
 */
#include "gloaming/align/grids/face_region.h"

#include "base/parallel.h"
#include "base/plane_ops.h"

namespace lowlux::gloaming::align {
namespace {

constexpr float kMajority = 0.5f;
constexpr int kFineSide = 12;  // cells a side in the finest mesh
constexpr int kNodeStep = 16;  // pixels between the nodes of a grid

int maskedCountIn(ConstPlane<u8> mask, const Rect& rect) {
  int count = 0;
  forEachSample([&](u8 value) { count += value == kMaskedValue; }, mask.crop(rect));
  return count;
}

// Moves an edge towards `limit`, as far as holds(line) is true.
template <typename Holds>
int pushedOut(int edge, int limit, int direction, Holds holds) {
  // Each line is tested before the edge passes it, but `limit` itself is not. An edge already at
  // or beyond the limit becomes the limit.
  for (; (limit - edge) * direction > 0; edge += direction) {
    if (!holds(edge)) return edge;
  }
  return limit;
}

void summariseCell(ConstPlane<u8> mask, int cell, CellLabels<kFineSide>& fine) {
  const Size size{ceilDiv(mask.width, kFineSide), ceilDiv(mask.height, kFineSide)};
  // Rounding the size up can leave the last cells narrow or empty. A width of 100 gives cells of
  // 9, and the twelfth holds column 99 alone.
  const Rect rect = clippedTo(
      Rect::at({cell % kFineSide * size.width, cell / kFineSide * size.height}, size), mask.size());
  if (rect.empty()) return;
  // The three values of the mask are told apart by their lowest and their highest bit.
  static_assert(kMaskedValue == 0xFF && kFaceValue == 0x80);
  int masked = 0, maskedOrFace = 0;
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (const u8 value : std::span(mask.row(y) + rect.left, rect.width())) {
      masked += value & 1;
      maskedOrFace += value >> 7;
    }
  }
  const int face = maskedOrFace - masked;
  // Divides by the full cell even where it was clipped, so a narrow remainder seldom reaches a
  // majority. Masked and face pixels are not added up: 30% of each gives a share of 0.3 and no
  // label.
  fine.shares[cell] = static_cast<float>(std::max(masked, face)) / size.area();
  if (fine.shares[cell] > kMajority) {
    fine.labels[cell] = masked > face ? Label::kMasked : Label::kFace;
  }
}

template <int kSide>
CellLabels<kSide / 2> rolledUp(const CellLabels<kSide>& fine) {
  CellLabels<kSide / 2> coarse;
  for (int cell = 0; cell < kSide * kSide / 4; ++cell) {
    // With kSide 12, cell 8 is row 1, column 2, so its parts are 28, 29, 40 and 41.
    const int first = cell / (kSide / 2) * 2 * kSide + cell % (kSide / 2) * 2;
    float sum = 0;
    bool hasFace = false;
    for (const int part : {first, first + 1, first + kSide, first + kSide + 1}) {
      sum += fine.shares[part];
      hasFace |= fine.labels[part] == Label::kFace;
    }
    coarse.shares[cell] = sum * 0.25f;
    if (coarse.shares[cell] > kMajority) {
      // One face part is enough, even beside three masked ones.
      coarse.labels[cell] = hasFace ? Label::kFace : Label::kMasked;
    }
  }
  return coarse;
}

}  // namespace

Rect FaceRegionGrow(Rect face, ConstPlane<u8> mask, OrientationCode orientation) {
  const int lastColumn = mask.width - 1, lastRow = mask.height - 1;
  face.left = std::clamp(face.left, 0, lastColumn);
  face.top = std::clamp(face.top, 0, lastRow);
  face.right = std::clamp(face.right, face.left, mask.width);
  face.bottom = std::clamp(face.bottom, face.top, mask.height);

  const int halfWidth = face.width() / 2, halfHeight = face.height() / 2;
  // Lines are measured against the clamped face, not the grown one, so the four sides grow
  // independently.
  const auto rowHolds = [&](int y) {
    return maskedCountIn(mask, {face.left, y, face.right, y + 1}) >= halfWidth;
  };
  const auto columnHolds = [&](int x) {
    return maskedCountIn(mask, {x, face.top, x + 1, face.bottom}) >= halfHeight;
  };
  using enum OrientationCode;
  // No reach puts the limit on the edge itself, so that side does not grow. It is still snapped.
  const auto unlessChin = [&](OrientationCode chin, int reach) {
    return orientation == chin ? 0 : reach;
  };
  const Rect limit =
      Rect{face.left - unlessChin(k270, halfWidth),  //
           face.top - unlessChin(k180, halfHeight), face.right + unlessChin(k90, halfWidth),
           face.bottom + unlessChin(k0, halfHeight)}
          .intersected({0, 0, lastColumn, lastRow});

  // Ends midway between two nodes, on the outer side: a left edge of 37 goes to node 32 and then
  // to 24, a right edge of 100 to 96 and then to 104.
  const auto snapped = [](int edge, int outward, int last) {
    const int nearestNode = roundDown(edge + kNodeStep / 2, kNodeStep);
    return std::clamp(nearestNode + outward * kNodeStep / 2, 0, last);
  };
  return {snapped(pushedOut(face.left, limit.left, -1, columnHolds), -1, lastColumn),
          snapped(pushedOut(face.top, limit.top, -1, rowHolds), -1, lastRow),
          snapped(pushedOut(face.right, limit.right, 1, columnHolds), 1, lastColumn),
          snapped(pushedOut(face.bottom, limit.bottom, 1, rowHolds), 1, lastRow)};
}

// Keeping the top bit turns 0xFF into 0x80 and leaves 0x80 and 0 alone, so marking twice changes
// nothing.
void MarkFaceRegion(Plane<u8> mask, const Rect& face) {
  if (face.empty()) return;
  const Plane<u8> region = mask.crop(face);
  mapSamples(
      region, [](u8 value) { return value & kFaceValue; }, region);
}

MaskCellSummary SummariseMaskCells(ConstPlane<u8> mask) {
  MaskCellSummary summary;
  // Each task writes only its own cells' entries. The coarser meshes need all of them, so they
  // follow.
  parallelFor({0, kFineSide * kFineSide}, kParts, [&](Range cells) {
    for (int cell = cells.begin; cell < cells.end; ++cell) summariseCell(mask, cell, summary.fine);
  });
  summary.middle = rolledUp(summary.fine);
  summary.coarse = rolledUp(summary.middle);
  return summary;
}

}  // namespace lowlux::gloaming::align
