// Gives a full-size frame the tones and colours of the fused work-size picture. Its luma pyramid
// is collapsed with the fused luma in place of the top level, and its chroma is shifted.
#pragma once

#include <functional>

#include "base/image.h"
#include "base/owned_plane.h"
#include "kernels/row_cache.h"

namespace lowlux {

// The detail gain that changes nothing.
inline constexpr int kUnitGain = 32;

// The planes are of work size: exactly an eighth of the frame's per side.
struct RebuildPlan {
  ImageRecord frame;  // NV12 or NV21
  int detailGain;     // in 32nds, at most 128
  ConstPlane<i16> ownLumaQ4;
  ConstPlane<i16> fusedLumaQ4;
  ConstPlane<i16> uShift, vShift;
};

// Two luma rows and the chroma row that they share.
struct RowPair {
  std::array<u8*, 2> luma;
  u8* chroma;
};

// Holds only a few rows of each level. Pairs may be asked for in any order; top down, no row of a
// level is made twice.
class FrameRebuilder {
 public:
  FrameRebuilder(MemoryManager* memory, const RebuildPlan& plan);
  FrameRebuilder(const FrameRebuilder&) = delete;
  FrameRebuilder& operator=(const FrameRebuilder&) = delete;

  // Luma rows 2 * pairY and 2 * pairY + 1, and chroma row pairY.
  void rebuildFrameLumaChroma(int pairY, RowPair dst);

 private:
  using Level = RowCache<i16, std::function<void(int, i16*)>>;

  void rebuildLumaRow(int y, u8* dst);
  void rebuildChromaRow(int y, u8* dst);

  const RebuildPlan plan_;
  const ConstPlane<u8> luma_, chroma_;
  const Size half_, quarter_;
  Level ownHalf_, ownQuarter_;          // the frame's luma pyramid, in Q4
  Level rebuiltQuarter_, rebuiltHalf_;  // the same on the way back down
  Level uShiftQuarter_, vShiftQuarter_;
  OwnedPlane<i16> shifts_;  // one row for each byte of a chroma pair
};

}  // namespace lowlux
