/*
 * Prepares small semi-planar images for the face detector and runs it. One source is a full-size
 * frame, thinned out by plain sampling; the other is the planar work image, whose chroma is
 * averaged and interleaved. Both are cut to even sizes, since a chroma pair covers 2 x 2 pixels.
 */
#include "pipelines/faces/face_search.h"

#include "kernels/byte_pair.h"
#include "pipelines/capture.h"

namespace lowlux {
namespace {

Image evenImage(MemoryManager* memory, Size size, PixelFormat format) {
  const Size even{roundDown(size.width, 2), roundDown(size.height, 2)};
  return wicken::imageCreate(memory, even, format).value();
}

// A pixel has `bytes` bytes, which stay together.
void takeEveryEighth(ConstPlane<u8> src, Plane<u8> dst, int bytes) {
  for (int y = 0; y < dst.height; ++y) {
    const u8* from = src.row(kDownscaleFactor * y);
    u8* to = dst.row(y);
    // x counts bytes. With two bytes to a pixel, x = 2 reads bytes 16 and 17, which are the pair
    // at position 8, so U is never paired with a V from elsewhere.
    for (int x = 0; x < dst.width; x += bytes) {
      for (int i = 0; i < bytes; ++i) to[x + i] = from[kDownscaleFactor * x + i];
    }
  }
}

u16 blockMean(ConstPlane<u8> plane, int x, int y) {
  const BytePair upper = loadPair(plane.row(2 * y), x);
  const BytePair lower = loadPair(plane.row(2 * y + 1), x);
  // The 2 rounds to nearest: samples 1, 2, 2 and 2 give (7 + 2) >> 2 = 2. The sum needs more than
  // 8 bits.
  return (upper.even + upper.odd + lower.even + lower.odd + 2) >> 2;
}

}  // namespace

std::optional<facedetect::DetectedFace> findFace(MemoryManager* memory, const ImageRecord& image) {
  facedetect::FaceDetectorHandle detector;
  facedetect::FaceDetectorResult faces;
  if (FaceDetectorInit(memory, detector, 1) != kOk) return std::nullopt;
  if (FaceDetectorProcess(*detector, image, faces) != kOk || faces.empty()) return std::nullopt;
  return faces.front();
}

Image thumbnailOf(MemoryManager* memory, const ImageRecord& frame) {
  const Size size{frame.i32Width / kDownscaleFactor, frame.i32Height / kDownscaleFactor};
  Image thumbnail = evenImage(memory, size, frame.u32Format);
  takeEveryEighth(lumaOf(frame), lumaOf(thumbnail.record), 1);
  // Pairs are copied without looking at their order, so the same code serves NV12 and NV21.
  takeEveryEighth(chromaOf(frame), chromaOf(thumbnail.record), 2);
  return thumbnail;
}

Image workImageToSemiPlanar(MemoryManager* memory, const ReducedFrame& work) {
  Image image = evenImage(memory, work.luma.size(), kNv12);
  copyPlane(work.luma.crop(Rect::of(sizeOf(image.record))), lumaOf(image.record));
  const Plane<u8> pairs = chromaOf(image.record);
  for (int y = 0; y < pairs.height; ++y) {
    // The width is in bytes, two for each pair. Pair x averages columns 2x and 2x + 1, which the
    // even size keeps inside the work planes.
    for (int x = 0; x < pairs.width / 2; ++x) {
      storePair(pairs.row(y), x, blockMean(work.u, x, y), blockMean(work.v, x, y));
    }
  }
  return image;
}

}  // namespace lowlux
