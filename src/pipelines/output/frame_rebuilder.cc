/*
 * Rebuilds a frame row by row through a chain of row caches. A luma row pulls on the half level,
 * which pulls on the quarter level, which rests on the work-size planes; there the fused luma
 * replaces the frame's own. On the way back each level adds its own amplified detail. Chroma has
 * no pyramid: it only gets shifts expanded from work size.
 */
#include "pipelines/output/frame_rebuilder.h"

#include "kernels/byte_pair.h"
#include "kernels/pyramid.h"

namespace lowlux {
namespace {

// detail * gain / kUnitGain, truncated toward zero. Whole units and the rest are scaled apart, so
// that no product leaves 16 bits.
i16 amplified(i16 detail, u16 gain) {
  // For detail -70 and gain 48: 70 is 2 units and a rest of 6, so 2 * 48 + 6 * 48 / 32 = 105,
  // returned as -105.
  const u16 magnitude = detail < 0 ? -detail : detail;
  const u16 rest = magnitude % kUnitGain * gain;
  const i16 scaled = magnitude / kUnitGain * gain + rest / kUnitGain;
  return detail < 0 ? -scaled : scaled;
}

void amplifyDetail(i16* detail, int width, u16 gain) {
  if (gain == kUnitGain) return;
  const auto amplify = [gain](i16 value) { return amplified(value, gain); };
  mapRow(detail, width, amplify, detail);
}

void amplifyDetail(u8* detail, int width, i16 gain) {
  if (gain == kUnitGain) return;
  const auto amplify = [gain](u8 value) {
    // At gains up to 128 the product is at most 255 * 128 = 32640, which still fits 16 bits.
    const i16 product = (value - kNoDetail) * gain;
    return clampToByte(kNoDetail + product / kUnitGain);
  };
  mapRow(detail, width, amplify, detail);
}

template <typename T>
auto rowsOf(Plane<T> plane) {
  // Gives a plane the same call form as a cached level, so rebuildOf can take either.
  return [plane](int y) { return plane.row(y); };
}

// The makers of a level's rows. Other levels are given as something that returns their row y.
auto expansionOf(ConstPlane<i16> coarse) {
  return [=](int y, i16* row) {
    pyramidExpandRow(coarseRowsOf<i16>(y, coarse), row, 2 * coarse.width);
  };
}

// What `own` has beyond `ownCoarse`, amplified, on top of `rebuiltCoarse`.
auto rebuildOf(auto own, auto ownCoarse, auto rebuiltCoarse, Size size, int gain) {
  return [=, coarseHeight = size.halved().height](int y, i16* row) {
    // The own coarse level must go before the gain is applied, or the gain would scale tones as
    // well as detail.
    std::copy_n(own(y), size.width, row);
    pyramidSubtractExpandedRow(coarseRowsOf<i16>(y, coarseHeight, ownCoarse), row, size.width);
    amplifyDetail(row, size.width, gain);
    pyramidAddExpandedRow(coarseRowsOf<i16>(y, coarseHeight, rebuiltCoarse), row, size.width);
  };
}

void shiftPairs(const u8* pairs, const i16* evenShifts, const i16* oddShifts, u8* dst, int count) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < count; ++x) {
    const auto [even, odd] = loadPair(pairs, x);
    storePair(dst, x, clampToByte(even + evenShifts[x]), clampToByte(odd + oddShifts[x]));
  }
}

}  // namespace

// The levels hold references to one another and read the plan's planes as views, so the object
// must stay where it is and the planes must outlive it. Sizes and finer levels are declared first
// because later initialisers use them. A frame 4000 wide has levels of 2000 and 1000, above
// work-size planes of 500.
FrameRebuilder::FrameRebuilder(MemoryManager* memory, const RebuildPlan& plan)
    : plan_(plan),
      luma_(lumaOf(plan.frame)),
      chroma_(chromaOf(plan.frame)),
      half_(luma_.size().halved()),
      quarter_(half_.halved()),
      ownHalf_(memory, half_.width, reductionOf<u8, i16>(rowsOf(luma_), luma_.size())),
      ownQuarter_(memory, quarter_.width, reductionOf<i16, i16>(std::ref(ownHalf_), half_)),
      rebuiltQuarter_(memory, quarter_.width,
                      rebuildOf(std::ref(ownQuarter_), rowsOf(plan.ownLumaQ4),
                                rowsOf(plan.fusedLumaQ4), quarter_, plan.detailGain)),
      rebuiltHalf_(memory, half_.width,
                   rebuildOf(std::ref(ownHalf_), std::ref(ownQuarter_), std::ref(rebuiltQuarter_),
                             half_, plan.detailGain)),
      uShiftQuarter_(memory, quarter_.width, expansionOf(plan.uShift)),
      vShiftQuarter_(memory, quarter_.width, expansionOf(plan.vShift)),
      shifts_(memory, {half_.width, 2}) {}

void FrameRebuilder::rebuildFrameLumaChroma(int pairY, RowPair dst) {
  rebuildLumaRow(2 * pairY, dst.luma[0]);
  rebuildLumaRow(2 * pairY + 1, dst.luma[1]);
  rebuildChromaRow(pairY, dst.chroma);
}

void FrameRebuilder::rebuildLumaRow(int y, u8* dst) {
  // The destination row doubles as the detail buffer: it holds detail as bytes around kNoDetail
  // until collapseRow turns it into luma.
  detailRow(coarseRowsOf<i16>(y, half_.height, ownHalf_), luma_.row(y), dst, luma_.width);
  amplifyDetail(dst, luma_.width, plan_.detailGain);
  collapseRow(coarseRowsOf<i16>(y, half_.height, rebuiltHalf_), dst, dst, luma_.width);
}

void FrameRebuilder::rebuildChromaRow(int y, u8* dst) {
  // Each shift row is stored under its byte's position in the pair, so shiftPairs works for NV12
  // and NV21 alike.
  const auto expand = [&](Level& quarter, int byte) {
    pyramidExpandRow(coarseRowsOf<i16>(y, quarter_.height, quarter), shifts_.row(byte),
                     half_.width);
  };
  expand(uShiftQuarter_, uOffset(plan_.frame.u32Format));
  expand(vShiftQuarter_, vOffset(plan_.frame.u32Format));
  shiftPairs(chroma_.row(y), shifts_.row(0), shifts_.row(1), dst, half_.width);
}

}  // namespace lowlux
