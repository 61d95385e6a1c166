// Finds faces in an image and, on request, follows them from call to call. A detector serves one
// thread at a time. No call throws; the codes of the network library pass through.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/image.h"
#include "base/orientation.h"

namespace lowlux {

struct FaceDetector;
struct FaceDetectorUninit {
  void operator()(FaceDetector* detector) const;
};
using FaceDetectorHandle = std::unique_ptr<FaceDetector, FaceDetectorUninit>;

// Positions are in pixels of the image.
struct DetectedFace {
  FaceRect rcFace{};
  OrientationCode lfaceOrient = OrientationCode::k0;
  i32 lfaceID = 0;       // 0 without tracking
  float ffaceScore = 0;  // 0..1
  i32 lfaceRoll = 0;     // degrees, 0..360
  std::array<Point<i32>, 5> ptfaceLandmark{};
  bool lfaceAspect = false;  // the detected box was more than twice as long as wide
};

// Its size is the face count, lfaceNum.
using FaceDetectorResult = std::vector<DetectedFace>;

// At most 100 rectangles.
using FaceRectList = std::span<const FaceRect>;

struct FaceSearch {
  u32 selectMode = 8;                        // 8: every face; 4..7: those turned like the first
  int modelIndex = 5;                        // the only model
  int runMode = 1;                           // 2 tracks across calls
  std::optional<FaceRectList> regionList{};  // searched one by one, in place of the whole image
  FaceRectList dropList{};                   // faces that mostly overlap one of these are dropped
};

// The detector takes its working memory from `memory`. kInvalidArgument for `maxFaces` below 1.
// A failure leaves `out` as it was.
[[nodiscard]] Result FaceDetectorInit(MemoryManager* memory, FaceDetectorHandle& out, int maxFaces);

// The image is at least 48 x 48; NV12 and NV21 must be of even size. `out` is written on success.
[[nodiscard]] Result FaceDetectorProcess(FaceDetector& detector, const ImageRecord& image,
                                         FaceDetectorResult& out, const FaceSearch& search = {});

}  // namespace lowlux
