/*
 * Rates a colour by how many levels its chroma lies outside a fixed region and by how dark it is,
 * then uses that rating to lower a mask. The two distances need no such region: they compare a
 * colour with a reference from the caller.
 */
#include "facemask/colour/skin_table.h"

namespace lowlux::facemask {
namespace {

constexpr int kDarkestSkin = 32;

// By how many levels the chroma misses that of skin.
int chromaExcess(int u, int v) { return std::max({0, 75 - u, u - 140, 127 - v, v - 189, u - v}); }

}  // namespace

bool mayBeSkin(Colour yuv) { return yuv[0] >= kDarkestSkin && chromaExcess(yuv[1], yuv[2]) == 0; }

u8 MaskColourLikelihoodTable(Colour yuv) {
  constexpr int kFade = 16;
  // U is rounded down to even and V up to odd, so both values of a cell rate alike. Y 20, U 74, V
  // 150 has an excess of 1: 255 * 15 * 16 / 512 gives 119.
  const int nearness = std::max(kFade - chromaExcess(yuv[1] & ~1, yuv[2] | 1), 0);
  const int light = std::min(yuv[0] & ~15, kDarkestSkin);
  return static_cast<u8>(255 * nearness * light / (kFade * kDarkestSkin));
}

FaceMaskStatus MaskRefineBySkinTable(const MaskImage& image, const Rect& rect, int strength,
                                     MaskPlaneView mask) {
  if (image.format != MaskFormat::kSkinLookup || image.size != mask.size())
    return FaceMaskErrBadValue;
  const Components components(kTriples, image.planeSet());
  forEachPixel(clampedInto(rect, mask.size()), [&](MaskPoint pixel) {
    u8& value = at(mask, pixel);
    const u8 likelihood = MaskColourLikelihoodTable(components.colour(pixel));
    // The mask is only ever lowered. At a strength of 128, a value of 200 and a likelihood of 100
    // give 150; 256 takes the likelihood itself, and is the most that the weights allow.
    if (likelihood < value)
      value = static_cast<u8>((likelihood * strength + value * (256 - strength)) >> 8);
  });
  return FaceMaskOk;
}

i64 MaskColourDistanceYuv(Colour yuv, Colour reference) {
  // The shift makes Y differences of up to 5 levels count as 0.
  return (square(yuv[0] - reference[0]) >> 5) + 2 * square(yuv[1] - reference[1]) +
         4 * square(yuv[2] - reference[2]);
}

i64 MaskColourDistanceYuv2(Colour yuv, Colour reference) {
  return MaskColourDistanceYuv(yuv, reference) / 2;
}

}  // namespace lowlux::facemask
