/*
 * Turns 8-bit images with one chroma sample for 2x2 pixels into three colour planes, float or u8.
 * An entry point checks the element types and walks the items of the batch. For each item a
 * routine tests the layout, convertChecked tests colour order and sizes, and convert then works
 * without further checks, so it relies on those tests having passed.
 */
#include "vynet/ops/io/yuv_to_rgb.h"

#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr int kGrey = 128;
constexpr int kColours = 3;

// Full-range BT.601; u and v are measured from grey.
template <typename T>
std::array<T, kColours> rgbOf(int y, int u, int v) {
  if constexpr (std::is_same_v<T, float>) {
    // Neither rounded nor clamped: y = 200 with v = 100 gives a red of 340.2.
    return {y + 1.402f * v, y - 0.34414f * u - 0.71414f * v, y + 1.772f * u};
  } else {
    // The factors are scaled by 65536, and adding half of that before the shift rounds to the
    // nearest. 91881 * 100 comes to 140, so y = 200 gives a red of 340, which is clamped to 255.
    const auto plusLuma = [y](i32 q16) { return clampTo<u8>(y + ((q16 + (1 << 15)) >> 16)); };
    return {plusLuma(91881 * v), plusLuma(-22544 * u - 46793 * v), plusLuma(116130 * u)};
  }
}

// Points into the source image and owns nothing. It has no row pitch, because chroma rows are
// stepped by the pitch of the source in each layout.
struct Chroma {
  const u8* u;
  const u8* v;
  int step;  // from one sample to the next
};

// Chroma is in channel 1 or, with a single channel, right under the lumaRows rows of luma. YV12
// has its V plane first and U half a plane pitch later. NV12 starts its pairs with U; any other
// layout is read as V first.
Chroma chromaOf(nn::Tensor<const u8> src, Layout layout, int lumaRows) {
  const u8* start = src.channels > 1 ? src.row(1, 0) : src.row(0, lumaRows);
  if (layout == VYN_LAYOUT_YV12) return {start + src.planePitch / 2, start, 1};
  return layout == VYN_LAYOUT_NV12 ? Chroma{start, start + 1, 2} : Chroma{start + 1, start, 2};
}

template <typename T>
void convert(nn::Tensor<const u8> src, Layout layout, ColorOrder order, nn::Tensor<T> dst) {
  const Chroma chroma = chromaOf(src, layout, dst.height);
  // An odd size has no chroma sample for its last pixel, which borrows the one before: with 5
  // columns last.x is 1, while x = 4 would ask for sample 2.
  const Point<int> last = {dst.width / 2 - 1, dst.height / 2 - 1};
  // An image one pixel wide or high has no chroma sample at all. It comes out grey, and the chroma
  // pointers are not read.
  const bool hasChroma = last.x >= 0 && last.y >= 0;
  for (int y = 0; y < dst.height; ++y) {
    for (int x = 0; x < dst.width; ++x) {
      const i64 at =
          i64{std::min(y / 2, last.y)} * src.rowPitch + std::min(x / 2, last.x) * chroma.step;
      const auto rgb = rgbOf<T>(src.at(0, y, x), hasChroma ? chroma.u[at] - kGrey : 0,
                                hasChroma ? chroma.v[at] - kGrey : 0);
      for (int c = 0; c < kColours; ++c) {
        dst.at(c, y, x) = rgb[order == VYN_COLORORDER_RGB ? c : kColours - 1 - c];
      }
    }
  }
}

bool holdsImageFor(nn::Shape src, Layout layout, nn::Shape dst) {
  // A single channel must hold half as many rows again as the luma, 720 for a height of 480, and
  // may hold more. YV12 always needs a second channel, since chromaOf finds its U plane by halving
  // that channel's pitch.
  const bool stacked = src.channels == 1 && layout != VYN_LAYOUT_YV12;
  const bool hasRows = stacked ? src.height >= dst.height + dst.height / 2
                               : src.channels >= 2 && src.height == dst.height;
  return hasRows && src.width == dst.width && dst.channels == kColours;
}

Result reportLayout(Origin origin) {
  return report(kErrUnsupported, origin, "[ERROR] Unsupported Input Data Layout.");
}

