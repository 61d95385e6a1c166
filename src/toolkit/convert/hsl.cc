/*
 * Turns colours into hue, saturation and lightness bytes. The public functions differ in how they
 * fetch a colour: those for images pass a lambda to convert, which checks the sizes and calls
 * storeHsl for each destination pixel. They must refuse null planes first, because convert does
 * not look for them.
 */
#include "toolkit/convert/hsl.h"

#include "kernels/colour.h"

namespace lowlux::toolkit {
namespace {

constexpr int kGreenHue = 85;
constexpr int kBlueHue = 170;
constexpr int kSixthOfCircle = 42;

// By a truncated reciprocal, and floored.
int roughQuotient(int dividend, int divisor) {
  // A divisor of 1 has its reciprocal held at 65535, so 42 / 1 gives 41.
  return (dividend + divisor / 2) * std::min(65536 / divisor, 65535) >> 16;
}

int hueOf(Rgb c, int spread) {
  const auto turn = [spread](int by) { return roughQuotient(kSixthOfCircle * by, spread); };
  // Green is tested first and wins ties: yellow, with R and G at 255, gets 85 - 42 = 43.
  if (c.g == c.highest()) return kGreenHue - turn(c.r - c.b);
  // R 255, G 128, B 0 gives -turn(-128), which is 21 because the quotient -20.6 is floored to -21.
  if (c.r == c.highest()) return -turn(c.b - c.g);
  return kBlueHue - turn(c.g - c.r);
}

void storeHsl(Rgb colour, u8* hsl) {
  const int sum = colour.highest() + colour.lowest();
  const int spread = colour.highest() - colour.lowest();
  const int lightness = (sum + 1) >> 1;
  hsl[0] = clampTo<u8>(spread == 0 ? kBlueHue : hueOf(colour, spread));
  // The divisor is the largest spread this sum allows. R 100, G 50, B 50 has sum 150 and spread
  // 50, hence 85. It is zero only for black and white, whose spread of 0 is caught first.
  hsl[1] =
      clampTo<u8>(spread == 0 ? 0 : roughQuotient(255 * spread, lightness < 128 ? sum : 510 - sum));
  hsl[2] = static_cast<u8>(lightness);
}

template <typename ColourAt>
ImgStatus convert(Size srcPixels, Plane<u8> dst, ColourAt colourAt) {
  const Size size{dst.width / 3, dst.height};
  if (!covers(size, {3, 3}) || !covers(srcPixels, size)) return ImgErrUnsupported;
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) storeHsl(colourAt(x, y), &dst.at(3 * x, y));
  }
  return ImgOk;
}

ImgStatus convert565(ConstPlane<u16> src, Plane<u8> dst, bool redOnTop) {
  if (anyNull(src, dst)) return ImgErrNull;
  return convert(src.size(), dst, [&](int x, int y) {
    const int word = src.at(x, y);
    const int high = word >> 8 & 0xF8;
    const int low = word << 3 & 0xF8;
    return Rgb{redOnTop ? high : low, word >> 3 & 0xFC, redOnTop ? low : high};
  });
}

}  // namespace

void ImgBgrToHslPixel(u8 blue, u8 green, u8 red, u8* hsl) { storeHsl({red, green, blue}, hsl); }

void ImgBgrToHsl8(std::span<const u8, 24> bgr, std::span<u8, 24> hsl) {
  for (int i = 0; i < 24; i += 3) ImgBgrToHslPixel(bgr[i], bgr[i + 1], bgr[i + 2], &hsl[i]);
}

void ImgBgrToHsl8Planar(std::span<const u8, 8> blue, std::span<const u8, 8> green,
                        std::span<const u8, 8> red, std::span<u8, 24> hsl) {
  for (int i = 0; i < 8; ++i) ImgBgrToHslPixel(blue[i], green[i], red[i], &hsl[3 * i]);
}

ImgStatus ImgBgr24ToHsl(ConstPlane<u8> src, Plane<u8> dst) {
  if (anyNull(src, dst)) return ImgErrNull;
  return convert({src.width / 3, src.height}, dst, [&](int x, int y) {
    return Rgb{src.at(3 * x + 2, y), src.at(3 * x + 1, y), src.at(3 * x, y)};
  });
}

ImgStatus ImgI420ToHsl(ConstPlane<u8> y, ConstPlane<u8> u, ConstPlane<u8> v, Plane<u8> dst) {
  if (anyNull(y, u, v, dst)) return ImgErrNull;
  // Chroma rounded down limits the source: luma 5 wide with chroma 2 wide counts as 4 pixels, and
  // a destination 5 wide is refused.
  const Size pixels{std::min({y.width, 2 * u.width, 2 * v.width}),
                    std::min({y.height, 2 * u.height, 2 * v.height})};
  return convert(pixels, dst, [&](int x, int row) {
    return yuvToRgbQ15(y.at(x, row), u.at(x / 2, row / 2), v.at(x / 2, row / 2)).clamped(255);
  });
}

ImgStatus ImgRgb565ToHsl(ConstPlane<u16> src, Plane<u8> dst) { return convert565(src, dst, true); }

ImgStatus ImgBgr565ToHsl(ConstPlane<u16> src, Plane<u8> dst) { return convert565(src, dst, false); }

}  // namespace lowlux::toolkit
