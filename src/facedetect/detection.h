// The faces of one image: proposed, thinned out, turned, verified.
#pragma once

#include "facedetect/face_detector.h"
#include "facedetect/networks/detector_net.h"
#include "facedetect/networks/landmark_net.h"
#include "facedetect/networks/verify_net.h"

namespace lowlux::facedetect {

struct FaceDetectorContext {
  FaceList faces;  // of the last image, in its pixels; the capacity is maxFaces
  FaceDetectorNet detector{};
  FaceLandmarkNet landmarks{};
  FaceVerifyNet verifier{};
};

// Appends the region's candidates to the context's faces, best first, while there is room. A region
// without area has no candidates, and with an unknown PadMode no region has any.
[[nodiscard]] Result FaceDetectRegion(FaceDetectorContext& context, const ImageRecord& image,
                                      const FaceBox& region);

// Leaves the image's faces in the context, largest first, the rejected ones marked as removed.
[[nodiscard]] Result FaceDetectFrame(FaceDetectorContext& context, const ImageRecord& image,
                                     const FaceSearch& search);

// The first `maxFaces` of the faces that are present and that `selectMode` asks for.
FaceDetectorResult FaceResultFill(std::span<const FaceRecord> faces, u32 selectMode, int maxFaces);

}  // namespace lowlux::facedetect
