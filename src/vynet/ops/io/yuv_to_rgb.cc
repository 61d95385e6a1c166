// The NV21ToRGB and YV12ToRGB kernels: a 4:2:0 image as the Input kernel leaves it becomes three
// planes. An odd last row or column shares the chroma of the one before it.
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr int kGrey = 128;
constexpr int kColours = 3;

// Full-range BT.601; u and v are measured from grey. Floats are neither rounded nor clamped.
template <typename T>
std::array<T, kColours> rgbOf(int y, int u, int v) {
  if constexpr (std::is_same_v<T, float>) {
    return {y + 1.402f * v, y - 0.34414f * u - 0.71414f * v, y + 1.772f * u};
  } else {
    const auto plusLuma = [y](i32 q16) { return clampTo<u8>(y + ((q16 + (1 << 15)) >> 16)); };
    return {plusLuma(91881 * v), plusLuma(-22544 * u - 46793 * v), plusLuma(116130 * u)};
  }
}

struct Chroma {
  const u8* u;
  const u8* v;
  int step;  // from one sample to the next
};

// Below the luma rows: in the second channel, or in the rest of the only one.
Chroma chromaOf(nn::Tensor<const u8> src, Layout layout, int lumaRows) {
  const u8* start = src.row(0, lumaRows);
  if (layout == VYN_LAYOUT_YV12) return {start + src.planePitch / 2, start, 1};
  return layout == VYN_LAYOUT_NV12 ? Chroma{start, start + 1, 2} : Chroma{start + 1, start, 2};
}

template <typename T>
void convert(nn::Tensor<const u8> src, Layout layout, ColorOrder order, nn::Tensor<T> dst) {
  const Chroma chroma = chromaOf(src, layout, dst.height);
  const Point<int> last = {dst.width / 2 - 1, dst.height / 2 - 1};
  const bool hasChroma = last.x >= 0 && last.y >= 0;
  for (int y = 0; y < dst.height; ++y) {
    for (int x = 0; x < dst.width; ++x) {
      const i64 at =
          i64{std::min(y / 2, last.y)} * src.rowPitch + std::min(x / 2, last.x) * chroma.step;
      const auto rgb = rgbOf<T>(src.at(0, y, x), hasChroma ? chroma.u[at] - kGrey : 0,
                                hasChroma ? chroma.v[at] - kGrey : 0);
      for (int c = 0; c < kColours; ++c)
        dst.at(c, y, x) = rgb[order == VYN_COLORORDER_RGB ? c : kColours - 1 - c];
    }
  }
}

bool holdsImageFor(const VynTensor& in, const VynTensor& out) {
  const bool stacked = in.dims.c == 1 && in.layout != VYN_LAYOUT_YV12;
  const bool hasRows = stacked ? in.dims.h >= out.dims.h + out.dims.h / 2
                               : in.dims.c >= 2 && in.dims.h == out.dims.h;
  return hasRows && in.dims.n == out.dims.n && in.dims.w == out.dims.w && out.dims.c == kColours;
}

// The names that a path and its inner routine go by in messages.
struct Path {
  const char* name;
  const char* inner;
};

template <typename T>
Result convertItems(const Layer& layer, bool knowsLayout, Path path) {
  const ColorOrder order = layer.params<YuvToRgbParams>().order;
  if (layer.output().dims.n == 0) return kOk;
  if (knowsLayout && order <= VYN_COLORORDER_BGR && holdsImageFor(layer.input(), layer.output())) {
    forEachItem<u8, T>(layer,
                       [&](auto src, auto dst) { convert(src, layer.input().layout, order, dst); });
    return kOk;
  }
  report(kErrUnsupported, path.inner, "[ERROR] Unsupported Input Data Layout.");
  report(kErrUnsupported, path.name, "[ERROR] %s", path.inner);
  return report(kErrUnsupported, thisFile(), "[ERROR] %s", path.name);
}

Result checkTypes(const Layer& layer, const char* name) {
  if (isU8(layer.input()) && (isU8(layer.output()) || isFloat(layer.output()))) return kOk;
  return report(kErrUnsupported, thisFile(),
                "Error: Unsupported data element type in %s (input:%d output:%d).", name,
                layer.input().dataType, layer.output().dataType);
}

}  // namespace

Result mf_Vyn_NV21ToRGB_OpEnv_Forward(const Layer& layer) {
  constexpr Path kToFloats = {"mf_Vyn_NV21ToRGB_OpEnv_FL_Neon",
                              "mf_Vyn_NV21ToRGB_Neon_FL_Inferface"};
  constexpr Path kToBytes = {"mf_Vyn_NV21ToRGB_Quant_OpEnv_U8_Neon",
                             "mf_Vyn_NV21ToRGB_Neon_Quant_Inferface"};
  if (const Result result = checkTypes(layer, "nv21torgb")) return result;
  const Layout layout = layer.input().layout;
  const bool semiPlanar = layout == VYN_LAYOUT_NV21 || layout == VYN_LAYOUT_NV12;
  return isU8(layer.output()) ? convertItems<u8>(layer, semiPlanar, kToBytes)
                              : convertItems<float>(layer, semiPlanar, kToFloats);
}

Result mf_Vyn_YV12ToRGB_OpEnv_Forward(const Layer& layer) {
  constexpr Path kToBytes = {"mf_Vyn_YV12ToRGB_OpEnv_U8_Neon",
                             "mf_Vyn_YV21ToRGB_Neon_Quant_Inferface"};
  if (const Result result = checkTypes(layer, "yv12torgb")) return result;
  if (isFloat(layer.output()))
    return report(kErrUnsupported, thisFile(), "[ERROR] mf_Vyn_YV12ToRGB_OpEnv_FL_Neon");
  return convertItems<u8>(layer, layer.input().layout == VYN_LAYOUT_YV12, kToBytes);
}

}  // namespace lowlux::vynet
