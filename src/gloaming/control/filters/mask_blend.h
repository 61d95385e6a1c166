// Mixes two semi-planar images of one size through a mask of a lower resolution, without
// interpolating it: 0 takes the first image, 255 the second. `output` may be either of them.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

struct BlendedPlanes {
  bool luma = false;
  bool chroma = false;
};

template <typename T>
void MaskBlend(const ImageRecord& first, const ImageRecord& second, ConstPlane<u8> mask,
               ImageRecord output, BlendedPlanes planes);
inline constexpr auto& MaskBlend8 = MaskBlend<u8>;
inline constexpr auto& MaskBlend10 = MaskBlend<u16>;

// Some rows of one plane.
template <typename T>
void MaskBlendRows(ConstPlane<T> first, ConstPlane<T> second, ConstPlane<u8> mask, Plane<T> output,
                   Range rows);
inline constexpr auto& MaskBlendRows8 = MaskBlendRows<u8>;
inline constexpr auto& MaskBlendRows10 = MaskBlendRows<u16>;

}  // namespace lowlux::gloaming
