/*
 * Allocates the engine's images and moves pixels between them, as whole planes, as chroma pairs or
 * as samples of another depth. Image records become bare planes through cornerOf, with a size in
 * bytes or samples taken from the format, so the pitches of source and destination may differ.
 * Allocation settles size and row bytes first and leaves the block itself to allocateImage.
 * Functions that return a Result test their arguments before the first write, so a refused call
 * leaves the destination untouched.
 */
#include "gloaming/denoise/engine_image.h"

#include <algorithm>
#include <array>

#include "base/plane_ops.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/image_block.h"
#include "kernels/byte_pair.h"

namespace lowlux::gloaming {
namespace {

bool isRgb(PixelFormat format) { return format == kBgr24 || format == kRgb24; }
bool hasPairs420(PixelFormat format) { return isSemiPlanar420(format) || isP010(format); }
bool isDeep(PixelFormat format) { return isP010(format) || format == kGray10; }
bool isCopyable(PixelFormat format) {
  return hasPairs420(format) ||
         isAmong(format, {kYuyv, kUyvy, kI420, kI422H, kI444, kGray8, kNv16, kNv61});
}

// The top left corner of one plane, whatever the image's format says.
template <typename T>
Plane<T> cornerOf(ImageRecord image, int index, Size size) {
  // Pitches are in bytes while a Plane steps in samples, so the byte pitch of a plane of 16-bit
  // words must be even.
  return {reinterpret_cast<T*>(image.ppu8Plane[index]), size.width, size.height,
          image.i32Pitch[index] / int{sizeof(T)}};
}

void copyCorner(const ImageRecord& src, ImageRecord dst, int index, Size bytes) {
  copyPlane(cornerOf<u8>(src, index, bytes), cornerOf<u8>(dst, index, bytes));
}

// kInvalidArgument unless the images are alike, kUnsupported unless `supported`.
Result copyPlanes(const ImageRecord& src, ImageRecord dst, bool supported, int firstPlane) {
  // Sizes and formats are compared before support, so unlike images give kInvalidArgument even
  // when neither format is supported. Equal formats let one layout serve both sides.
  if (sizeOf(src) != sizeOf(dst) || src.u32Format != dst.u32Format) return kInvalidArgument;
  if (!supported) return kUnsupported;
  const FormatLayout layout = engineLayoutOf(src.u32Format);
  for (int i = firstPlane; i < layout.planes; ++i) {
    const int rowBytes = static_cast<int>(layout.rowBytes(i, src.i32Width));
    copyCorner(src, dst, i, {rowBytes, layout.rows(i, src.i32Height)});
  }
  return kOk;
}

Plane<u8> pairsOf(ImageRecord image, int index) {
  // Chroma drops an odd last column and row: 7 x 5 pixels give 3 x 2 pairs, or 6 bytes a row.
  // Plane 0 of the same image would be read as 14 bytes a row.
  const int shift = index > 0 ? 1 : 0;
  return cornerOf<u8>(image, index, {2 * (image.i32Width >> shift), image.i32Height >> shift});
}

// kP010Msb keeps its ten bits at the top of the word, the others at the bottom. The highest sample
// is 65472 in the first case and 1023 in the second; 65472 >> 8 and 1023 >> 2 are both 255.
int shiftTo8Bits(PixelFormat deep) { return deep == kP010Msb ? 8 : 2; }

template <typename From, typename To, typename Formula>
void convertDepth(const ImageRecord& src, ImageRecord dst, bool luma, bool chroma,
                  Formula formula) {
  const auto convert = [&](int index, Size size) {
    mapSamples(cornerOf<To>(dst, index, size), formula, cornerOf<From>(src, index, size));
  };
  if (luma) convert(0, sizeOf(src));
  // A pair is two samples, so 7 pixels of width give 6 chroma samples a row. The size of `src`
  // rules both sides, and `dst` must have room for it.
  if (chroma) convert(1, {roundDown(src.i32Width, 2), src.i32Height / 2});
}

}  // namespace

Result GloamingImageAlloc(MemoryManager* memory, Size size, PixelFormat format, Image& image,
                          int lumaPitch, int chromaPitch) {
  if (size.width < 1 || size.height < 1) return kInvalidArgument;
  if (!isCopyable(format) && !isRgb(format) && format != kGray10) return kUnsupported;
  if (hasPairs420(format) || format == kI420) {
    // Trimmed before pitchOf runs, so default pitches follow the even width. A 1 x 8 image becomes
    // 0 x 8 and is refused.
    size = {roundDown(size.width, 2), roundDown(size.height, 2)};
    if (size.area() == 0) return kInvalidArgument;
  }
  const auto pitchOf = [&](int plane, i64 given) {
    const i64 rowBytes = engineLayoutOf(format).rowBytes(plane, size.width);
    return given != 0 ? given : roundUp(rowBytes, kPitchAlignment);
  };
  return allocateImage(memory, size, format,
                       {pitchOf(0, lumaPitch), pitchOf(1, chromaPitch), pitchOf(2, chromaPitch)},
                       image);
}

Image makeImage(MemoryManager* memory, Size size, PixelFormat format, int lumaPitch,
                int chromaPitch) {
  Image image;
  const Result result = GloamingImageAlloc(memory, size, format, image, lumaPitch, chromaPitch);
  // Other results mean a size, format or pitch that the caller had to get right. The assert stops
  // on them; where NDEBUG removes it, they end as std::bad_alloc too.
  assert(result == kOk || result == kOutOfMemory);
  if (result != kOk) throw std::bad_alloc();
  return image;
}

void GloamingImageFree(Image& image) { image = {}; }

Result GloamingImageCopy(const ImageRecord& src, ImageRecord dst) {
  return copyPlanes(src, dst, isCopyable(src.u32Format), 0);
}

Result GloamingImageCopyPlane0(const ImageRecord& src, ImageRecord dst) {
  // Sizes alone are compared. The bytes per sample follow the format of `src`, so `dst` must have
  // samples of the same width.
  if (!Rect::of(sizeOf(dst)).liesIn(sizeOf(src))) return kInvalidArgument;
  copyCorner(src, dst, 0, {dst.i32Width * (isDeep(src.u32Format) ? 2 : 1), dst.i32Height});
  return kOk;
}

Result GloamingImageCopyNV(const ImageRecord& src, ImageRecord dst) {
  return copyPlanes(src, dst, hasPairs420(src.u32Format), 1);
}

// Goes by position in the pair and not by U or V, so the order of the chroma is the caller's
// concern. An odd last byte in a row belongs to no pair and is skipped.
void splitPairs(ConstPlane<u8> pairs, Plane<u8> even, Plane<u8> odd) {
  forRows({0, pairs.height}, [=, width = pairs.width / 2](int y) {
    const u8* row = pairs.row(y);
    u8* first = even.row(y);
    u8* second = odd.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      const BytePair pair = loadPair(row, x);
      first[x] = static_cast<u8>(pair.even);
      second[x] = static_cast<u8>(pair.odd);
    }
  });
}

