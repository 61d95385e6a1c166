// From a rectangle of an image to a network's input: nearest samples, as planes of floats 0..255.
#pragma once

#include <span>

#include "base/image.h"
#include "facedetect/face_box.h"
#include "facedetect/face_tensor.h"
#include "kernels/colour.h"

namespace lowlux::facedetect {

// Grey is stretched to the full range, and so is a 16-bit image in every mode.
enum class ColourMode : i32 { kBgr, kRgb, kGrey };

// How many planes an input of that mode has.
constexpr int planesOf(ColourMode mode) { return mode == ColourMode::kGrey ? 1 : 3; }

// Under any other code every sample lands on the first element.
enum class CropRotation : i32 {
  kNone,
  kClockwise,
  kHalfTurn,
  kAnticlockwise,
  kMirror,
  kAntiTranspose,
  kUpsideDown,
  kTranspose,
};

// What becomes of a rectangle whose shape is not the input's.
enum class PadMode : i32 { kStretch, kPad };

struct CropSettings {
  ColourMode colourMode = ColourMode::kBgr;
  bool centred = true;  // or else all padding goes to the right or the bottom
  PadMode padMode = PadMode::kPad;
};

struct CropTarget {
  float* planes = nullptr;
  Size size;  // before the rotation
  CropRotation rotation = CropRotation::kNone;
  ColourMode colourMode = ColourMode::kBgr;
};

// Whether FaceCropConvertResize reads this format.
bool isCroppable(PixelFormat format);

// Stores a colour, clamped to 0..255. Does nothing to a grey target.
void FaceStorePixel(const CropTarget& target, int column, int row, Rgb colour);

// `crop` is in fractions of the image's sides. Where it leaves the image, and everywhere if it has
// no area, the target is 0. kInvalidArgument for an unknown colour mode, kUnsupported for a format.
// An image with subsampled chroma is at least 2 x 2.
Result FaceCropConvertResize(const ImageRecord& image, const FaceBox& crop,
                             const CropTarget& target);

// Fills tensors[k], all of one size, from rects[k], enlarged about its centre and padded.
// crops[k] receives what was cut out, in fractions of the image's sides.
Result FaceCropToInputs(const ImageRecord& image, std::span<const FaceBox> rects,
                        std::span<const CropRotation> rotations, const CropSettings& settings,
                        float enlarge, std::span<FaceTensor> tensors, std::span<FaceBox> crops);

}  // namespace lowlux::facedetect
