// Brings a frame into the geometry of the anchor, to which the others are aligned.
#pragma once

#include <optional>

#include "base/image.h"
#include "core/motion/motion_model.h"

namespace lowlux {

// dst(v) = src(model(v)) within `area` of `dst`, or within all of it. Pixels whose source lies
// outside the frame are not written, so `dst` should start as a copy of `src`. The images are
// separate, of one format, and `src` is at least as large. The model is used in single precision.
//
// Grey, planar 4:4:4, NV12 and NV21 images are sampled bilinearly at 1/16 pixel, chroma pairs by
// nearest neighbour. So are 16-bit Bayer mosaics, colour by colour, and kGray10Packed, taken as
// three 16-bit samples a pixel. Other formats are not written. Returns the rectangle within which
// no pixel was left out for want of a source; it may be empty, and may reach beyond `area`.
//
// A model that rounds to a shift by whole pixels is a wicken::imageCopyShifted, if that takes the
// format. It returns the rectangle that was written when an area is given, else the whole image.
Rect warpImage(const ImageRecord& src, ImageRecord dst, const MotionModel& model,
               std::optional<Rect> area = std::nullopt);

// The same for a whole NV12 or NV21 frame of even size, without a copy of it to start from. The
// moved frame is made in `spare`, an image like it whose pixels nobody needs, and the two records
// change places. Pixels without a source stay as they were.
Rect warpFrame(ImageRecord& frame, ImageRecord& spare, const MotionModel& model);

// Copies the samples that lie outside `rect` between planes of one size; all when it is empty.
void copyImageOutsideRect(ConstPlane<u8> src, Plane<u8> dst, const Rect& rect);
// The same for grey or planar 4:4:4 images of one format and size. Leaves others alone.
void copyImageOutsideRect(const ImageRecord& src, ImageRecord dst, const Rect& rect);

}  // namespace lowlux
