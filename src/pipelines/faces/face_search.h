// Pipeline A's own search for a face, and the two small images on which it searches.
#pragma once

#include <optional>

#include "core/reduce/reduced_frame.h"
#include "facedetect/face_detector.h"

namespace lowlux {

// The most likely face. A detector that fails has found none.
std::optional<facedetect::DetectedFace> findFace(MemoryManager* memory, const ImageRecord& image);

// Every eighth pixel of every eighth row of an NV12 or NV21 frame, cut to an even size.
Image thumbnailOf(MemoryManager* memory, const ImageRecord& frame);

// As NV12, cut to an even size. Chroma is the rounded mean of 2 x 2 samples.
Image workImageToSemiPlanar(MemoryManager* memory, const ReducedFrame& work);

}  // namespace lowlux
