// Turns face rectangles into a mask that covers the skin of each face and its neck. Everything runs
// on the calling thread, and no call throws.
#pragma once

#include <memory>

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

struct FaceMaskContext;
struct FaceMaskDestroy {
  void operator()(FaceMaskContext* context) const;
};
using FaceMaskHandle = std::unique_ptr<FaceMaskContext, FaceMaskDestroy>;

// The context lives in `memory` and works in it. A failure leaves `out` as it was.
[[nodiscard]] FaceMaskStatus FaceMaskCreate(MemoryManager* memory, FaceMaskHandle& out);

// Clears `mask` and draws each face into it, 0..255; after a failure it holds the faces finished
// so far, or is untouched when the arguments were refused. The image is 4:2:0 or 4:2:2, and the
// mask the same whole fraction of it in both directions. A view without data is given a plane in
// which the widest face has 70 pixels, and which lives as long as the context.
[[nodiscard]] FaceMaskStatus FaceMaskRun(FaceMaskContext& context, const MaskImage& image,
                                         const FaceMaskFaceList& faces, MaskPlaneView& mask);

}  // namespace lowlux::facemask
