#include "facemask/image/colour_kernels.h"

#include "facemask/coordinates.h"

namespace lowlux::facemask {
namespace {

constexpr int kBits = 15;
constexpr int kNeutral = 128;
constexpr int kLumaOfRed = 9798;
constexpr int kLumaOfGreen = 19235;
constexpr int kLumaOfBlue = 3736;
constexpr int kUOfBlue = 18492;
constexpr int kVOfRed = 23372;
constexpr int kRedOfV = 45941;
constexpr int kGreenOfU = -11277;
constexpr int kGreenOfV = -23401;
constexpr int kBlueOfU = 58065;

constexpr int roundedShift(int value, int bits) { return (value + (1 << bits >> 1)) >> bits; }
constexpr u8 chromaByte(int term, int bits) {
  return clampTo<u8>(roundedShift(term, bits) + kNeutral);
}
constexpr int exactLuma(int red, int green, int blue) {
  return kLumaOfRed * red + kLumaOfGreen * green + kLumaOfBlue * blue;
}

// U and V in Q15, about 0.
std::array<int, 2> chromaTerms(Colour bgr) {
  const auto [blue, green, red] = bgr;
  const int lumaQ7 = exactLuma(red, green, blue) >> 8;
  return {((blue << 7) - lumaQ7) * kUOfBlue >> 7, ((red << 7) - lumaQ7) * kVOfRed >> 7};
}

Colour bgrOf(int y, int u, int v) {
  const auto channel = [y](int term) { return clampTo<u8>(y + roundedShift(term, kBits)); };
  return {channel(kBlueOfU * u), channel(kGreenOfU * u + kGreenOfV * v), channel(kRedOfV * v)};
}

Rect pixelsOf(const Layout& layout, MaskPoint chroma) {
  return Rect::at({chroma.x << layout.xShift, chroma.y << layout.yShift},
                  {1 << layout.xShift, 1 << layout.yShift});
}

}  // namespace

void BgrToYuvKernel::operator()(const PlaneSet& bgr, PlaneSet yuv, Size size) const {
  const Components in(kTriples, bgr);
  const Components out(layout, yuv);
  const int countBits = layout.xShift + layout.yShift;
  const bool exact = mean == ChromaMean::kOfExactTerms;
  forEachPixel(layout.chromaSize(layout.completePart(size)), [&](MaskPoint chroma) {
    std::array<int, 2> sums{};
    forEachPixel(pixelsOf(layout, chroma), [&](MaskPoint pixel) {
      const Colour colour = in.colour(pixel);
      out.sample(0, pixel) = MaskRgbPixelToLuma(colour[2], colour[1], colour[0]);
      const std::array terms = chromaTerms(colour);
      for (const int c : {0, 1}) sums[c] += exact ? terms[c] : chromaByte(terms[c], kBits);
    });
    for (const int c : {0, 1}) {
      out.sample(c + 1, chroma) =
          exact ? chromaByte(sums[c], kBits + countBits) : roundedShift(sums[c], countBits);
    }
  });
}

void YuvToBgrKernel::operator()(const PlaneSet& yuv, PlaneSet bgr, Size size) const {
  const Components in(layout, yuv);
  const Components out(kTriples, bgr);
  const Size complete = layout.completePart(size);
  const int sharing = 1 << layout.xShift;
  for (int y = complete.height - 1; y >= 0; --y) {
    for (int left = complete.width - sharing; left >= 0; left -= sharing) {
      const Colour first = in.colour({left, y});
      for (int x = left + sharing - 1; x >= left; --x) {
        out.setColour({x, y},
                      bgrOf(in.sample(0, {x, y}), first[1] - kNeutral, first[2] - kNeutral));
      }
    }
  }
}

u8 MaskRgbPixelToLuma(u8 red, u8 green, u8 blue) {
  return static_cast<u8>(roundedShift(exactLuma(red, green, blue), kBits));
}

void MaskRgbToLuma(const PlaneSet& rgb, PlaneSet luma, Size size) {
  const Components in(kTriples, rgb);
  const Components out(kI444Layout, luma);
  forEachPixel(size, [&](MaskPoint pixel) {
    const auto [red, green, blue] = in.colour(pixel);
    out.sample(0, pixel) = MaskRgbPixelToLuma(red, green, blue);
  });
}

}  // namespace lowlux::facemask
