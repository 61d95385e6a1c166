/*
 * Smooths the planes of a reduced image with an optional median followed by an optional box mean,
 * with sizes looked up separately for luma and chroma. Whatever stages run, the result ends up in
 * `image`, and `scratch` holds leftovers. `smooth` arranges this by sending two stages there and
 * back, and by copying back after a single one.
 */
#include "gloaming/control/ghosts/ghost_prefilter.h"

#include <tuple>

#include "gloaming/control/filters/cross_medians.h"
#include "gloaming/denoise/filters/local_filters.h"

namespace lowlux::gloaming {
namespace {

constexpr GhostPrefilter kPrefilters[] = {
    // luma  chroma
    {{0, 0}, {0, 0}},  //
    {{3, 0}, {3, 0}},  //
    {{5, 0}, {5, 0}},  //
    {{3, 3}, {3, 3}},  //
    {{5, 3}, {5, 3}},  //
    {{5, 5}, {5, 5}},  //
    {{7, 5}, {7, 9}},
};

const GhostPrefilter& prefilterAt(int index) {
  // Any index outside the table falls back to row 0, whose sizes of 0 turn both stages off.
  return kPrefilters[index > 0 && index < std::ssize(kPrefilters) ? index : 0];
}

template <typename Filter>
void filterPlanes(ImageRecord src, ImageRecord dst, Range planes, bool copyBack, Filter filter) {
  for (int p = planes.begin; p < planes.end; ++p) {
    filter(planeOf(src, p), planeOf(dst, p));
    // Copies plane by plane, so planes outside the range are left alone in both images.
    if (copyBack) copyPlane(planeOf(dst, p), planeOf(src, p));
  }
}

void smooth(MemoryManager* memory, ImageRecord image, ImageRecord scratch, SmoothingSizes sizes,
            Range planes) {
  if (sizes.median > 0) {
    // Copies back only if no box stage follows; otherwise the box mean reads `scratch` and writes
    // its result straight into `image`, which saves a copy.
    GhostPrefilterMedianStage(memory, image, scratch, sizes.median, planes, sizes.box <= 0);
    if (sizes.box > 0) GhostPrefilterBoxStage(memory, scratch, image, sizes.box, planes, false);
  } else if (sizes.box > 0) {
    GhostPrefilterBoxStage(memory, image, scratch, sizes.box, planes, true);
  }
}

}  // namespace

GhostPrefilter ghostPrefilterFor(int lumaIndex, int chromaIndex) {
  // The indices pick different rows: 6 for luma and 1 for chroma give a median of 7 and a box of 5
  // for luma, and a median of 3 alone for chroma.
  return {prefilterAt(lumaIndex).luma, prefilterAt(chromaIndex).chroma};
}

void GhostPrefilterMedianStage(MemoryManager* memory, ImageRecord src, ImageRecord dst, int size,
                               Range planes, bool copyBack) {
  assert(size == 3 || size == 5 || size == 7);
  filterPlanes(src, dst, planes, copyBack, [&](Plane<u8> from, Plane<u8> to) {
    if (size == 7) {
      std::ignore = SparseCrossMedian7Parallel8(memory, from, to);  // refuses a null plane
    } else {
      (size == 3 ? CrossMedian3Parallel8 : CrossMedian5Parallel8)(memory, from, to, 1);
    }
  });
}

void GhostPrefilterBoxStage(MemoryManager* memory, ImageRecord src, ImageRecord dst, int size,
                            Range planes, bool copyBack) {
  filterPlanes(src, dst, planes, copyBack, [&](Plane<u8> from, Plane<u8> to) {
    // Takes a radius, so a side of 9 becomes 4; sides must be odd.
    BoxMeanParallel<u8>(memory, from, to, size / 2);
  });
}

void GhostPrefilterImage(MemoryManager* memory, ImageRecord image, ImageRecord scratch,
                         const GhostPrefilter& sizes) {
  smooth(memory, image, scratch, sizes.luma, kLumaPlane);
  smooth(memory, image, scratch, sizes.chroma, kChromaPlanes);
}

}  // namespace lowlux::gloaming
