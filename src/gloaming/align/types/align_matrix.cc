/*
 * Makes images that lie in a larger buffer with a margin around them. copyWithMargin shows the
 * order needed: allocate, copy the pixels, then fill the margin, which kMirror reflects from them.
 */
#include "gloaming/align/types/align_matrix.h"

namespace lowlux::gloaming::align {

AlignMatrix<u8> createWithMargin(MemoryManager* memory, Size size, Size margin) {
  const Size whole{size.width + 2 * margin.width, size.height + 2 * margin.height};
  AlignMatrix<u8> image = AlignMatrixCreate<u8>(memory, whole);
  image.roi = Rect::at({margin.width, margin.height}, size);
  return image;
}

void fillMargin(AlignMatrix<u8> image, Border border) {
  // The whole buffer as the target, with the image already in place inside it. It owns nothing, as
  // `image` holds the owner meanwhile.
  const AlignMatrix<u8> buffer{image.whole, Rect::of(image.whole.size()), nullptr};
  AlignMatrixCopyMakeBorder(image, buffer, AlignMatrixLocateRoi(image).offset, border);
}

GrayMatrix copyWithMargin(MemoryManager* memory, ConstPlane<u8> image, Size margin, Border border) {
  const AlignMatrix<u8> copy = createWithMargin(memory, image.size(), margin);
  AlignMatrixCopyData(AlignMatrixWrap(image), copy);
  fillMargin(copy, border);
  return copy.readOnly();
}

}  // namespace lowlux::gloaming::align
