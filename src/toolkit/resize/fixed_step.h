// Bilinear resizes that start on the first pixel and move on by a step in fixed point. They
// truncate, and from the last pixel on they repeat it. Chroma is picked, never blended, and a
// source too thin to have any counts as grey. Source and destination must not overlap. With a side
// of 0 nothing is written. W is the destination's width in pixels.
#pragma once

#include <optional>

#include "base/image.h"
#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// Three bytes a pixel. Needs 16 W bytes of scratch.
ImgStatus ImgResizeRgb24(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);

// Four bytes a pixel; all sides are at least 3. The crop is in pixels. Needs 20 W bytes.
ImgStatus ImgResizeRgba32(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);
ImgStatus ImgResizeRgba32Crop(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst, const Rect& crop);

// Whole NV21 or NV12 images, given by their luma planes: the chroma rows follow the last luma rows,
// at the same pitch. The step has 16 or 8 fraction bits. Needs 9 W bytes.
ImgStatus ImgResizePlaneQ16(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);
ImgStatus ImgResizePlaneQ8(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);

// From YUYV to NV16. Needs 10 W bytes.
ImgStatus ImgResizeYuyvToSp422(Scratch scratch, const ImageRecord* src, ImageRecord* dst);
// To chroma planes of half the width, and for I420 half the height and sides of at least 3. 9 W.
ImgStatus ImgResizeYuyvToI422(Scratch scratch, ConstPlane<u8> src, Plane<u8> y, Plane<u8> u,
                              Plane<u8> v);
ImgStatus ImgResizeYuyvToI420(Scratch scratch, ConstPlane<u8> src, Plane<u8> y, Plane<u8> u,
                              Plane<u8> v);
// The luma alone. Needs 12 W bytes.
ImgStatus ImgResizeYuyvToGrey(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);
// The source's sides are even. Needs 9 W bytes.
ImgStatus ImgResizeNv21ToYuyv(const ImageRecord* src, ImageRecord* dst, Scratch scratch);

// Y, U and V of every fourth pixel of every other row, inside a rectangle of the three planes. The
// rectangle's left edge moves down to an even column and its right edge to an odd one.
ImgStatus ImgYuyvDecimate(ConstPlane<u8> src, Plane<u8> y, Plane<u8> u, Plane<u8> v,
                          std::optional<Rect> rect = {});

}  // namespace lowlux::toolkit
