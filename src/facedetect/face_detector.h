// Finds faces in an image and, on request, follows them from call to call. A detector serves one
// thread at a time. No call throws; the codes of the network library pass through.
//
// Pipeline A asks it for the one most likely face (pipelines/faces/face_search.h). An image takes
// this road, which detection.cc has on one screen:
//
//   crop.h                   samples a rectangle of the image into a network's input
//   networks/detector_net.h  proposes boxes in the whole image, or in each given region
//   suppression.h            keeps one of the boxes that overlap
//   networks/landmark_net.h  finds eyes, nose and mouth in each box, and so which way up it is
//   networks/verify_net.h    looks at each face again, upright, and rejects what is none
//   tracking.h               on request, matches the faces with those of the call before
//
// The three networks run on vynet/, each in a networks/net_holder.h. Their weights are compiled in;
// models/README.md says how they were trained, how well they do and where they fail.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/image.h"
#include "base/orientation.h"
#include "facedetect/face_models.h"

namespace lowlux::facedetect {

// A well-formed request that the detector does not serve. From vynet/ a 5 is kErrMismatch.
inline constexpr Result kUnsupportedRequest = 5;

struct FaceDetector;
struct FaceDetectorUninit {
  void operator()(FaceDetector* detector) const;
};
using FaceDetectorHandle = std::unique_ptr<FaceDetector, FaceDetectorUninit>;

// Positions are in pixels of the image.
struct DetectedFace {
  FaceRect rcFace{};  // a square, which may reach beyond the image
  OrientationCode lfaceOrient = OrientationCode::k0;
  i32 lfaceID = 0;                             // 0 without tracking
  float ffaceScore = 0;                        // 0..1
  i32 lfaceRoll = 0;                           // degrees, 0..360
  std::array<Point<i32>, 5> ptfaceLandmark{};  // eyes, nose, corners of the mouth
  bool lfaceAspect = false;  // a side of the detected box was more than twice the other
};

using FaceDetectorResult = std::vector<DetectedFace>;

// At most 100 rectangles.
using FaceRectList = std::span<const FaceRect>;

inline constexpr u32 kSelectAlike = 4;  // 4..7: the faces that are turned like the first
inline constexpr u32 kSelectAll = 8;
inline constexpr int kModelIndex = 5;  // the only one
inline constexpr int kRunDetecting = 1;
inline constexpr int kRunTracking = 2;  // any other mode neither reads nor changes the tracks

struct FaceSearch {
  u32 selectMode = kSelectAll;
  int modelIndex = kModelIndex;
  int runMode = kRunDetecting;
  std::optional<FaceRectList> regionList{};  // searched one by one, in place of the whole image
  FaceRectList dropList{};                   // faces that mostly overlap one of these are dropped
};

// The detector takes its networks and lists from `memory`. kInvalidArgument for `maxFaces` below 1.
// A failure leaves `out` as it was.
[[nodiscard]] Result FaceDetectorInit(MemoryManager* memory, FaceDetectorHandle& out, int maxFaces,
                                      const FaceModels& models = builtInModels());

// kOk for an image of at least 48 x 48 in a format that FaceCropConvertResize reads, with all its
// planes. kUnsupportedRequest for NV12 or NV21 of an odd size, else kInvalidArgument.
[[nodiscard]] Result FaceDetectorCheckImage(const ImageRecord& image);

// Reports the largest face first. Only the `maxFaces` best candidates are tried: when one of them
// proves to be no face, no other takes its place. A failure changes neither `out` nor the tracks.
[[nodiscard]] Result FaceDetectorProcess(FaceDetector& detector, const ImageRecord& image,
                                         FaceDetectorResult& out, const FaceSearch& search = {});

}  // namespace lowlux::facedetect
