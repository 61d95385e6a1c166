/*
 * Changes saturation by moving the channels away from or towards the middle of the highest and
 * lowest one, which keeps the lightness. withFormula picks the formula from the sign of the
 * amount, once for a whole picture, and the same formulas serve single colours and planes. For
 * planes, each range of rows is first summed for the mean and then overwritten in place.
 */
#include "core/tones/saturation.h"

#include <atomic>

#include "base/parallel.h"
#include "base/plane_ops.h"

namespace lowlux {
namespace {

constexpr int kHighestChannel = 254;

// Takes an 8-bit colour that is not grey. The gain ends at full saturation, so the results fit.
struct Saturate {
  double share;

  Rgb operator()(Rgb colour) const {
    const double spread = (colour.highest() - colour.lowest()) / 255.0;
    const double extremes = (colour.highest() + colour.lowest()) / 255.0;
    const double saturation = spread / (extremes < 1 ? extremes : 2 - extremes);
    // At 20 percent the gain is 1 / 0.8 - 1 = 0.25, which takes a saturation of 0.5 to 0.625. At
    // 60 percent it would pass 1, so the gain becomes 1 / 0.5 - 1 = 1, which just reaches it. The
    // divisor is never 0, since 1 - share is used only while it exceeds the saturation.
    const double gain = 1 / (share + saturation >= 1 ? saturation : 1 - share) - 1;
    const double grey = 255 * (extremes / 2);
    const auto move = [=](int c) { return static_cast<i32>(c + (c - grey) * gain); };
    return {move(colour.r), move(colour.g), move(colour.b)};
  }
};

struct Desaturate {
  double share;

  Rgb operator()(Rgb colour) const {
    const double grey = 255 * ((colour.highest() + colour.lowest()) / 255.0 / 2);
    // `share` is negative here: -0.4 leaves 0.6 of each distance from grey.
    const auto move = [=, this](int c) { return truncateTo<i32>(grey + (c - grey) * (1 + share)); };
    return {move(colour.r), move(colour.g), move(colour.b)};
  }
};

template <typename Use>
auto withFormula(int amount, Use use) {
  if (amount > 0) return use(Saturate{amount / 100.0});
  if (amount < 0) return use(Desaturate{amount / 100.0});
  return use([](Rgb colour) { return colour; });
}

template <typename Formula>
Rgb adjusted(Rgb colour, Formula formula) {
  // Grey has no saturation to scale, and for black or white Saturate would divide 0 by 0.
  return colour.lowest() == colour.highest() ? colour : formula(colour);
}

// `mask` is all ones or all zeros. With a condition in its place the row does not vectorise.
u8 pick(i32 mask, i32 ifSet, i32 ifClear) {
  return static_cast<u8>((mask & ifSet) | (~mask & ifClear));
}

template <typename Formula>
[[gnu::flatten]] void adjustRow(u8* y, u8* u, u8* v, int width, Formula formula) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    const Yuv before{y[x], u[x], v[x]};
    const Rgb colour = yuvToRgbQ15(before.y, before.u, before.v);
    const Rgb changed = adjusted(colour.clamped(255), formula);
    const Yuv after = rgbToYuv8(changed.r, changed.g, changed.b);
    // Either term is negative for a channel below 0 or above 254, and the shift spreads its sign
    // bit over the mask. A highest channel of 255 gives -1, all ones, and the pixel keeps its old
    // values.
    const i32 outside = (colour.lowest() | (kHighestChannel - colour.highest())) >> 31;
    y[x] = pick(outside, before.y, after.y);
    u[x] = pick(outside, before.u, after.u);
    v[x] = pick(outside, before.v, after.v);
  }
}

struct RgbSums {
  std::atomic<i64> r = 0, g = 0, b = 0;

  void add(ConstPlane<u8> y, ConstPlane<u8> u, ConstPlane<u8> v) {
    // Local sums keep the atomics out of the pixel loop; each range touches them once.
    i64 red = 0, green = 0, blue = 0;
    forEachSample(
        [&](u8 luma, u8 cb, u8 cr) {
          const Rgb colour = yuvToRgbQ15(luma, cb, cr).clamped(255);
          red += colour.r;
          green += colour.g;
          blue += colour.b;
        },
        y, u, v);
    r += red;
    g += green;
    b += blue;
  }

  int meanLevel(i64 pixels) const {
    // Each mean is truncated before the three are averaged: 10.5, 10.5 and 11 give 31 / 3 = 10.
    return static_cast<int>((r / pixels + g / pixels + b / pixels) / 3);
  }
};

}  // namespace

Rgb adjustSaturation(Rgb colour, int amount) {
  return withFormula(amount, [=](auto formula) { return adjusted(colour, formula); });
}

int applySaturation(Plane<u8> y, Plane<u8> u, Plane<u8> v, int amount) {
  RgbSums before;
  withFormula(amount, [&](auto formula) {
    parallelFor({0, y.height}, partsFor(y.size()), [&](Range rows) {
      // Must come before adjustRow, which overwrites these rows.
      before.add(y.rows(rows), u.rows(rows), v.rows(rows));
      for (int row = rows.begin; row < rows.end; ++row) {
        adjustRow(y.row(row), u.row(row), v.row(row), y.width, formula);
      }
    });
  });
  return before.meanLevel(y.size().area());
}

}  // namespace lowlux
