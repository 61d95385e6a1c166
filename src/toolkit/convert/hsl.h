// To three bytes a pixel: hue, saturation and lightness. Red has the hue 0, green 85, blue and grey
// 170. The hue does not wrap: reds that lean toward blue get 0.
#pragma once

#include <span>

#include "toolkit/status.h"

namespace lowlux::toolkit {

void ImgBgrToHslPixel(u8 blue, u8 green, u8 red, u8* hsl);
void ImgBgrToHsl8(std::span<const u8, 24> bgr, std::span<u8, 24> hsl);
void ImgBgrToHsl8Planar(std::span<const u8, 8> blue, std::span<const u8, 8> green,
                        std::span<const u8, 8> red, std::span<u8, 24> hsl);

// The destination is at least 3 x 3 pixels, and the source holds as many.
ImgStatus ImgBgr24ToHsl(ConstPlane<u8> src, Plane<u8> dst);
ImgStatus ImgI420ToHsl(ConstPlane<u8> y, ConstPlane<u8> u, ConstPlane<u8> v, Plane<u8> dst);
// Named from the highest bits down. Fields are widened with zeros, so white comes out greenish.
ImgStatus ImgRgb565ToHsl(ConstPlane<u16> src, Plane<u8> dst);
ImgStatus ImgBgr565ToHsl(ConstPlane<u16> src, Plane<u8> dst);

}  // namespace lowlux::toolkit
