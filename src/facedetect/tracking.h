// Follows faces from call to call. A face near an old one takes its id, and the nearer it is the
// more of its box; an old face that was not found again stays while the verifier still sees it.
#pragma once

#include "facedetect/detector_state.h"

namespace lowlux::facedetect {

struct TrackMatch {
  int index = -1;  // when no track is present
  float overlap = 0;
};

// The first of the tracks still present whose square overlaps the face's square most.
TrackMatch FaceTrackBestMatch(const FaceRecord& face, std::span<const FaceRecord> tracks);

// FaceDetectorProcess behind its checks. Throws std::bad_alloc.
[[nodiscard]] Result FaceTrackUpdate(FaceDetector& detector, const ImageRecord& image,
                                     FaceDetectorResult& out, const FaceSearch& search);

}  // namespace lowlux::facedetect
