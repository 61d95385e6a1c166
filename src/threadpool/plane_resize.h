// Resizing an 8-bit plane in bands. Source and destination do not overlap. Whatever
// fails, by a result or by std::bad_alloc, has written nothing.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux {

// Scaling from or to a shorter side is kInvalidArgument; copying is not.
inline constexpr int kSmallestScaledSide = 5;

// Fills `dst` from the rectangle `crop` of `src` by the method that suits the sizes.
// kInvalidArgument for a crop that is empty or leaves the source.
[[nodiscard]] Result ResizePlaneParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                                         const Rect& crop = {});

// Whether `crop` stands for all of the source: a right or bottom of 0 means "up to the edge".
bool ResizeCropIsWhole(Size source, const Rect& crop);

// The methods.

// A copy, ResizePlane2x or ResizePlaneBicubic.
[[nodiscard]] Result ResizePlaneNoCrop(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);
// A copy or ResizePlaneBicubicCrop.
[[nodiscard]] Result ResizePlaneCrop(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                                     const Rect& crop);

// To exactly twice the size. Source samples land on even rows and columns; those between are
// (-1, 9, 9, -1) / 16 of their neighbours, rounded along the rows and again along the columns.
[[nodiscard]] Result ResizePlane2x(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

// See BicubicScaler.
[[nodiscard]] Result ResizePlaneBicubic(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);
[[nodiscard]] Result ResizePlaneBicubicCrop(MemoryManager* memory, ConstPlane<u8> src,
                                            Plane<u8> dst, const Rect& crop);

}  // namespace lowlux
