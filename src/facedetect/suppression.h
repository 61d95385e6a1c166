// Of boxes that overlap, one is kept. Overlap is measured against the smaller box, so a box within
// another overlaps it fully; a box without area overlaps nothing. The network engines' detection
// layers have rules of their own, in nn/boxes.h.
#pragma once

#include <span>

#include "facedetect/face_record.h"

namespace lowlux::facedetect {

inline constexpr float kSameFaceOverlap = 0.5f;

enum class SortKey { kScore, kArea, kNone };

// By descending key. Equal keys come out in a fixed, but not stable, order.
void sortFaces(std::span<FaceRecord> faces, SortKey key);

// Sorts, removes every face that overlaps an earlier one by more than `threshold`, and closes the
// gaps. Faces that are not both of the first source are held to 0.3 instead, and one of no source
// is left alone.
void FaceNms(FaceList& faces, SortKey key, float threshold);

// Whether the face overlaps one of the rectangles by more than a half.
bool FaceDropListHit(const FaceRecord& face, std::span<const FaceRect> rects);

}  // namespace lowlux::facedetect
