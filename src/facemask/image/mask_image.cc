#include "facemask/image/mask_image.h"

#include <cassert>

#include "base/plane_ops.h"
#include "facemask/image/colour_kernels.h"

namespace lowlux::facemask {
namespace {

using enum MaskFormat;

constexpr int kPitchStep = 4;

int planeCount(const Layout& layout) { return layout.components[2].plane + 1; }

// The bytes that a plane's pixels take up.
Size byteSize(const Layout& layout, int plane, Size size) {
  const Size samples = plane == 0 ? size : layout.chromaSize(size);
  return {samples.width * layout.components[plane].step, samples.height};
}

Plane<u8> bytesOf(MaskImage image, int plane) {
  const Size size = byteSize(*layoutOf(image.format), plane, image.size);
  return {image.planes[plane], size.width, size.height, image.pitches[plane]};
}

bool canRepack(MaskFormat from, MaskFormat to) {
  if (to == kPacked422) return isSubsampled(from);
  return to == kYuv444 && (from == kVu420 || from == kUv420 || from == kPacked422);
}

bool hasBgrKernels(MaskFormat format) {
  return format == kYuv444 || format == kPacked422 || format == kVu420;
}

template <typename Pixel>
bool matches(const MaskImage& image, Size rasterSize) {
  const Layout* layout = layoutOf(image.format);
  return layout && layout->components[0].step == sizeof(Pixel) && image.size == rasterSize;
}

}  // namespace

const Layout* layoutOf(MaskFormat format) {
  switch (format) {
    case kBgr:
    case kYuv444:
      return &kTriples;
    case kPacked422:
      return &kYuyvLayout;
    case kVu420:
      return &kNv21Layout;
    case kUv420:
      return &kNv12Layout;
    case kPlanar420:
      return &kI420Layout;
    case kSemiPlanar422:
      return &kNv16Layout;
    case kPlanar422:
      return &kI422Layout;
    default:
      return nullptr;
  }
}

OwnedMaskImage::OwnedMaskImage(MemoryManager* memory, MaskFormat ofFormat, Size ofSize)
    : MaskImage{ofFormat, {std::max(ofSize.width, 0), std::max(ofSize.height, 0)}} {
  assert(layoutOf(format));
  const Layout& layout = *layoutOf(format);
  if (size.width > std::numeric_limits<int>::max() / kPitchStep) throw std::bad_alloc();
  std::array<i64, 4> starts{};
  for (int plane = 0; plane < planeCount(layout); ++plane) {
    const Size bytes = byteSize(layout, plane, size);
    pitches[plane] = roundUp(bytes.width, kPitchStep);
    starts[plane + 1] = starts[plane] + i64{pitches[plane]} * bytes.height;
  }
  bytes_ = Buffer<u8>(memory, starts[planeCount(layout)]);
  std::ranges::fill(bytes_, 0);
  for (int plane = 0; plane < planeCount(layout); ++plane) {
    planes[plane] = bytes_.data() + starts[plane];
  }
}

FaceMaskStatus MaskImageCreate(MemoryManager* memory, MaskFormat format, Size size,
                               OwnedMaskImage& image) {
  if (!layoutOf(format)) return FaceMaskErrFormat;
  image = OwnedMaskImage(memory, format, size);
  return FaceMaskOk;
}

FaceMaskStatus MaskImageCopy(const MaskImage& src, MaskImage dst) {
  if (src.format != dst.format || !layoutOf(src.format)) return FaceMaskErrFormat;
  if (src.size != dst.size) return FaceMaskErrBadValue;
  for (int plane = 0; plane < planeCount(*layoutOf(src.format)); ++plane) {
    copyPlane(bytesOf(src, plane), bytesOf(dst, plane));
  }
  return FaceMaskOk;
}

FaceMaskStatus MaskImageConvert(const MaskImage& src, MaskImage dst) {
  if (src.size != dst.size) return FaceMaskErrBadValue;
  if (src.format == dst.format) return MaskImageCopy(src, dst);
  if (src.format == kBgr && hasBgrKernels(dst.format)) {
    const BgrToYuvKernel& kernel = dst.format == kVu420       ? MaskBgrToNv21
                                   : dst.format == kPacked422 ? MaskBgrToYuyv
                                                              : MaskBgrToYuv444;
    kernel(src.planeSet(), dst.planeSet(), src.size);
  } else if (dst.format == kBgr && hasBgrKernels(src.format)) {
    YuvToBgrKernel{*layoutOf(src.format)}(src.planeSet(), dst.planeSet(), src.size);
  } else if (canRepack(src.format, dst.format)) {
    const Components out = dst.components();
    forEachColour(src, [&](MaskPoint pixel, Colour colour) { out.setColour(pixel, colour); });
  } else {
    return FaceMaskErrFormat;
  }
  return FaceMaskOk;
}

template <typename Pixel>
FaceMaskStatus MaskImageToRaster(const MaskImage& image, Plane<Pixel> raster) {
  if (!matches<Pixel>(image, raster.size())) return FaceMaskErrBadValue;
  const Plane<u8> bytes = bytesOf(image, 0);
  for (int y = 0; y < bytes.height; ++y) MMemCpy(raster.row(y), bytes.row(y), bytes.width);
  return FaceMaskOk;
}

template <typename Pixel>
FaceMaskStatus MaskRasterToImage(ConstPlane<Pixel> raster, MaskImage image) {
  if (!matches<Pixel>(image, raster.size())) return FaceMaskErrBadValue;
  const Plane<u8> bytes = bytesOf(image, 0);
  for (int y = 0; y < bytes.height; ++y) MMemCpy(bytes.row(y), raster.row(y), bytes.width);
  return FaceMaskOk;
}

template FaceMaskStatus MaskImageToRaster(const MaskImage&, Plane<u8>);
template FaceMaskStatus MaskImageToRaster(const MaskImage&, Plane<Colour>);
template FaceMaskStatus MaskRasterToImage<u8>(ConstMask, MaskImage);
template FaceMaskStatus MaskRasterToImage<Colour>(ConstColourPlane, MaskImage);

}  // namespace lowlux::facemask
