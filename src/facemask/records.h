// What the mask library's callers and all its operations share.
//
// The entries that take a context report exhausted memory as FaceMaskErrNoMemory. Every other
// operation throws std::bad_alloc, and returns a status only where something else can go wrong.
#pragma once

#include <array>
#include <new>
#include <span>

#include "base/plane.h"
#include "lowlux.h"

namespace lowlux::facemask {

enum FaceMaskStatus {
  FaceMaskOk = 0,
  FaceMaskErrExhausted = -1,  // no component to work on, or no label left for one
  FaceMaskErrNoPixels = -2,   // a plane without data, or nothing to split
  FaceMaskErrNoMemory = -201,
  FaceMaskErrPlaneSize = -202,
  FaceMaskErrNoSkin = -1001,
  FaceMaskErrEmptyRegion = -4000,
  FaceMaskErrZeroScale = -4001,  // a ratio or a histogram to divide by is zero
  FaceMaskErrBadValue = -4002,
  FaceMaskErrNull = -4003,
  FaceMaskErrFormat = -4004,
  FaceMaskErrEmptyList = -4005,
  FaceMaskErrGraphTooLarge = -4007,
  FaceMaskErrState = -4008,  // more faces than can be followed
  FaceMaskErrSizeMismatch = -4009,
  FaceMaskErrNoList = -4010,
  FaceMaskErrEmptyGrid = -4012,
};

template <typename Operation>
[[nodiscard]] FaceMaskStatus reportingNoMemory(Operation&& operation) {
  try {
    return operation();
  } catch (const std::bad_alloc&) {
    return FaceMaskErrNoMemory;
  }
}

using MaskPlaneView = Plane<u8>;
using ConstMask = ConstPlane<u8>;

// In a working mask: the face, and the band that a graph cut is to decide. The rest is 0.
inline constexpr u8 kFace = 255;
inline constexpr u8 kUndecided = 128;

// B, G, R or Y, U, V.
using Colour = std::array<u8, 3>;
using ColourPlane = Plane<Colour>;
using ConstColourPlane = ConstPlane<Colour>;

using MaskPoint = Point<i32>;
// None, 4, 16 or 95 points; see shapes/landmarks.h.
using FaceMaskLandmarkSet = std::span<const MaskPoint>;

// In pixels of the image. Angles and landmarks are either one for each rectangle or none.
struct FaceMaskFaceList {
  std::span<const FaceRect> rects;
  std::span<const int> angles{};  // roll in degrees, 0..360; at 90 the chin points right
  std::span<const FaceMaskLandmarkSet> landmarks{};
};

// One face, in pixels of its crop.
struct FaceMaskFaceInfo {
  Rect rect;
  int angle = 0;
  FaceMaskLandmarkSet points{};
};

}  // namespace lowlux::facemask
