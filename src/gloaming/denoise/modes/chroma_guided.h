// Chroma denoising at a quarter of the luma's size, with a guided filter under a colour guide.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

// For NV12 and NV21 images of one size, which may be the same. Writes only the chroma of `dst`, and
// nothing after a failure. `window` is the filter's width at the quarter size; strengths from 16
// and from 19 smooth across stronger edges. kInvalidArgument for an image under 8 x 8.
[[nodiscard]] Result ChromaDenoiseGuided(MemoryManager* memory, const ImageRecord& src,
                                         ImageRecord dst, int window, int strength);

// From a luma sample and a pair V, U for each pixel of `guide`. kInvalidArgument for a null plane
// or a guide that is not kBgr24.
[[nodiscard]] Result YuvToBgrParallel(ConstPlane<u8> luma, ConstPlane<u8> pairs, ImageRecord guide);

}  // namespace lowlux::gloaming
