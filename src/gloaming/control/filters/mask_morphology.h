// Erosion and dilation of masks over squares, the edges repeated. The result is 0 or 255: an
// erosion keeps what is 255 throughout, a dilation spreads whatever is not 0.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::gloaming {

enum class Morphology { kErosion, kDilation };

void MaskMorphParallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius,
                        Morphology kind);

template <int kRadius, Morphology kKind>
void maskMorph(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  MaskMorphParallel8(memory, src, dst, kRadius, kKind);
}

inline constexpr auto MaskErode3Parallel8 = maskMorph<1, Morphology::kErosion>;
inline constexpr auto MaskDilate5Parallel8 = maskMorph<2, Morphology::kDilation>;
inline constexpr auto MaskDilate7Parallel8 = maskMorph<3, Morphology::kDilation>;
inline constexpr auto MaskDilate9Parallel8 = maskMorph<4, Morphology::kDilation>;

}  // namespace lowlux::gloaming
