// What a FaceDetector keeps from its creation to its release.
#pragma once

#include "facedetect/detection.h"

namespace lowlux::facedetect {

struct FaceDetector {
  // The networks are still to be created. Throws std::bad_alloc.
  FaceDetector(MemoryManager* memory, int maxFaces)
      : context{FaceList(memory, maxFaces)},
        tracks(memory, maxFaces),
        unmatched(memory, maxFaces),
        work(memory, i64{2} * maxFaces) {}

  FaceDetectorContext context;
  FaceList tracks;  // with nextTrackId, all that one call leaves to the next
  i32 nextTrackId = 0;
  FaceList unmatched;
  FaceList work;
};

}  // namespace lowlux::facedetect
