/*
 * Brings a source image, or a box of it, to a model's size as a BGR picture. NnModelPrepareInput
 * chooses one of six functions by source format and by whether the model's kind resizes by area.
 * The bilinear YUV way resizes and turns in YUV and converts last, while the area way converts the
 * box first, then resizes and turns BGR pixels. BGR sources are resized by functions that know no
 * angle, so prepareAndTurnRgb adds the turn. Wherever a turn follows, the resize aims at the size
 * before turning, so that the turned picture fits the destination.
 */
#include "drova/mask/prepare_input.h"

#include "drova/mask/image_helpers.h"
#include "drova/mask/nn_model.h"
#include "kernels/border.h"
#include "toolkit/convert/converters.h"
#include "toolkit/resize/fixed_step.h"
#include "toolkit/resize/half_pixel.h"
#include "toolkit/rotate/rotate.h"

namespace lowlux::drova {
namespace {

// A destination of 100 x 60 that is reached by a quarter turn needs a picture of 60 x 100 first.
Size beforeTurning(Size size, int angle) {
  return angle == 90 || angle == 270 ? Size{size.height, size.width} : size;
}

// `size` is the size before the turn. In a picture of 4 x 3, pixel (0, 0) goes to (2, 0) at 90
// degrees, the top right of the 3 x 4 result, and to (0, 3) at 270, its bottom left. Other angles,
// 360 among them, leave the pixel where it is.
Point<int> placeAfterTurning(Point<int> pixel, Size size, int angle) {
  const Point<int> opposite{size.width - 1 - pixel.x, size.height - 1 - pixel.y};
  if (angle == 90) return {opposite.y, pixel.x};
  if (angle == 270) return {pixel.y, opposite.x};
  return angle == 180 ? opposite : pixel;
}

Rect clipped(std::optional<Rect> box, const ImageRecord& image) {
  return toolkit::clippedOrWhole(box, sizeOf(image));
}

Rect clippedInclusive(std::optional<Rect> box, const ImageRecord& image) {
  // The box is clipped while it still includes its right and bottom: in an image 100 wide, a right
  // of 120 becomes 99 and then 100. Clipping first also keeps the step to exclusive edges from
  // overflowing on a huge box.
  if (box) box = exclusive(box->intersected({0, 0, image.i32Width - 1, image.i32Height - 1}));
  return clipped(box, image);
}

// Only describes the picture's memory, which has to outlive the record. The width goes from bytes
// to pixels.
ImageRecord bgrImageOf(Plane<u8> picture) {
  return {kBgr24, picture.width / kColours, picture.height, {picture.data}, {picture.pitch}};
}

// The pixels of a 4:2:0 image that have chroma of their own: all but an odd last row or column.
Rect colouredPartOf(const ImageRecord& image) {
  // A 5 x 5 image gives 4 x 4; one with a side of 1 gives an empty rectangle.
  return {0, 0, roundDown(image.i32Width, 2), roundDown(image.i32Height, 2)};
}

// Of a semi-planar image. Chroma starts with the pair nearest to the rectangle's first pixel.
ImageRecord viewOf(ImageRecord image, const Rect& rect) {
  const Rect coloured = colouredPartOf(image);
  image.ppu8Plane[0] = &lumaOf(image).at(rect.left, rect.top);
  // Clearing the lowest bit moves to the first byte of a pair, so a left of 3 starts at 2. In an
  // image 5 wide, a left of 4 has no pair of its own; the limit makes it 3 and so 2, the last
  // pair. Rows work alike, with one chroma row for two of luma. The coloured part must not be
  // empty, or the index would be negative.
  image.ppu8Plane[1] = &chromaOf(image).at(std::min(rect.left, coloured.right - 1) & ~1,
                                           std::min(rect.top, coloured.bottom - 1) / 2);
  return withSize(image, rect.size());
}

// A copy whose sides are at least 2 pixels: with a side of 1, a resize would find no chroma.
Image thickened(MemoryManager* memory, const ImageRecord& view) {
  const Size size{std::max(view.i32Width, 2), std::max(view.i32Height, 2)};
  Image copy = *wicken::imageCreate(memory, size, view.u32Format);
  // The one column or row of luma is repeated to fill the second.
  padPlane(lumaOf(view), lumaOf(copy.record), {0, 0}, Border::kRepeat);
  const Size coloured = colouredPartOf(copy.record).size();
  ImageRecord colouredCopy = withSize(copy.record, coloured);
  // The view's record is given the copy's even size here; at a width of 1 the pair that viewOf
  // points at would not count as coloured.
  copyPlane(chromaOf(withSize(view, coloured)), chromaOf(colouredCopy));
  return copy;
}

// The turn happens before the conversion, so `convert` runs once, straight into the destination.
Result prepareYuv(const toolkit::Converter& convert, MemoryManager* memory, int angle,
                  const ImageRecord& source, ImageRecord destination, const Rect& rect) {
  if (source.u32Format != convert.from || destination.u32Format != kBgr24 || rect.empty()) {
    return kInvalidArgument;
  }
  // viewOf needs at least one chroma pair in the source, so this check has to come before it.
  if (colouredPartOf(source).empty()) return toolkit::ImgErrUnsupported;
  // At first `cut` only points into the source; it gets memory of its own only if the box is too
  // thin.
  Image cut{viewOf(source, rect), {}};
  if (colouredPartOf(cut.record).empty()) cut = thickened(memory, cut.record);
  const Size size = sizeOf(destination);
  Image resized = *wicken::imageCreate(memory, beforeTurning(size, angle), convert.from);
  Buffer<u8> scratch(memory, toolkit::halfPixelScratchBytes(resized.record.i32Width));
  if (const Result failure = toolkit::ImgResizeNv21(scratch, &cut.record, &resized.record)) {
    return failure;
  }
  // 0 and 360 end here, as does any angle that is not a quarter, half or three-quarter turn.
  if (angle != 90 && angle != 180 && angle != 270) return convert(&resized.record, &destination);

  Image turned = *wicken::imageCreate(memory, size, convert.from);
  // Luma and chroma are turned separately because a chroma pair must move as a unit, with its two
  // bytes in order.
  toolkit::ImgRotatePlane(angle, lumaOf(resized.record), lumaOf(turned.record));
  toolkit::ImgRotateUvPlane(angle, chromaOf(resized.record), chromaOf(turned.record));
  return convert(&turned.record, &destination);
}

// `convert` is taken by value, so the changed step stays within this call.
Result prepareYuvByArea(toolkit::Converter convert, MemoryManager* memory, int angle,
                        const ImageRecord& source, ImageRecord destination, Rect rect) {
  convert.walk.step = {1, 1};  // or it would leave out an odd last row or column of the box
  // An odd last row or column of the image is dropped, as it has no chroma of its own: a box over
  // all of a 5 x 5 image shrinks to 4 x 4. The check for an empty box must follow, since a box on
  // that edge alone has nothing left.
  rect = rect.intersected(colouredPartOf(source));
  if (source.u32Format != convert.from || destination.u32Format != kBgr24 || rect.empty()) {
    return kInvalidArgument;
  }
  const ImageRecord view = viewOf(source, rect);
  OwnedPlane<u8> converted = newPicture(memory, rect.size());
  ImageRecord convertedImage = bgrImageOf(converted);
  if (const Result failure = convert(&view, &convertedImage)) return failure;
  OwnedPlane<u8> resized = newPicture(memory, beforeTurning(sizeOf(destination), angle));
  NnResizeRgb24(converted, resized);
  // Unlike prepareYuv, this way reports an angle that is no multiple of 90 as kInvalidArgument.
  return NnRotateInterleaved(angle, resized, lumaOf(destination), kColours);
}

template <typename Resize>
Result prepareRgb(const ImageRecord& source, ImageRecord destination, bool hasBox, const Rect& rect,
                  Resize resize) {
  if (source.u32Format != kBgr24 || destination.u32Format != kBgr24 || rect.empty()) {
    return kInvalidArgument;
  }
  // A plain copy is enough only without a box and at equal sizes. With a box, even one that covers
  // the whole image, `resize` does the work.
  if (hasBox || sizeOf(source) != sizeOf(destination)) {
    return resize(cropPicture(lumaOf(source), rect), lumaOf(destination));
  }
  copyPlane(lumaOf(source), lumaOf(destination));
  return kOk;
}

// The intermediate picture is needed at every angle, since NnRotateInterleaved cannot work in
// place; at 0 it merely copies.
Result prepareAndTurnRgb(PrepareRgbInput* prepare, MemoryManager* memory, int angle,
                         const ImageRecord& source, ImageRecord destination,
                         std::optional<Rect> box) {
  OwnedPlane<u8> resized = newPicture(memory, beforeTurning(sizeOf(destination), angle));
  if (const Result failure = prepare(memory, source, bgrImageOf(resized), box)) return failure;
  return NnRotateInterleaved(angle, resized, lumaOf(destination), kColours);
}

}  // namespace

Result NnModelPrepareInput(const ImageRecord& source, std::optional<Rect> box, int angle,
                           const NnModelContext& context, u8* input) {
  if (!input) return kInvalidArgument;
  const auto [width, height] = context.config.size;
  // The destination is the caller's memory, with rows exactly 3 * width bytes apart, as NnModelRun
  // expects them.
  const ImageRecord destination = bgrImageOf({input, kColours * width, height, kColours * width});
  const bool byArea = resizesByArea(NnModelGetKind(context.id));
  return reportingOutOfMemory([&] {
    switch (source.u32Format) {
      case kNv21:
        return (byArea ? NnPrepareNv21InputArea : NnPrepareNv21Input)(context.memory, angle, source,
                                                                      destination, box);
      case kNv12:
        return (byArea ? NnPrepareNv12InputArea : NnPrepareNv12Input)(context.memory, angle, source,
                                                                      destination, box);
      // Formats other than BGR also arrive here, and prepareRgb refuses them with
      // kInvalidArgument.
      default:
        return prepareAndTurnRgb(byArea ? NnPrepareRgb24InputArea : NnPrepareRgb24Input,
                                 context.memory, angle, source, destination, box);
    }
  });
}

// The converter also fixes the accepted format: prepareYuv compares the source with its `from`.
Result NnPrepareNv21Input(MemoryManager* memory, int angle, const ImageRecord& source,
                          ImageRecord destination, std::optional<Rect> box) {
  return prepareYuv(toolkit::ImgNv21ToRgb24, memory, angle, source, destination,
                    clipped(box, source));
}

Result NnPrepareNv12Input(MemoryManager* memory, int angle, const ImageRecord& source,
                          ImageRecord destination, std::optional<Rect> box) {
  return prepareYuv(toolkit::ImgNv12ToRgb24, memory, angle, source, destination,
                    clipped(box, source));
}

// The box includes its right and bottom here, hence clippedInclusive, whereas the bilinear
// functions take those edges as exclusive.
Result NnPrepareNv21InputArea(MemoryManager* memory, int angle, const ImageRecord& source,
                              ImageRecord destination, std::optional<Rect> box) {
  return prepareYuvByArea(toolkit::ImgNv21ToRgb24, memory, angle, source, destination,
                          clippedInclusive(box, source));
}

Result NnPrepareNv12InputArea(MemoryManager* memory, int angle, const ImageRecord& source,
                              ImageRecord destination, std::optional<Rect> box) {
  return prepareYuvByArea(toolkit::ImgNv12ToRgb24, memory, angle, source, destination,
                          clippedInclusive(box, source));
}

Result NnPrepareRgb24Input(MemoryManager* memory, const ImageRecord& source,
                           ImageRecord destination, std::optional<Rect> box) {
  return prepareRgb(source, destination, box.has_value(), clipped(box, source),
                    [&](ConstPlane<u8> src, Plane<u8> dst) -> Result {
                      // The scratch memory grows with the destination's width, 16 bytes for each
                      // pixel; the 64-bit factor keeps the product from overflowing.
                      Buffer<u8> scratch(memory, i64{16} * destination.i32Width);
                      return toolkit::ImgResizeRgb24(scratch, src, dst);
                    });
}

Result NnPrepareRgb24InputArea(MemoryManager*, const ImageRecord& source, ImageRecord destination,
                               std::optional<Rect> box) {
  return prepareRgb(source, destination, box.has_value(), clippedInclusive(box, source),
                    [](ConstPlane<u8> src, Plane<u8> dst) {
                      NnResizeRgb24(src, dst);
                      return kOk;
                    });
}

// For 90 and 270 degrees `dst` must have the sides of `src` exchanged. The two must not overlap,
// because pixels are written while others are still to be read.
Result NnRotateInterleaved(int angle, ConstPlane<u8> src, Plane<u8> dst, int bytesPerPixel) {
  // 360 is accepted and acts like 0, but -90 and 450 are refused.
  if (angle < 0 || angle > 360 || angle % 90 != 0 || bytesPerPixel < 1) return kInvalidArgument;
  const Size size{src.width / bytesPerPixel, src.height};
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      const Point<int> to = placeAfterTurning({x, y}, size, angle);
      // All bytes of a pixel move together, which keeps the order of its colours.
      std::copy_n(&src.at(x * bytesPerPixel, y), bytesPerPixel,
                  &dst.at(to.x * bytesPerPixel, to.y));
    }
  }
  return kOk;
}

}  // namespace lowlux::drova
