/*
 * Mixes two images sample by sample, with weights looked up in a coarser mask by shifting the
 * sample's position. MaskBlend splits each chosen plane into bands of rows for MaskBlendRows,
 * which works out the shifts for that plane, so one mask serves both luma and the lower chroma
 * plane.
 */
#include "gloaming/control/filters/mask_blend.h"

#include <bit>

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

// By how many bits to shift a sample's index for the mask's. The ratio of the two counts is rounded
// down to a whole number, and then up to a power of two.
int shiftBetween(int samples, int maskSamples) {
  // A ratio of 4 gives bit_width(3) = 2, and so does a ratio of 3. A mask larger than the plane
  // counts as ratio 1, which shifts by 0.
  return std::bit_width(static_cast<unsigned>(std::max(samples / maskSamples, 1) - 1));
}

template <typename T>
T blended(T first, T second, int weight) {
  if (weight == 0) return first;
  if (weight == 255) return second;
  // Divides by 255 with shifts: 100 and 200 at weight 128 give the sum 38301, then (38301 + 149)
  // >> 8 = 150.
  const int sum = second * weight + first * (255 - weight) + 1;
  return static_cast<T>(std::min((sum + (sum >> 8)) >> 8, Depth<T>::kTop));
}

}  // namespace

template <typename T>
void MaskBlendRows(ConstPlane<T> first, ConstPlane<T> second, ConstPlane<u8> mask, Plane<T> output,
                   Range rows) {
  const int xShift = shiftBetween(first.width, mask.width);
  const int yShift = shiftBetween(first.height, mask.height);
  for (int y = rows.begin; y < rows.end; ++y) {
    const u8* weights = mask.clampedRow(y >> yShift);
    for (int x = 0; x < first.width; ++x) {
      // The shift can be too small for the true ratio: 870 samples over 300 shift by 1, and x =
      // 869 would read weight 434.
      const u8 weight = weights[std::min(x >> xShift, mask.width - 1)];
      output.at(x, y) = blended(first.at(x, y), second.at(x, y), weight);
    }
  }
}

template <typename T>
void MaskBlend(const ImageRecord& first, const ImageRecord& second, ConstPlane<u8> mask,
               ImageRecord output, BlendedPlanes planes) {
  const auto blendPlane = [&](int i) {
    const ConstPlane<T> from = planeOf<T>(first, i);
    forBands({0, from.height}, [&](Range rows) {
      MaskBlendRows<T>(from, planeOf<T>(second, i), mask, planeOf<T>(output, i), rows);
    });
  };
  if (planes.luma) blendPlane(0);
  if (planes.chroma) blendPlane(1);
}

// The templates are defined in this file only, so both depths must be instantiated here for other
// files to link.
template decltype(MaskBlendRows<u8>) MaskBlendRows<u8>;
template decltype(MaskBlendRows<u16>) MaskBlendRows<u16>;
template decltype(MaskBlend<u8>) MaskBlend<u8>;
template decltype(MaskBlend<u16>) MaskBlend<u16>;

}  // namespace lowlux::gloaming
