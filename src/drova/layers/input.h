// The layer that turns a caller's image into a feature map.
#pragma once

#include <vector>

#include "drova/execution.h"
#include "drova/feature_map.h"

namespace lowlux::drova {

inline constexpr u32 DROVA_DATA_U8 = 1;
inline constexpr u32 DROVA_DATA_F32 = 116;

// Pixel codes. The first four are layouts of interleaved bytes, and give a plane for each byte.
inline constexpr u32 kPixelRgb = 1;
inline constexpr u32 kPixelBgr = 2;
inline constexpr u32 kPixelGrey = 4;
inline constexpr u32 kPixelRgbx = 8;
inline constexpr u32 DROVA_PIXEL_R_G_B = 16;  // already planes, of bytes or floats
// From one of those four layouts to the planes of another.
constexpr u32 pixelConversion(u32 from, u32 to) { return to << 16 | from; }

// Values of iMeanNormMode. The kernels work with the first only.
inline constexpr u32 kPerChannel = 0;
inline constexpr u32 kPerPixel = 1;
inline constexpr u32 kPerElement = 2;

struct MeanAndNorm {
  u32 iMeanNormMode = kPerChannel;
  u32 iMeanFlag = 0;  // 1: subtract pfMean
  u32 iNormFlag = 0;  // 1: then multiply by pfNorm
  std::vector<float> pfMean = {};
  std::vector<float> pfNorm = {};
};

// Without gaps.
struct CallerImage {
  u32 dataType = DROVA_DATA_U8;
  nn::Shape shape;  // interleaved pixels have a channel for each byte
  const void* data = nullptr;
};

struct PST_DROVAINPIMGPARAM {
  u32 iPixelFormat = DROVA_PIXEL_R_G_B;
  MeanAndNorm meanAndNorm = {};
  CallerImage image = {};  // set before every pass
};

inline constexpr Result kErrConvertNull = 578;
inline constexpr Result kErrConvertSize = 580;
inline constexpr Result kErrResizeU8Null = 610;
inline constexpr Result kErrResizeU8Size = 612;
inline constexpr Result kErrMeanNormShape = 868;

// Interleaved pixels are resized to the output's size; planes must have it.
// Also: dvInpImg_neon, dvInpImg_c.
Result dvInpImg(const PST_DROVAINPIMGPARAM& param, const PST_DROVAIMG& out, Execution how);

// `pixels` has as many as `out`; its width counts bytes. An unknown code writes nothing and is kOk.
Result dvConvertInputPixels(ConstPlane<u8> pixels, u32 code, const PST_DROVAIMG& out);

// resizeBytesLinearly for 1, 3 or 4 channels and at least 2 x 2 pixels.
Result dvResizeImgU8(ConstPlane<u8> src, int channels, Plane<u8> dst);

// Also: dvSubMeanAndNorm_neon, dvSubMeanAndNorm_c.
Result dvSubMeanAndNorm(const PST_DROVAIMG& map, const MeanAndNorm& values, Execution how);

}  // namespace lowlux::drova
