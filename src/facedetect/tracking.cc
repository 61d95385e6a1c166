#include "facedetect/tracking.h"

#include <climits>

#include "facedetect/suppression.h"

namespace lowlux::facedetect {
namespace {

// Overlaps above which a face ...
constexpr float kSameTrack = 0.3f;  // is the old one
constexpr float kDrifted = 0.5f;    // meets its old box halfway
constexpr float kStill = 0.7f;      // has not moved

constexpr float kLeastTrackScore = 0.25f;

FaceBox halfway(const FaceBox& a, const FaceBox& b) {
  return {(a.left + b.left) / 2, (a.top + b.top) / 2, (a.right + b.right) / 2,
          (a.bottom + b.bottom) / 2};
}

FaceRecord continued(FaceRecord track, FaceRecord face, float overlap) {
  if (overlap > kStill) {
    track.score = face.score;
    return track;
  }
  if (overlap > kDrifted) face.box = halfway(face.box, track.box);
  face.trackId = track.trackId;
  return face;
}

// Gives the face an old id, which is then used up, or the next new one.
FaceRecord identified(FaceRecord face, std::span<FaceRecord> tracks, i32& nextId) {
  const TrackMatch match = FaceTrackBestMatch(face, tracks);
  if (match.overlap > kSameTrack) {
    face = continued(tracks[match.index], face, match.overlap);
    tracks[match.index].remove();
  } else {
    face.trackId = nextId;
    nextId = (nextId + 1) % INT_MAX;
  }
  return face;
}

// Fills the work list, largest face first. Changes no track, so that a failure loses none.
Result followFaces(FaceDetector& detector, const ImageRecord& image, i32& nextId) {
  FaceList& unmatched = detector.unmatched;
  unmatched.clear();
  for (const FaceRecord& track : detector.tracks) unmatched.append(track);

  detector.work.clear();
  for (const FaceRecord& face : detector.context.faces) {
    if (face.isPresent()) detector.work.append(identified(face, unmatched, nextId));
  }
  if (const Result result = FaceVerifyDetections(detector.context.verifier, image, unmatched)) {
    return result;
  }
  for (const FaceRecord& track : unmatched) {
    if (track.isPresent()) detector.work.append(track);
  }
  sortFaces(detector.work, SortKey::kArea);
  return kOk;
}

}  // namespace

TrackMatch FaceTrackBestMatch(const FaceRecord& face, std::span<const FaceRecord> tracks) {
  TrackMatch best;
  for (int i = 0; i < std::ssize(tracks); ++i) {
    if (!tracks[i].isPresent()) continue;
    const float overlap = intersectionOverUnion(face.box.squared(), tracks[i].box.squared());
    if (best.index < 0 || overlap > best.overlap) best = {i, overlap};
  }
  return best;
}

Result FaceTrackUpdate(FaceDetector& detector, const ImageRecord& image, FaceDetectorResult& out,
                       const FaceSearch& search) {
  if (const Result result = FaceDetectFrame(detector.context, image, search)) return result;
  const int maxFaces = detector.tracks.capacity();
  if (search.runMode != kRunTracking) {
    out = FaceResultFill(detector.context.faces, search.selectMode, maxFaces);
    return kOk;
  }

  i32 nextId = detector.nextTrackId;
  if (const Result result = followFaces(detector, image, nextId)) return result;
  out = FaceResultFill(detector.work, search.selectMode, maxFaces);

  detector.nextTrackId = nextId;
  detector.tracks.clear();
  for (const FaceRecord& face : detector.work) {
    if (face.score >= kLeastTrackScore && !detector.tracks.isFull()) detector.tracks.append(face);
  }
  return kOk;
}

}  // namespace lowlux::facedetect
