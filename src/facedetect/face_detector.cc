// A STAND-IN: there are no networks yet, so the image is not looked at and no face is found.
#include "facedetect/face_detector.h"

namespace lowlux {

struct FaceDetector {};

void FaceDetectorUninit::operator()(FaceDetector* detector) const { delete detector; }

Result FaceDetectorInit(MemoryManager*, FaceDetectorHandle& out, int maxFaces) {
  if (maxFaces < 1) return kInvalidArgument;
  return reportingOutOfMemory([&] {
    out.reset(new FaceDetector);
    return kOk;
  });
}

Result FaceDetectorProcess(FaceDetector&, const ImageRecord&, FaceDetectorResult& out,
                           const FaceSearch&) {
  out.clear();
  return kOk;
}

}  // namespace lowlux
