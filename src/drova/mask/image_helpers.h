// Small image operations of the model wrapper. The widths of planes count bytes, and boxes include
// their right and bottom. They throw std::bad_alloc.
#pragma once

#include "drova/mask/nn_model.h"

namespace lowlux::drova {

inline OwnedPlane<u8> newPicture(MemoryManager* memory, Size size) {
  return {memory, {kColours * size.width, size.height}};
}

template <typename T>
Plane<T> cropPicture(Plane<T> picture, const Rect& rect) {
  return picture.crop({kColours * rect.left, rect.top, kColours * rect.right, rect.bottom});
}

// Where neither side grows, each pixel is the mean of the area that it covers; else bilinear.
void NnResizeU8(ConstPlane<u8> src, Plane<u8> dst, int channels);

inline void NnResizeRgb24(ConstPlane<u8> src, Plane<u8> dst) { NnResizeU8(src, dst, kColours); }

inline void NnCropResizeRgb24(ConstPlane<u8> src, const Rect& box, Plane<u8> dst) {
  NnResizeRgb24(cropPicture(src, exclusive(box)), dst);
}

// With the toolkit's ImgResizePlane, whose result it returns.
Result resizePlane(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

inline Result NnCropResizePlane(MemoryManager* memory, ConstPlane<u8> src, const Rect& box,
                                Plane<u8> dst) {
  return resizePlane(memory, src.crop(exclusive(box)), dst);
}

// Turns the channels at each position into probabilities.
void NnChannelSoftmax(nn::Tensor<float> planes);

// Clears the regions of values above 10, joined by sides or corners, that cover less than 2 % of
// the mask and touch none of its left, top and right edges. Returns the number of regions, with all
// at those edges counted as one, even if there is none.
int NnRemoveSmallComponents(MemoryManager* memory, Plane<u8> mask);

}  // namespace lowlux::drova
