/*
 * Guards the way into the detector: it checks the caller's arguments, creates the networks and
 * hands an accepted request to FaceTrackUpdate. Creation and processing run inside
 * reportingOutOfMemory, so a failed allocation comes back as a code. The image is checked before
 * the search, so its error is the one returned when both are bad.
 */
#include "facedetect/face_detector.h"

#include <algorithm>

#include "facedetect/tracking.h"

namespace lowlux::facedetect {
namespace {

constexpr int kSmallestSide = 48;
constexpr std::size_t kLongestList = 100;

bool isAcceptable(FaceRectList list) {
  // A null pointer passes only with a length of 0.
  return list.size() <= kLongestList && (list.empty() || list.data());
}

Result createNetworks(MemoryManager* memory, const FaceModels& models,
                      FaceDetectorContext& context) {
  Result result =
      FaceDetectorNetCreate(memory, FaceDetectorNetConfig(models.detector), context.detector);
  if (result != kOk) return result;
  result =
      FaceLandmarkNetCreate(memory, FaceLandmarkNetConfig(models.landmarks), context.landmarks);
  if (result != kOk) return result;
  return FaceVerifyNetCreate(memory, FaceVerifyNetConfig(models.verifier), context.verifier);
}

}  // namespace

// Defined here because deleting needs the complete FaceDetector, which the public header only
// declares.
void FaceDetectorUninit::operator()(FaceDetector* detector) const { delete detector; }

Result FaceDetectorInit(MemoryManager* memory, FaceDetectorHandle& out, int maxFaces,
                        const FaceModels& models) {
  if (maxFaces < 1) return kInvalidArgument;
  return reportingOutOfMemory([&] {
    FaceDetectorHandle detector(new FaceDetector(memory, maxFaces));
    const Result result = createNetworks(memory, models, detector->context);
    // Handed over only when all three networks exist; until then the local handle frees the
    // detector on the way out.
    if (result == kOk) out = std::move(detector);
    return result;
  });
}

Result FaceDetectorCheckImage(const ImageRecord& image) {
  const auto [width, height] = sizeOf(image);
  // This test comes first, so an NV12 image of 47 x 47 gives kUnsupportedRequest although it is
  // also too small.
  if (isSemiPlanar420(image.u32Format) && (width % 2 != 0 || height % 2 != 0)) {
    return kUnsupportedRequest;
  }
  if (!isCroppable(image.u32Format)) return kInvalidArgument;
  const std::span planes(image.ppu8Plane, layoutOf(image.u32Format)->planes);
  if (std::ranges::count(planes, nullptr) > 0) return kInvalidArgument;
  return std::min(width, height) < kSmallestSide ? kInvalidArgument : kOk;
}

Result FaceDetectorProcess(FaceDetector& detector, const ImageRecord& image,
                           FaceDetectorResult& out, const FaceSearch& search) {
  if (const Result result = FaceDetectorCheckImage(image)) return result;
  if (search.selectMode > kSelectAll || !isAcceptable(search.dropList) ||
      !isAcceptable(search.regionList.value_or(FaceRectList{}))) {
    return kInvalidArgument;
  }
  return reportingOutOfMemory([&] { return FaceTrackUpdate(detector, image, out, search); });
}

}  // namespace lowlux::facedetect
