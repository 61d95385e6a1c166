// Block means down to 8 bits, and chroma pairs to half their size and back. Widths count samples,
// also in planes of pairs, and the destination decides how much is made. A name's B stands for the
// other depth, be it bytes or words.
#pragma once

#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// The mean of every 4 x 4 pixels of `channels` samples, from 10 bits or (B) from 8. kUnsupported
// for other than 1 or 2 channels.
Result Downscale4x4Parallel(ConstPlane<u16> src, Plane<u8> dst, int channels);
Result Downscale4x4ParallelB(ConstPlane<u8> src, Plane<u8> dst, int channels);

// The mean of every 2 x 2 pairs, each member into a plane of its own.
void Downscale2x2ChromaParallel(ConstPlane<u16> pairs, Plane<u8> first, Plane<u8> second);
void Downscale2x2ChromaParallelB(ConstPlane<u8> pairs, Plane<u8> first, Plane<u8> second);

// The mean of 3 x 3 pairs around every second one, in bytes or (B) in words. The top and left
// edges mirror, the others repeat.
void BoxDownscaleParallel(ConstPlane<u8> src, Plane<u8> dst);
void BoxDownscaleParallelB(ConstPlane<u16> src, Plane<u16> dst);

// Doubles a plane of pairs; see enlargePairs.
void UpscaleBackParallel(ConstPlane<u8> src, Plane<u8> dst);
void UpscaleBackParallelB(ConstPlane<u16> src, Plane<u16> dst);

}  // namespace lowlux::gloaming
