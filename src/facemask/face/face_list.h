// A working copy of the caller's faces.
#pragma once

#include "base/memory/buffer.h"
#include "facemask/records.h"

namespace lowlux::facemask {

struct ListedFace {
  Rect rect;
  int angle;
  std::span<MaskPoint> points;
};

struct FaceListCopy {
  Buffer<ListedFace> faces;
  Buffer<MaskPoint> points;  // of all faces
};

// FaceMaskErrEmptyList without faces; FaceMaskErrBadValue when the angles or the landmark sets are
// not as many as the rectangles.
FaceMaskStatus FaceMaskFaceListCopy(MemoryManager* memory, const FaceMaskFaceList& source,
                                    FaceListCopy& copy);
// A copy for a picture that is `divisor` times smaller; an empty list is no error here.
// FaceMaskErrBadValue unless both divisors are above 0.
FaceMaskStatus FaceMaskFaceListScale(MemoryManager* memory, const FaceMaskFaceList& source,
                                     Point<float> divisor, FaceListCopy& copy);
inline void FaceMaskFaceListRelease(FaceListCopy& copy) { copy = {}; }

// Clamps corners and points to the picture's pixels. A face with points gets the angle of the line
// through its eyes, or 270 when their layout is unknown.
void FaceMaskFaceListNormalise(FaceListCopy& list, Size picture);

}  // namespace lowlux::facemask
