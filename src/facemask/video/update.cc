/*
 * Remakes the mask of one face in its crop. A colour model and a first trimap are synthesised from
 * the face; an earlier mask, if there is one, replaces that trimap and brings its saved colours,
 * and a graph cut then decides the band.
 */
#include "facemask/video/update.h"

#include "facemask/cut/graph_cut.h"
#include "facemask/cut/trimap.h"
#include "facemask/face/clean_up.h"
#include "facemask/face/synthesis.h"

namespace lowlux::facemask {

FaceMaskStatus FaceMaskUpdateForFace(MemoryManager* memory, const MaskImage& crop,
                                     const FaceMaskFaceInfo& face, ConstMask earlier,
                                     const MaskColourHistogramPairSet& saved, MaskPlaneView mask) {
  if (!crop.planes[0] || !mask.data) return FaceMaskErrNull;
  if (mask.size() != crop.size) return FaceMaskErrBadValue;
  fillPlane(mask, 0);
  MaskColourHistogramPairSet model;
  MaskRaster<> trimap;
  if (const auto status = FaceMaskSynthesizeWithBins(memory, crop, face, modelBinsFor(crop.format),
                                                     model, trimap)) {
    return status;
  }
  if (earlier.data) {
    if (!saved.a.table.data() || !saved.b.table.data()) return FaceMaskErrNull;
    if (saved.a.bins != model.a.bins || saved.b.bins != model.b.bins ||
        earlier.size() != crop.size) {
      return FaceMaskErrBadValue;
    }
    // Eight eighths add the saved face colours in full to those just synthesised, while the
    // background's table and level are replaced outright.
    addEighths(saved.a, 8, model.a);
    std::ranges::copy(saved.b.table, model.b.table.begin());
    model.b.level = saved.b.level;
    // Must precede the call below, so that the band is laid around the earlier mask.
    copyPlane(earlier, trimap);
  }
  if (const auto status = MaskTrimapBand4(memory, trimap)) return status;
  if (const auto status = MaskGraphCutBand(memory, crop, trimap, model, mask)) return status;
  MaskKeepFaceComponents(memory, mask, KeepMode::kWithNeighbours, kindOf(face), face);
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