void mergePairs(ConstPlane<u8> even, ConstPlane<u8> odd, Plane<u8> pairs) {
  forRows({0, pairs.height}, [=, width = pairs.width / 2](int y) {
    const u8* first = even.row(y);
    const u8* second = odd.row(y);
    u8* row = pairs.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) storePair(row, x, first[x], second[x]);
  });
}

void GloamingImageSplitUV(const ImageRecord& src, Plane<u8> even, Plane<u8> odd, int planeIndex) {
  splitPairs(pairsOf(src, planeIndex), even, odd);
}

void GloamingImageMergeUV(ConstPlane<u8> even, ConstPlane<u8> odd, ImageRecord dst,
                          int planeIndex) {
  mergePairs(even, odd, pairsOf(dst, planeIndex));
}

void MaskScaleByFactor(ConstPlane<u8> src, Plane<u8> dst, float factor) {
  // The table is complete before a pixel is written, and each pixel depends on itself alone, which
  // is why work in place is possible. A factor of 0.5 takes 101 to 50.5 + 0.5 = 51; a factor of 2
  // takes 200 past the top, to 255.
  std::array<u8, 256> scaled;
  for (int i = 0; i < 256; ++i) scaled[i] = truncateTo<u8>(static_cast<float>(i) * factor + 0.5f);
  mapSamples(
      dst.crop(Rect::of(src.size())), [&](u8 value) { return scaled[value]; }, src);
}

Result ImageTo8Bit(const ImageRecord& src, ImageRecord dst, bool luma, bool chroma) {
  if (!isDeep(src.u32Format)) return kUnsupported;
  // Chroma that either side lacks is no error: the request is dropped and only luma is converted.
  chroma = chroma && isP010(src.u32Format) && dst.u32Format != kGray8;
  // The limit is for words above the nominal range: at a shift of 2, 1024 gives 256, which would
  // wrap to 0 in a byte.
  convertDepth<u16, u8>(src, dst, luma, chroma, [shift = shiftTo8Bits(src.u32Format)](u16 word) {
    return std::min(word >> shift, 255);
  });
  return kOk;
}

Result ImageFrom8Bit(const ImageRecord& src, ImageRecord dst, bool luma, bool chroma) {
  if (!isDeep(dst.u32Format)) return kUnsupported;
  chroma = chroma && isP010(dst.u32Format) && src.u32Format != kGray8;
  // The new low bits are zero, so at a shift of 2 a byte of 255 becomes 1020 and not 1023.
  // ImageTo8Bit gives each byte back exactly.
  convertDepth<u8, u16>(src, dst, luma, chroma,
                        [shift = shiftTo8Bits(dst.u32Format)](u8 byte) { return byte << shift; });
  return kOk;
}

Result ImageAllocByFormat(MemoryManager* memory, Image& image, Size size, int pitch,
                          PixelFormat format) {
  if (!isRgb(format) && !isAmong(format, {kGray8, kNv21, kI420, kI444})) return kNoSuchLayout;
  if (size.width < 0 || size.height < 0) return kInvalidArgument;
  const FormatLayout layout = engineLayoutOf(format);
  // Feeding the pitch to rowBytes as if it were a width turns pixels into bytes: 100 becomes 300
  // for 24-bit RGB.
  return allocateImage(
      memory, size, format,
      {layout.rowBytes(0, pitch), layout.rowBytes(1, pitch), layout.rowBytes(2, pitch)}, image);
}

ImageRecord ImageSubView(ImageRecord src, const Rect& rect) {
  // The plane is cut as bytes, so the rectangle counts bytes across. The view owns nothing, and
  // the block of `src` must outlive it.
  ImageRecord view = grayImageOf(cornerOf<u8>(src, 0, sizeOf(src)).crop(rect));
  view.u32Format = src.u32Format;
  return view;
}

// Makes no checks, unlike GloamingImageCopyPlane0: `dst` must not be larger than `src`, and a
// pixel counts as one byte.
void ImageCopyPlane(const ImageRecord& src, ImageRecord dst) {
  copyCorner(src, dst, 0, sizeOf(dst));
}

}  // namespace lowlux::gloaming
