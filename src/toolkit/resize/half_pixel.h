// Bilinear resizes with the centres of pixels on half integers. They truncate, repeat the edges and
// do not smooth before they reduce. Chroma is that of the top left luma sample, never blended.
// Source and destination must not overlap. A source side is 1 to 65536 pixels; a source too thin to
// have chroma counts as grey. An empty destination is ImgOk. W is the destination's width.
#pragma once

#include "base/image.h"
#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// The scratch that is enough for any of these.
constexpr i64 halfPixelScratchBytes(int dstWidth) { return i64{12} * dstWidth; }

// Needs 10 W bytes.
ImgStatus ImgResizePlane(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);

// NV21 or NV12, whatever the records say. A chroma pitch of 0 stands for the luma's. Needs 12 W.
ImgStatus ImgResizeNv21(Scratch scratch, const ImageRecord* src, ImageRecord* dst);
ImgStatus ImgResizeNv21Nearest(Scratch scratch, const ImageRecord* src, ImageRecord* dst);
// Three planes. A chroma pitch of 0 stands for half the luma's. Needs 12 W.
ImgStatus ImgResizeI420(Scratch scratch, const ImageRecord* src, ImageRecord* dst);

// Only those rows of the destination; with chroma they start on an even one.
using ImgResizeBandKernel = ImgStatus(Scratch scratch, const ImageRecord* src, ImageRecord* dst,
                                      Range rows);
ImgResizeBandKernel ImgResizePlaneBand;
ImgResizeBandKernel ImgResizePlaneNearestBand;
ImgResizeBandKernel ImgResizeNv21Band;
ImgResizeBandKernel ImgResizeNv21NearestBand;

// From a luma plane and one of pairs to three planes; all sides are at least 3. The first chroma
// samples coincide. V, U pairs for every other row need 11 W bytes; U, V pairs for every row 10 W.
ImgStatus ImgResizeNv21ToI420(Scratch scratch, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                              Plane<u8> y, Plane<u8> u, Plane<u8> v);
ImgStatus ImgResizeSp422ToI420(Scratch scratch, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                               Plane<u8> y, Plane<u8> u, Plane<u8> v);

}  // namespace lowlux::toolkit
