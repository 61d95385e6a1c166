/*
 * Changes the size of a map's planes in three ways: by repeating values over blocks, by putting
 * pooled maxima back where they came from, and by bilinear interpolation. dvUpSample picks a
 * kernel by its factor and gives each block of channels its own part of the scales. dvUnpooling_c
 * checks the pooling window and leaves the placing to dvUnpooling_Common. dvResizeBilinear works
 * out the positions of columns and rows once and uses them for every channel.
 */
#include "drova/layers/enlargement.h"

#include <vector>

#include "base/table.h"
#include "nn/layout/resize.h"

namespace lowlux::drova {
namespace {

// Searched by factor; other factors fall back to dvUpSampling_c.
constexpr UpSampling kUpSamplings[] = {dvUpSampling2x_neon, dvUpSampling4x_neon,
                                       dvUpSampling8x_neon, dvUpSampling16x_neon};

// `window` is not empty.
Point<int> firstMaximum(ConstPlane<float> plane, const Rect& window) {
  // Only a strictly larger value replaces the best, so equal maxima resolve to the first in row
  // order: of the rows 3 7 and 7 1 it is the 7 in the upper row.
  Point<int> best{window.left, window.top};
  for (int y = window.top; y < window.bottom; ++y) {
    for (int x = window.left; x < window.right; ++x) {
      if (plane.at(x, y) > plane.at(best.x, best.y)) best = {x, y};
    }
  }
  return best;
}

// `aligned` is 0 or 1 and shortens both lengths. From 3 to 5 values the step is 2 / 4 = 0.5 when
// aligned, so the last position is exactly 2; otherwise it is 0.6 and the last position 2.4.
// dstLength must exceed `aligned`, or the division is by zero.
std::vector<nn::Between<float>> positionsFor(int srcLength, int dstLength, int aligned) {
  const float step = float(srcLength - aligned) / float(dstLength - aligned);
  std::vector<nn::Between<float>> positions;
  for (int i = 0; i < dstLength; ++i) positions.push_back(nn::between(step * i, srcLength));
  return positions;
}

// The _c form's way: a weight for each of the four neighbours.
void resizeByAreas(ConstPlane<float> src, std::span<const nn::Between<float>> columns,
                   std::span<const nn::Between<float>> rows, float* dst) {
  // The weights of the four neighbours add up to 1. `dst` advances by one for each sample and
  // knows no pitch, so the rows are written end to end.
  for (const auto [top, bottom, dy] : rows) {
    for (const auto [left, right, dx] : columns) {
      *dst++ = (1 - dy) * (1 - dx) * src.at(left, top) + (1 - dy) * dx * src.at(right, top) +
               dy * (1 - dx) * src.at(left, bottom) + dy * dx * src.at(right, bottom);
    }
  }
}

}  // namespace

Result UpSampling::operator()(nn::ConstTensor<float> in, const PST_DROVAUPSAMPLEPARAM& param,
                              nn::Tensor<float> out) const {
  // The refusal code also selects the wording of the messages, and whether a wrong number of
  // scales is reported in addition to a wrong size.
  const bool curt = refusal == kErrUpSampling;
  const int scales = param.stScale.size();
  // The products are taken in 64 bits, so that a large stride cannot overflow into a size that
  // seems to fit.
  const bool sizeFits = in.channels == out.channels &&
                        i64{param.iStrideW} * in.width == out.width &&
                        i64{param.iStrideH} * in.height == out.height;
  const bool scalesFit = scales == 1 || scales == in.channels;
  if (!sizeFits) {
    logInfo(
        "%s In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d "
        "\n",
        curt ? "" : "[ERROR]", in.width, out.width, in.height, out.height);
  }
  if (!scalesFit && (sizeFits || curt)) {
    logInfo("%s vector lenth error iScaleLth: %d, ImgChl: %d \n", curt ? " scale" : "[ERROR] Scale",
            scales, in.channels);
  }
  if (!sizeFits || !scalesFit) return refusal;
  nn::enlarge(in, {param.iStrideW, param.iStrideH}, out,
              [&](int c, float value) { return param.stScale[scales == 1 ? 0 : c] * value; });
  return kOk;
}

Result dvUpSample(const PST_DROVAIMG& in, const PST_DROVAUPSAMPLEPARAM& param,
                  const PST_DROVAIMG& out, Execution how) {
  // The portable form takes any pair of strides, equal or not.
  if (how.portable()) return dvUpSampling_c(in.tensor(), param, out.tensor());
  if (param.iStrideH != param.iStrideW) {
    return fail(DROVA_ERR_FAIL,
                "[ERROR] The stride of height is not equal to the width in upsample.\n");
  }
  const UpSampling* kernel = findRow(kUpSamplings, &UpSampling::factor, param.iStrideW);
  if (!kernel) {
    // Serves factors without a row, such as 3. Its own refusal code is replaced by DROVA_ERR_FAIL.
    const bool done = dvUpSampling_c(in.tensor(), param, out.tensor()) == kOk;
    return done ? kOk : fail(DROVA_ERR_FAIL, "[ERROR] dvUpSampling_c\n");
  }
  // When the channel counts differ the kernel gets the whole maps, so that its own check refuses
  // them before anything is sliced.
  if (!how.splits() || in.iImgChnl != out.iImgChnl) {
    return (*kernel)(in.tensor(), param, out.tensor());
  }
  const int scales = param.stScale.size();
  // This has to be checked before the split: a block compares the number of scales with its own
  // channels, and subspan needs a scale for each channel.
  if (scales != 1 && scales != in.iImgChnl) {
    return fail(DROVA_ERR_FAIL, "[ERROR] Scale vector lenth error iScaleLth: %d, ImgChl: %d \n",
                scales, in.iImgChnl);
  }
  return how.inBlocks(in.iImgChnl, [&](Range channels) {
    // The kernel counts channels from 0 within its slice, so the scales must be cut alike:
    // channels 4 to 7 get scales 4 to 7. A single scale serves all blocks unchanged.
    PST_DROVAUPSAMPLEPARAM block = param;
    if (scales != 1) block.stScale = param.stScale.subspan(channels.begin, channels.size());
    return (*kernel)(in.tensor().slice(channels), block, out.tensor().slice(channels));
  });
}

Result dvUnpooling_c(const PST_DROVAIMG& pooled, const PST_DROVAIMG& reference,
                     const PST_DROVAPOOLPARAM& pooling, const PST_DROVAIMG& out) {
  const auto [kernel, stride, dilation, pads] = pooling.window();
  if (pooled.iImgChnl != reference.iImgChnl ||
      std::min({kernel.width, kernel.height, stride.width, stride.height, reference.iImgHgt,
                reference.iImgWth, pooled.iImgHgt, pooled.iImgWth}) < 1) {
    return fail(DROVA_ERR_INVALID_PARAM, "[ERROR] Pooling parameters in unpooling!\n");
  }
  if (!reference.pfImgData || !pooled.pfImgData) {
    return fail(DROVA_ERR_NULL_DATA, "[ERROR] The buf of input is NULL in unpooling!\n");
  }
  // A stride longer than the kernel would leave gaps between the windows, and is refused.
  if (kernel.width < stride.width || kernel.height < stride.height) return DROVA_ERR_INVALID_PARAM;
  if (pooling.stPoolPad.enPadTerm == 1 && pooling.stPoolPad.isZero()) {
    return fail(DROVA_ERR_INVALID_PARAM,
                "[ERROR] The padding parameters of pooling in unpooling!\n");
  }
  const Result result = dvUnpooling_Common(pooled, reference, pooling, out);
  return result == kOk ? kOk : fail(result, "[ERROR] dvUnpooling_Common!\n");
}

Result dvUnpooling_Common(const PST_DROVAIMG& pooled, const PST_DROVAIMG& reference,
                          const PST_DROVAPOOLPARAM& pooling, const PST_DROVAIMG& out) {
  // The output is cleared before the checks, so a call refused below still leaves zeros in it.
  if (out.pfImgData) std::fill_n(out.pfImgData, out.need(), 0.f);
  if (out.shape() != reference.shape()) {
    return fail(DROVA_ERR_FAIL, "[ERROR] The size of output is error in unpooling!\n");
  }
  if (!pooled.pfImgData || !reference.pfImgData || !out.pfImgData) {
    return fail(DROVA_ERR_NULL_DATA,
                "[ERROR] The buf of input or output is NULL in Unpooling_Common!\n");
  }
  if (pooling.enPoolMethod != DROVA_POOL_MAX) {
    return fail(DROVA_ERR_INVALID_PARAM, "[ERROR] Unsupported Pooling Type!\n");
  }
  const auto [kernel, stride, dilation, pads] = pooling.window(pooling.stPoolPad.pads());
  for (int c = 0; c < out.iImgChnl; ++c) {
    for (int y = 0; y < pooled.iImgHgt; ++y) {
      for (int x = 0; x < pooled.iImgWth; ++x) {
        // The padding can put a window partly outside. With kernel 3, stride 2 and a left pad of
        // 1, x = 0 covers columns -1 to 1, cut to 0 and 1.
        const Point<int> corner{x * stride.width - pads.left, y * stride.height - pads.top};
        const Rect window = Rect::at(corner, kernel).intersected(Rect::of(out.size()));
        // firstMaximum needs a window that is not empty, so one that lies wholly in the padding
        // loses its pooled value.
        if (window.empty()) continue;
        const Point<int> place = firstMaximum(reference.tensor().plane(c), window);
        // Overlapping windows can share their maximum; the later one then overwrites the same
        // value's place.
        out.tensor().at(c, place.y, place.x) = pooled.tensor().at(c, y, x);
      }
    }
  }
  return kOk;
}

Result dvResizeBilinear(const PST_DROVAIMG& in, const PST_DROVARESIZEPARAM& param,
                        const PST_DROVAIMG& out, Execution how) {
  // Two values each way keep the divisor in positionsFor at 1 or more when the corners are
  // aligned.
  if (out.iImgWth < 2 || out.iImgHgt < 2 || in.iImgChnl != out.iImgChnl) {
    return fail(DROVA_ERR_RESIZE_SIZE, "Output Image Size Err: %d %d \n", out.iImgHgt, out.iImgWth);
  }
  const std::vector columns = positionsFor(in.iImgWth, out.iImgWth, param.iAlignCorners == 1);
  const std::vector rows = positionsFor(in.iImgHgt, out.iImgHgt, param.iAlignCorners == 1);
  if (how.portable()) {
    for (int c = 0; c < in.iImgChnl; ++c) {
      resizeByAreas(in.tensor().plane(c), columns, rows, out.tensor().row(c, 0));
    }
    return kOk;
  }
  // The blocks share columns and rows, which they only read.
  return how.inBlocks(in.iImgChnl, [&](Range channels) {
    nn::resizeBilinear<float, float>(in.tensor().slice(channels), columns, rows,
                                     out.tensor().slice(channels));
    return kOk;
  });
}

}  // namespace lowlux::drova
