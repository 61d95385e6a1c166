// The engine's images: making, copying, splitting and converting them. All planes of an image lie
// in one block, which returns to its manager when the Image ends.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

// The size of the ghost maps, of every mask that steers the engine, and of chroma being denoised.
// Rounds down, where align::quartered rounds up.
constexpr Size quarterOf(Size size) { return {size.width / 4, size.height / 4}; }

// Pitches in bytes; 0 stands for a row's bytes rounded up to a multiple of 4. The 4:2:0 formats
// round their size down to even. kInvalidArgument for an empty size or a pitch shorter than its
// row, kUnsupported, kOutOfMemory; `image` is then as it was.
[[nodiscard]] Result GloamingImageAlloc(MemoryManager* memory, Size size, PixelFormat format,
                                        Image& image, int lumaPitch = 0, int chromaPitch = 0);
// The same for a size and a format known to be good. Throws std::bad_alloc.
Image makeImage(MemoryManager* memory, Size size, PixelFormat format, int lumaPitch = 0,
                int chromaPitch = 0);
// Gives the pixels back before the image ends.
void GloamingImageFree(Image& image);

// All planes. kInvalidArgument when sizes or formats differ; kUnsupported for RGB and kGray10.
[[nodiscard]] Result GloamingImageCopy(const ImageRecord& src, ImageRecord dst);
// The first plane, as far as `dst` reaches. kInvalidArgument when that is beyond `src`.
[[nodiscard]] Result GloamingImageCopyPlane0(const ImageRecord& src, ImageRecord dst);
// The chroma pairs of a 4:2:0 image; fails like GloamingImageCopy.
[[nodiscard]] Result GloamingImageCopyNV(const ImageRecord& src, ImageRecord dst);

// Between a plane of pairs and the planes of their first and second bytes.
void splitPairs(ConstPlane<u8> pairs, Plane<u8> even, Plane<u8> odd);
void mergePairs(ConstPlane<u8> even, ConstPlane<u8> odd, Plane<u8> pairs);
// The same for one plane of an image. Plane 0 has a pair per pixel, the others one per 2 x 2.
void GloamingImageSplitUV(const ImageRecord& src, Plane<u8> even, Plane<u8> odd, int planeIndex);
void GloamingImageMergeUV(ConstPlane<u8> even, ConstPlane<u8> odd, ImageRecord dst, int planeIndex);

// src x factor, halves up, at most 255. `dst` may be `src`.
void MaskScaleByFactor(ConstPlane<u8> src, Plane<u8> dst, float factor);

// Between P010 or kGray10 and the top 8 bits of their samples, at the size of `src`. kUnsupported
// when the deep image has another format.
[[nodiscard]] Result ImageTo8Bit(const ImageRecord& src, ImageRecord dst, bool luma, bool chroma);
[[nodiscard]] Result ImageFrom8Bit(const ImageRecord& src, ImageRecord dst, bool luma, bool chroma);

// Images whose caller states the pitch, in pixels for RGB, and whose size is kept as given: kGray8,
// kNv21, kI420, kI444 and 24-bit RGB. Gives kOk, kNoSuchLayout, kOutOfMemory, or kInvalidArgument
// for a negative size or a pitch below the width.
inline constexpr Result kNoSuchLayout = -2;
[[nodiscard]] Result ImageAllocByFormat(MemoryManager* memory, Image& image, Size size, int pitch,
                                        PixelFormat format);
inline constexpr auto& ImageFreeBlock = GloamingImageFree;

// A rectangle of a grey image, on the same pixels.
ImageRecord ImageSubView(ImageRecord src, const Rect& rect);
// The first plane of bytes, as far as `dst` reaches.
void ImageCopyPlane(const ImageRecord& src, ImageRecord dst);

}  // namespace lowlux::gloaming
