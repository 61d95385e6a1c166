// Denoises a plane along the structure of a guide: the directional filter runs on reduced copies,
// and its enlarged results are blended with the plane.
#pragma once

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

struct LineDenoiseParams {
  int scale;            // 1, 2 or 4; else kUnsupported
  float noiseVariance;  // of the guide; 0 or less copies the values, whatever the scale
  // When both are given they receive the filter's results at full size; or, unless `compute` is
  // set, they stand in for them.
  LinePlanes kept{};
  bool compute = true;
};

// `dst` and `guide` may be `values`. A plane smaller than the scale is copied.
template <typename Value, typename Guide>
[[nodiscard]] Result denoiseAlongLines(MemoryManager* memory, ConstPlane<Value> values,
                                       ConstPlane<Guide> guide, Plane<Value> dst,
                                       const LineDenoiseParams& params);

// The level stage: bytes, and LevelBlendBands.
inline constexpr auto& LevelDenoise8 = denoiseAlongLines<u8, u8>;
inline constexpr auto& LevelDenoise10 = denoiseAlongLines<u8, u16>;

// The body of the detail stage: signed detail, and WeightedBlendBands. The guide is a picture of 8
// or 10 bits, or the detail itself.
// Also: DetailDenoiseMain8, DetailDenoiseMain10.
inline constexpr auto DetailDenoise8 =
    []<typename Guide>(MemoryManager* memory, ConstPlane<i16> detail, Plane<Guide> guide,
                       Plane<i16> dst, const LineDenoiseParams& params) {
      return denoiseAlongLines<i16, std::remove_const_t<Guide>>(memory, detail, guide, dst, params);
    };
inline constexpr auto& DetailDenoise10 = DetailDenoise8;
inline constexpr auto& DetailDenoise10B = DetailDenoise10;

}  // namespace lowlux::gloaming
