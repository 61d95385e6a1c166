// Turns face rectangles into a mask that covers each face with its hair and neck. Everything runs
// on the calling thread, and no call throws.
#pragma once

#include <array>
#include <memory>
#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "lowlux.h"

namespace lowlux {

enum FaceMaskStatus {
  FaceMaskOk = 0,
  FaceMaskErrNoMemory = -201,
  FaceMaskErrEmptyRegion = -4000,  // a face without extent
  FaceMaskErrZeroScale = -4001,    // a mask larger than the image
  FaceMaskErrBadValue = -4002,
  FaceMaskErrNull = -4003,
  FaceMaskErrFormat = -4004,  // the image's format is not supported
  FaceMaskErrEmptyList = -4005,
  FaceMaskErrGraphTooLarge = -4007,
  FaceMaskErrState = -4008,
  FaceMaskErrSizeMismatch = -4009,
  FaceMaskErrNoList = -4010,
};

enum class MaskFormat {
  kPacked422 = 33,
  kVu420 = 48,  // NV21
  kUv420 = 49,  // NV12
  kPlanar420 = 50,
  kSemiPlanar422 = 64,
  kPlanar422 = 65,
};

struct MaskImage {
  MaskFormat format;
  Size size;
  std::array<u8*, 4> planes;
  std::array<int, 4> pitches;
};

using MaskPlaneView = Plane<u8>;

using MaskPoint = Point<i32>;
// None, 4, 16 or 95 points.
using FaceMaskLandmarkSet = std::span<const MaskPoint>;

// In pixels of the image. Angles and landmarks are either one for each rectangle or none.
struct FaceMaskFaceList {
  std::span<const FaceRect> rects;
  std::span<const int> angles{};  // roll in degrees, 0..360
  std::span<const FaceMaskLandmarkSet> landmarks{};
};

struct FaceMaskContext;
struct FaceMaskDestroy {
  void operator()(FaceMaskContext* context) const;
};
using FaceMaskHandle = std::unique_ptr<FaceMaskContext, FaceMaskDestroy>;

// The context takes its working memory from `memory`. A failure leaves `out` as it was.
[[nodiscard]] FaceMaskStatus FaceMaskCreate(MemoryManager* memory, FaceMaskHandle& out);

// Clears `mask` and draws each face into it, 0..255; after a failure it holds the faces finished
// so far, or is untouched when the arguments were refused. The mask is the same whole fraction of
// the image in both directions. A view without data is given a plane that the context owns.
[[nodiscard]] FaceMaskStatus FaceMaskRun(FaceMaskContext& context, const MaskImage& image,
                                         const FaceMaskFaceList& faces, MaskPlaneView& mask);

}  // namespace lowlux
