/*
 * Removes from a face's mask what its width, position or size marks as foreign. One function scans
 * the rows upward for the place where the shape widens again; the other two split the mask into
 * connected pieces and judge each against the face rectangle. Those two also change the mask they
 * are given, so a caller that still needs it must copy it first.
 */
#include "facemask/face/trimming.h"

#include <cstdlib>

#include "facemask/colour/otsu.h"
#include "facemask/raster/components.h"
#include "facemask/raster/runs.h"

namespace lowlux::facemask {
namespace {

constexpr int kShortestRun = 7;

// From the first pixel of 255 to the last.
int spanOf(ConstMask mask, int y) {
  int first = -1;
  int last = -1;
  for (int x = 0; x < mask.width; ++x) {
    if (mask.at(x, y) != kFace) continue;
    if (first < 0) first = x;
    last = x;
  }
  // Gaps between the two ends count as covered. An empty row gives 0, the same as a row with a
  // single pixel.
  return last - first;
}

int rowWhereItWidens(ConstMask mask, int start) {
  int previous = mask.width;
  int earlier = mask.width;
  for (int y = start; y >= 0; y -= 2) {
    const int span = spanOf(mask, y);
    // Two growths in a row by more than 1 end the search, as in 20, 22, 24; so does a jump past
    // twice the row before last, as from 10 to 23. Because both widths start at the mask's own,
    // the first two rows tested cannot end it.
    if ((span > previous + 1 && previous > earlier + 1) || span > 2 * (earlier + 1)) return y;
    earlier = std::exchange(previous, span);
  }
  return 0;
}

bool isImplausible(const MaskComponent& piece, const Rect& face, Size mask) {
  return std::abs(piece.centre.x - centreOf(face).x) >= 2 * face.width() / 5 ||
         piece.area >= mask.area() / 3 || piece.box.top <= face.top + face.height() / 5;
}

}  // namespace

FaceMaskStatus MaskTrimTopStrips(ConstMask mask, const Rect& face, MaskPlaneView out) {
  if (mask.size() != out.size()) return FaceMaskErrBadValue;
  const int stop = rowWhereItWidens(mask, std::min(face.top + face.height() / 8, mask.height - 1));
  copyPlane(mask, out);
  fillPlane(out.rows({0, stop}), 0);
  MaskClearShortRuns(out.rows({0, clampEnd(face.top + face.height() / 10 + 1, out.height)}),
                     face.width() / 6);
  return FaceMaskOk;
}

FaceMaskStatus MaskPruneComponents(MemoryManager* memory, MaskPlaneView mask, ConstMask grey,
                                   const Rect& face, Range columns, MaskPlaneView out) {
  MaskClearShortRuns(mask, kShortestRun);
  const Pieces pieces(memory, mask);
  if (pieces.list.size() == 0) return FaceMaskErrExhausted;
  const int margin = 3 * face.width() / 10;
  for (const MaskComponent& piece : pieces.list) {
    const Rect& box = piece.box;
    const bool inMiddle = box.left >= face.left + margin && box.right <= face.right - margin;
    // Implausible pieces need no threshold, since the second loop erases them from `out` entirely.
    // That loop also tests the pieces in the middle, which are passed over here.
    if (inMiddle || isImplausible(piece, face, mask.size())) continue;
    MaskOtsuThresholdBox(grey, mask, box, columns.begin < box.left && box.right < columns.end,
                         mask);
  }
  // Copied only now, so that `out` also lacks the dark parts removed above.
  copyPlane(mask, out);
  for (const MaskComponent& piece : pieces.list) {
    if (isImplausible(piece, face, mask.size())) pieces.paint(piece, out, 0);
  }
  return FaceMaskOk;
}

FaceMaskStatus MaskKeepFaceColumns(MemoryManager* memory, MaskPlaneView mask, const Rect& face,
                                   MaskPlaneView out, Range& columns) {
  // Copied before the short runs are cleared, so `out` keeps them while the pieces are found
  // without them.
  copyPlane(mask, out);
  MaskClearShortRuns(mask, kShortestRun);
  const Pieces pieces(memory, mask);
  if (pieces.list.size() == 0) return FaceMaskErrExhausted;
  columns = {0, mask.width};
  int largest = 0;
  for (const MaskComponent& piece : pieces.list) {
    const bool smallAtTop =
        piece.centre.y < face.top + face.height() / 8 && piece.area < mask.size().area() / 60;
    const bool beside = piece.box.left > face.right - face.width() / 10 ||
                        piece.box.right < face.left + face.width() / 10;
    if (smallAtTop || beside) {
      pieces.paint(piece, out, 0);
    } else if (piece.area > largest) {
      // Only a strictly larger piece takes over, so of equal ones the first sets the columns.
      largest = piece.area;
      columns = {piece.box.left, piece.box.right};
    }
  }
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
