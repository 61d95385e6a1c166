// Frees a cut mask from hair strands, thin bridges and skin-coloured patches of background.
#pragma once

#include "base/memory/memory_manager.h"
#include "facemask/records.h"

namespace lowlux::facemask {

enum class FaceKind { kRectangle, k16Points, k95Points };
FaceKind kindOf(const FaceMaskFaceInfo& face);

// What stays besides the piece that covers most of the face's rectangle.
enum class KeepMode {
  kMainPiece,
  kWithNeck,        // pieces that hang just below it
  kWithNeighbours,  // pieces within the face's width that do not lie well above it
};

// With 16 or 95 points, small pieces among them stay too. Lone pixels on the border go.
void MaskKeepFaceComponents(MemoryManager* memory, MaskPlaneView mask, KeepMode mode, FaceKind kind,
                            const FaceMaskFaceInfo& face);

// Copies the mask without its thin runs beside and above the face; `dst` may be `src`.
// FaceMaskErrBadValue for different sizes, or fewer points than the kind says.
FaceMaskStatus MaskRemoveThinRunsForFace(ConstMask src, const FaceMaskFaceInfo& face, FaceKind kind,
                                         MaskPlaneView dst);

// Where a pixel, or an inclusive box, lies once the plane is turned to make the face stand upright.
MaskPoint FaceMaskRotateToUpright(int angle, Size plane, MaskPoint point);
Rect FaceMaskRotateToUpright(int angle, Size plane, const Rect& box);

}  // namespace lowlux::facemask
