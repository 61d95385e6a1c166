/*
 * Converts runs of pixels between YUV and RGB in place, in 16-bit fixed point or in floating
 * point. Each public function gives a formula for one pixel to mapPixels, which loads the three
 * channels, applies it and clamps the results to bytes. The floating-point versions switch
 * formulas at a column counted from the start of the whole row, so the result doesn't depend on
 * how a row is cut into runs.
 */
#include "toolkit/convert/colour_arithmetic.h"

#include <cmath>

#include "kernels/byte_pair.h"

namespace lowlux::toolkit {
namespace {

constexpr i16 kGrey = 128;

// Every fixed-point formula here fits 16 bits, of which a vector holds twice as many as of 32.
struct Triple {
  i16 first, second, third;
};

// The formula's parameter types choose the arithmetic, as the bytes convert to i16, float or
// double on the call. All three results exist before the first store, because the channels are
// overwritten.
template <typename Formula>
void mapPixels(PixelRun& run, Range pixels, Formula formula) {
  auto& [first, second, third] = run.channels;
  for (int x = pixels.begin; x < pixels.end; ++x) {
    const Triple result = formula(first[x], second[x], third[x]);
    first[x] = static_cast<u8>(clampToByte(result.first));
    second[x] = static_cast<u8>(clampToByte(result.second));
    third[x] = static_cast<u8>(clampToByte(result.third));
  }
}

// One formula for the columns left of `boundary`, another from there on.
template <typename Left, typename Right>
void mapPixelsByColumn(PixelRun& run, int boundary, Left left, Right right) {
  // For a boundary of 32, a run of 30 pixels from column 20 splits at 12, and one from column 40
  // at 0.
  const int split = std::clamp(boundary - run.left, 0, run.count);
  mapPixels(run, {0, split}, left);
  mapPixels(run, {split, run.count}, right);
}

constexpr i16 floorQ5(int value) { return static_cast<i16>(value) >> 5; }

template <int kBlueQ7, int kRedQ7>
void yuvWithFactors(PixelRun& run) {
  mapPixels(run, {0, run.count}, [](i16 r, i16 g, i16 b) {
    // The weights add up to 64, so the sum is at most 16320 and a grey pixel keeps its level.
    const i16 y = static_cast<i16>(19 * r + 38 * g + 7 * b) >> 6;
    // Pure blue has y = 27, and with a factor of 72 its U is (228 * 72 >> 7) + 128 = 256, which
    // mapPixels clamps.
    const auto chroma = [](int scaled) -> i16 { return (static_cast<i16>(scaled) >> 7) + kGrey; };
    return Triple{y, chroma((b - y) * kBlueQ7), chroma((r - y) * kRedQ7)};
  });
}

struct Weights {
  double r, g, b;

  i16 inFloats(float red, float green, float blue) const {
    return truncateTo<i16>(float(r) * red + float(g) * green + float(b) * blue);
  }
  // Only the green product is rounded by itself. The order matters, as a change in the last bit
  // can move a truncated result by a level.
  double fused(double red, double green, double blue) const {
    return std::fma(blue, b, std::fma(red, r, green * g));
  }
};

constexpr Weights kLuma{0.299, 0.587, 0.114};
// Both difference rows add up to 0, so greys land on 128.
constexpr Weights kBlueDifference{-0.1687, -0.3313, 0.5};
constexpr Weights kRedDifference{0.5, -0.4187, -0.0813};

}  // namespace

void rgbRounded(PixelRun& run) {
  mapPixels(run, {0, run.count}, [](i16 y, i16 u, i16 v) {
    // The 16 is half a step of the five fraction bits. For y = 100, v = 130, red is (3216 + 90) >>
    // 5 = 103, where rgbByTerms gets 100 + 2 = 102.
    const int base = 32 * y + 16;
    return Triple{floorQ5(base + 45 * (v - kGrey)),
                  floorQ5(base - 11 * (u - kGrey) - 23 * (v - kGrey)),
                  floorQ5(base + 57 * (u - kGrey))};
  });
}

void rgbByTerms(PixelRun& run) {
  mapPixels(run, {0, run.count}, [](i16 y, i16 u, i16 v) {
    return Triple{i16(y + floorQ5(45 * (v - kGrey))),
                  i16(y - floorQ5(11 * (u - kGrey)) - floorQ5(23 * (v - kGrey))),
                  i16(y + floorQ5(57 * (u - kGrey)))};
  });
}

void rgbInFloats(PixelRun& run) {
  static constexpr float kGreenOfU = -0.344f;
  static constexpr float kGreenOfV = -0.714f;
  const auto with = [](auto green) {
    return [green](float y, float u, float v) {
      return Triple{truncateTo<i16>(y + 1.402f * (v - kGrey)),
                    truncateTo<i16>(green(y, u - kGrey, v - kGrey)),
                    truncateTo<i16>(y + 1.772f * (u - kGrey))};
    };
  };
  mapPixelsByColumn(run, roundDown(run.rowWidth, 16), with([](float y, float u, float v) {
                      return y + (kGreenOfV * v + kGreenOfU * u);
                    }),
                    with([](float y, float u, float v) {
                      return std::fma(u, kGreenOfU, std::fma(v, kGreenOfV, y));
                    }));
}

void yuvFixed(PixelRun& run) { yuvWithFactors<72, 91>(run); }
void yuvFixedInEighths(PixelRun& run) { yuvWithFactors<64, 112>(run); }
void yuvFixedIn32nds(PixelRun& run) { yuvWithFactors<72, 92>(run); }

void yuvInFloats(PixelRun& run) {
  // One is subtracted so that the second formula always gets a column: a row of 16 splits at 8,
  // one of 17 at 16.
  mapPixelsByColumn(
      run, roundDown(run.rowWidth - 1, 8),
      [](float r, float g, float b) {
        // Truncated before the grey is added, so -0.7 becomes 128 and not 127.
        return Triple{kLuma.inFloats(r, g, b), i16(kBlueDifference.inFloats(r, g, b) + kGrey),
                      i16(kRedDifference.inFloats(r, g, b) + kGrey)};
      },
      [](double r, double g, double b) {
        // Luma is narrowed to float before truncation, which can lift a value just below a whole
        // number up to it; the differences are truncated as doubles.
        return Triple{truncateTo<i16>(float(kLuma.fused(r, g, b))),
                      i16(truncateTo<i16>(kBlueDifference.fused(r, g, b)) + kGrey),
                      i16(truncateTo<i16>(kRedDifference.fused(r, g, b)) + kGrey)};
      });
}

}  // namespace lowlux::toolkit
