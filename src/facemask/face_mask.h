// Turns face rectangles into a mask that covers the skin of each face and its neck. Everything runs
// on the calling thread, and no call throws.
//
// A capture calls FaceMaskRun with one rectangle and its angle, and no landmarks. A face then takes
// this road, on a crop in which it is some 50 pixels wide (face/builder.cc has steps 2 to 4):
//
//   1. face/face_region, image/resampling   cut out the face with room for hair and neck
//   2. face/synthesis                       draw what is surely skin, and grow it by its colours
//   3. cut/graph_cut                        decide every pixel, by its colour and its neighbours
//   4. face/clean_up                        drop hair strands and patches of background
//   5. raster/raster                        paste the crop's mask into the caller's
//
// The steps are written with records.h (statuses and types), coordinates.h and four toolboxes:
//
//   image/    the picture record, its formats and their conversions
//   colour/   statistics and histograms of the colours under a mask
//   raster/   working planes: morphology, connected pieces, distances
//   shapes/   discs, ellipses, polygons, and what each landmark is
//
// No capture runs video/ (a second entry, video/video.h, which follows faces through a stream),
// roi/ (planes with a region of interest), face/editing or face/trimming.
#pragma once

#include <memory>

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

struct FaceMaskContext;
struct FaceMaskDestroy {
  void operator()(FaceMaskContext* context) const;
};
using FaceMaskHandle = std::unique_ptr<FaceMaskContext, FaceMaskDestroy>;

// The context takes its working memory from `memory`. A failure leaves `out` as it was.
[[nodiscard]] FaceMaskStatus FaceMaskCreate(MemoryManager* memory, FaceMaskHandle& out);

// Clears `mask` and draws each face into it, 0..255; after a failure it holds the faces finished
// so far, or is untouched when the arguments were refused. The image is 4:2:0 or 4:2:2, and the
// mask the same whole fraction of it in both directions. A view without data is given a plane in
// which the widest face has 70 pixels, and which lives as long as the context.
[[nodiscard]] FaceMaskStatus FaceMaskRun(FaceMaskContext& context, const MaskImage& image,
                                         const FaceMaskFaceList& faces, MaskPlaneView& mask);

}  // namespace lowlux::facemask
