/*
 * Fills a feature map from a caller's image and normalises it in place. dvInpImg sends separate
 * planes to copyPlanes and interleaved pixels to convertPixels, which first resizes the bytes if
 * the sizes differ and then converts them by the pixel code. Once that has succeeded,
 * dvSubMeanAndNorm shifts and scales the map. Bytes become floats of the same value, so 0 to 255
 * keeps its range until then.
 */
#include "drova/layers/input.h"

#include <cstdio>

#include "base/owned_plane.h"
#include "base/table.h"
#include "drova/resize_bytes.h"
#include "nn/layout/strided_copy.h"

namespace lowlux::drova {
namespace {

struct Conversion {
  u32 code;
  int bytesPerPixel;
  int planes;
  std::array<int, 4> bytes;  // of each plane; for grey from colour, of red, green and blue

  // Grey pixels of one byte are simply copied; only wider pixels need the weighted sum.
  bool makesGrey() const { return planes == 1 && bytesPerPixel > 1; }
};

// A plain layout code keeps the order of the bytes, while a combined code reorders or drops some.
// From BGR to RGB the red plane reads byte 2, and from RGBX the fourth byte is left out.
constexpr Conversion kConversions[] = {
    {kPixelRgb, 3, 3, {0, 1, 2}},
    {kPixelBgr, 3, 3, {0, 1, 2}},
    {kPixelGrey, 1, 1, {0}},
    {kPixelRgbx, 4, 4, {0, 1, 2, 3}},
    {pixelConversion(kPixelBgr, kPixelRgb), 3, 3, {2, 1, 0}},
    {pixelConversion(kPixelGrey, kPixelRgb), 1, 3, {0, 0, 0}},
    {pixelConversion(kPixelRgbx, kPixelRgb), 4, 3, {0, 1, 2}},
    {pixelConversion(kPixelRgb, kPixelBgr), 3, 3, {2, 1, 0}},
    {pixelConversion(kPixelGrey, kPixelBgr), 1, 3, {0, 0, 0}},
    {pixelConversion(kPixelRgbx, kPixelBgr), 4, 3, {2, 1, 0}},
    {pixelConversion(kPixelRgb, kPixelGrey), 3, 1, {0, 1, 2}},
    {pixelConversion(kPixelBgr, kPixelGrey), 3, 1, {2, 1, 0}},
    {pixelConversion(kPixelRgbx, kPixelGrey), 4, 1, {0, 1, 2}},
};

// BT.601, in 256ths.
constexpr int greyOf(int red, int green, int blue) {
  // The weights add up to 256, so white stays 255 and no result exceeds a byte.
  return (77 * red + 150 * green + 29 * blue) >> 8;
}

void convertRow(const u8* pixel, const Conversion& conversion, int plane, std::span<float> row) {
  const auto [red, green, blue, unused] = conversion.bytes;
  for (float& value : row) {
    // For grey the bytes name the three colours and `plane` plays no part; otherwise bytes[plane]
    // is the one byte to read from each pixel.
    value = conversion.makesGrey() ? greyOf(pixel[red], pixel[green], pixel[blue])
                                   : pixel[conversion.bytes[plane]];
    pixel += conversion.bytesPerPixel;
  }
}

Result copyPlanes(const CallerImage& image, const PST_DROVAIMG& out, Execution how) {
  const auto [channels, height, width] = image.shape;
  if (image.shape.size() != out.size()) {
    return how.portable()
               ? fail(DROVA_ERR_INVALID_PARAM, "Not Support DROVA_PIXEL_R_G_B with resize. \n")
               : fail(DROVA_ERR_INVALID_PARAM,
                      "Not Support DROVA_PIXEL_R_G_B with resize.(InW:%d, OutW:%d, InH:%d, "
                      "OutH:%d) \n",
                      width, out.iImgWth, height, out.iImgHgt);
  }
  // An image may have more channels than the output; the first ones are copied.
  if (channels < out.iImgChnl) return kErrConvertSize;
  const auto copyFrom = [&](const auto* values) {
    // The source can take the output's shape because width and height were found equal and the
    // caller's planes have no gaps.
    nn::copyStrided(nn::strided(nn::Tensor(values, out.shape())), nn::strided(out.tensor()),
                    out.shape());
  };
  if (image.dataType == DROVA_DATA_F32) {
    copyFrom(static_cast<const float*>(image.data));
  } else if (image.dataType == DROVA_DATA_U8) {
    copyFrom(static_cast<const u8*>(image.data));
  } else {
    return DROVA_ERR_INVALID_PARAM;
  }
  return kOk;
}

Result convertPixels(const CallerImage& image, u32 code, const PST_DROVAIMG& out) {
  if (image.dataType != DROVA_DATA_U8) {
    return fail(DROVA_ERR_INVALID_PARAM, "Interleaved pixels of data type %d \n", image.dataType);
  }
  const auto [channels, height, width] = image.shape;
  // Width and pitch count bytes: 224 pixels of 3 channels make rows of 672.
  const Plane pixels(static_cast<const u8*>(image.data), width * channels, height,
                     width * channels);
  if (image.shape.size() == out.size()) return dvConvertInputPixels(pixels, code, out);
  // The resize comes before the conversion, so this buffer has the output's size but the caller's
  // channels. The lower bound keeps a negative count out of the width; dvResizeImgU8 then refuses
  // the count itself.
  OwnedPlane<u8> resized(nullptr, {out.iImgWth * std::max(channels, 0), out.iImgHgt});
  if (const Result failure = dvResizeImgU8(pixels, channels, resized)) return failure;
  return dvConvertInputPixels(resized, code, out);
}

}  // namespace

Result dvInpImg(const PST_DROVAINPIMGPARAM& param, const PST_DROVAIMG& out, Execution how) {
  if (!param.image.data || !out.pfImgData) return kErrConvertNull;
  const Result result = param.iPixelFormat == DROVA_PIXEL_R_G_B
                            ? copyPlanes(param.image, out, how)
                            : convertPixels(param.image, param.iPixelFormat, out);
  if (result != kOk) return result;
  return logged(dvSubMeanAndNorm(out, param.meanAndNorm, how), "dvSubMeanAndNorm_neon Err: %x \n");
}

Result dvConvertInputPixels(ConstPlane<u8> pixels, u32 code, const PST_DROVAIMG& out) {
  const Conversion* conversion = findRow(kConversions, &Conversion::code, code);
  if (!conversion) return kOk;
  // Width is compared in bytes, so pixels of another layout do not fit even if the image size is
  // right.
  if (pixels.size() != Size{out.iImgWth * conversion->bytesPerPixel, out.iImgHgt} ||
      conversion->planes != out.iImgChnl) {
    return kErrConvertSize;
  }
  if (!pixels.data || !out.pfImgData) return kErrConvertNull;
  for (int c = 0; c < out.iImgChnl; ++c) {
    for (int y = 0; y < out.iImgHgt; ++y) {
      convertRow(pixels.row(y), *conversion, c, {out.tensor().row(c, y), std::size_t(out.iImgWth)});
    }
  }
  return kOk;
}

Result dvResizeImgU8(ConstPlane<u8> src, int channels, Plane<u8> dst) {
  if (!src.data || !dst.data) return kErrResizeU8Null;
  if (channels != 1 && channels != 3 && channels != 4) {
    std::printf("input_channel = %d : not implemented!\n", channels);
    return kErrResizeU8Size;
  }
  // Two pixels each way, with the width again in bytes: 6 for 3 channels.
  if (src.width < 2 * channels || src.height < 2) return kErrResizeU8Size;
  resizeBytesLinearly(src, channels, dst);
  return kOk;
}

Result dvSubMeanAndNorm(const PST_DROVAIMG& map, const MeanAndNorm& values, Execution how) {
  const bool subtracts = values.iMeanFlag == 1;
  const bool scales = values.iNormFlag == 1;
  // The mode is checked even if neither flag is set. The portable form ignores it and goes by
  // channel in any case. Lists may be longer than the map has channels, but not shorter.
  if ((!how.portable() && values.iMeanNormMode != kPerChannel) ||
      (subtracts && std::ssize(values.pfMean) < map.iImgChnl) ||
      (scales && std::ssize(values.pfNorm) < map.iImgChnl)) {
    return fail(kErrMeanNormShape, "Mean Norm Data Shape Err: %d \n", values.iMeanNormMode);
  }
  for (int c = 0; c < map.iImgChnl; ++c) {
    // Without its flag a step gets a neutral value, so one loop serves all four cases. With mean
    // 104 and norm 0.5, 128 becomes 12.
    const float mean = subtracts ? values.pfMean[c] : 0;
    const float norm = scales ? values.pfNorm[c] : 1;
    for (float& value : map.tensor().values(c)) value = norm * (value - mean);
  }
  return kOk;
}

}  // namespace lowlux::drova