template <typename T>
Result convertChecked(nn::ConstTensor<u8> src, Layout layout, ColorOrder order, nn::Tensor<T> dst,
                      Origin origin) {
  // convert would treat any order but RGB as BGR, so unknown codes have to stop here.
  if (order > VYN_COLORORDER_BGR || !holdsImageFor(src.shape(), layout, dst.shape())) {
    return reportLayout(origin);
  }
  convert(src, layout, order, dst);
  return kOk;
}

template <typename T, typename Routine>
Result convertItems(const Layer& layer, Routine routine) {
  const VynTensor& in = layer.input();
  const VynTensor& out = layer.output();
  // Different item counts fail before anything is converted. A failing item ends the loop, but the
  // items before it have already been written.
  Result result = in.dims.n == out.dims.n ? kOk : kErrUnsupported;
  for (int n = 0; n < out.dims.n && result == kOk; ++n) {
    result = routine(itemOf<const u8>(in, n), in.layout, layer.params<YuvToRgbParams>().order,
                     itemOf<T>(out, n));
  }
  return result;
}

Result checkTypes(const Layer& layer, const char* name) {
  if (isU8(layer.input()) && (isU8(layer.output()) || isFloat(layer.output()))) return kOk;
  return report(kErrUnsupported, thisFile(),
                "Error: Unsupported data element type in %s (input:%d output:%d).", name,
                layer.input().dataType, layer.output().dataType);
}

}  // namespace

Result mf_Vyn_NV21ToRGB_Neon_FL_Inferface(nn::ConstTensor<u8> src, Layout layout, ColorOrder order,
                                          nn::Tensor<float> dst) {
  if (!isSemiPlanar(layout)) return reportLayout(__func__);
  return convertChecked(src, layout, order, dst, __func__);
}

Result mf_Vyn_NV21ToRGB_Neon_Quant_Inferface(nn::ConstTensor<u8> src, Layout layout,
                                             ColorOrder order, nn::Tensor<u8> dst) {
  if (!isSemiPlanar(layout)) return reportLayout(__func__);
  return convertChecked(src, layout, order, dst, __func__);
}

Result mf_Vyn_YV21ToRGB_Neon_Quant_Inferface(nn::ConstTensor<u8> src, Layout layout,
                                             ColorOrder order, nn::Tensor<u8> dst) {
  if (layout != VYN_LAYOUT_YV12) return reportLayout(__func__);
  return convertChecked(src, layout, order, dst, __func__);
}

Result mf_Vyn_NV21ToRGB_OpEnv_Forward(const Layer& layer) {
  if (const Result result = checkTypes(layer, "nv21torgb")) return result;
  if (isFloat(layer.output())) {
    return report(
        report(convertItems<float>(layer, mf_Vyn_NV21ToRGB_Neon_FL_Inferface),
               "mf_Vyn_NV21ToRGB_OpEnv_FL_Neon", "[ERROR] mf_Vyn_NV21ToRGB_Neon_FL_Inferface"),
        thisFile(), "[ERROR] mf_Vyn_NV21ToRGB_OpEnv_FL_Neon");
  }
  return report(report(convertItems<u8>(layer, mf_Vyn_NV21ToRGB_Neon_Quant_Inferface),
                       "mf_Vyn_NV21ToRGB_Quant_OpEnv_U8_Neon",
                       "[ERROR] mf_Vyn_NV21ToRGB_Neon_Quant_Inferface"),
                thisFile(), "[ERROR] mf_Vyn_NV21ToRGB_Quant_OpEnv_U8_Neon");
}

Result mf_Vyn_YV12ToRGB_OpEnv_Forward(const Layer& layer) {
  if (const Result result = checkTypes(layer, "yv12torgb")) return result;
  // checkTypes lets float output pass, but YV12 has only a u8 routine, so it is refused here.
  if (isFloat(layer.output())) {
    return report(kErrUnsupported, thisFile(), "[ERROR] mf_Vyn_YV12ToRGB_OpEnv_FL_Neon");
  }
  return report(
      report(convertItems<u8>(layer, mf_Vyn_YV21ToRGB_Neon_Quant_Inferface),
             "mf_Vyn_YV12ToRGB_OpEnv_U8_Neon", "[ERROR] mf_Vyn_YV21ToRGB_Neon_Quant_Inferface"),
      thisFile(), "[ERROR] mf_Vyn_YV12ToRGB_OpEnv_U8_Neon");
}

}  // namespace lowlux::vynet
