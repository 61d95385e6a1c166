// A STAND-IN: no mask can be drawn yet, so no image format is supported.
#include "facemask/face_mask.h"

#include <new>

namespace lowlux {

struct FaceMaskContext {};

void FaceMaskDestroy::operator()(FaceMaskContext* context) const { delete context; }

FaceMaskStatus FaceMaskCreate(MemoryManager*, FaceMaskHandle& out) {
  FaceMaskContext* context = new (std::nothrow) FaceMaskContext;
  if (!context) return FaceMaskErrNoMemory;
  out.reset(context);
  return FaceMaskOk;
}

FaceMaskStatus FaceMaskRun(FaceMaskContext&, const MaskImage&, const FaceMaskFaceList&,
                           MaskPlaneView&) {
  return FaceMaskErrFormat;
}

}  // namespace lowlux
