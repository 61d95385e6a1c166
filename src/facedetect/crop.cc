/*
 * Reads the nearest source pixel for each element of a network's input, without interpolation. A
 * rectangle is enlarged and padded to the input's shape, then expressed in fractions of the image,
 * from which a Grid of two Axis objects tells which samples lie in the image and which pixel each
 * one reads. Samples off the image are not visited, so the target is zeroed first. Colour takes
 * one pass; grey takes two, one to find the range and one to stretch it. Both place a sample
 * through indexIn, which also does the rotation.
 */
#include "facedetect/crop.h"

#include <algorithm>
#include <climits>

#include "base/parallel.h"
#include "facedetect/pixel_readers.h"

namespace lowlux::facedetect {
namespace {

constexpr PixelFormat kFormats[] = {kBgr24, kRgb24, kBgra32, kRgba32, kYuyv,  kI420,
                                    kYv12,  kGray8, kNv12,   kNv21,   kGray16};

// Spreads `count` samples over a crop, along one side of the image.
class Axis {
 public:
  Axis(float from, float to, int imageSide, int count)
      : start_(from * imageSide),
        length_((to - from) * imageSide),
        side_(imageSide),
        count_(count) {}

  // The samples that lie in the image.
  Range window() const {
    // The negated test also catches a NaN length, which `length_ <= 0` would let through to the
    // divisions below.
    if (!(length_ > 0)) return {};
    const float excess = start_ + length_ - side_;
    // On an image side of 100, 40 samples from -25 to 75 begin at 10, as 0.5 + 25 * 40 / 100 is
    // cut to 10. From 50 to 150 the excess is 50, so they end at 20. For a crop wholly off the
    // image the end is not past the begin, and the loops do nothing.
    return {start_ < 0 ? truncateTo<int>(0.5f - start_ * count_ / length_) : 0,
            excess >= 0 ? truncateTo<int>((1 - excess / length_) * count_) : count_};
  }

  int source(int sample) const {
    // The window's begin is rounded, so its sample can fall just outside: with 40 samples from -26
    // to 74, sample 10 lands on -1. The clamp moves it to pixel 0.
    return std::clamp(truncateTo<int>(start_ + sample * length_ / count_), 0, side_ - 1);
  }

 private:
  float start_;
  float length_;
  int side_;
  int count_;
};

struct Grid {
  Axis across;
  Axis down;

  // Calls visit(column, row, x, y) for every sample in the image, with its source pixel.
  template <typename Visit>
  void forEach(Visit visit) const {
    forEach(down.window(), visit);
  }
  template <typename Visit>
  void forEach(Range rows, Visit visit) const {
    const Range columns = across.window();
    for (int row = rows.begin; row < rows.end; ++row) {
      const int y = down.source(row);
      for (int column = columns.begin; column < columns.end; ++column) {
        visit(column, row, across.source(column), y);
      }
    }
  }
};

inline int indexIn(const CropTarget& target, int column, int row) {
  // The size is that before the turn, so after a quarter turn a row of the target is `height`
  // long. In a 4 x 3 crop turned clockwise, sample (0, 0) goes to 0 * 3 + 2, the right end of the
  // first row.
  const auto [width, height] = target.size;
  const int fromRight = width - 1 - column;
  const int fromBottom = height - 1 - row;
  switch (target.rotation) {
    case CropRotation::kNone:
      return row * width + column;
    case CropRotation::kClockwise:
      return column * height + fromBottom;
    case CropRotation::kHalfTurn:
      return fromBottom * width + fromRight;
    case CropRotation::kAnticlockwise:
      return fromRight * height + row;
    case CropRotation::kMirror:
      return row * width + fromRight;
    case CropRotation::kAntiTranspose:
      return fromRight * height + fromBottom;
    case CropRotation::kUpsideDown:
      return fromBottom * width + column;
    case CropRotation::kTranspose:
      return column * height + row;
  }
  return 0;
}

bool isColour(ColourMode mode) { return mode == ColourMode::kBgr || mode == ColourMode::kRgb; }

template <typename Reader>
void storeColours(const Reader& reader, const Grid& grid, const CropTarget& target) {
  constexpr int kRowsPerPart = 32;
  const Range rows = grid.down.window();
  // The networks' colour crops are not turned, so only such crops run in parts. Under an unknown
  // rotation the order counts: every sample overwrites the one before it.
  const int parts = target.rotation == CropRotation::kNone ? ceilDiv(rows.size(), kRowsPerPart) : 1;
  // Unturned, each sample has an element of its own, so no two parts write to the same place.
  parallelFor(rows, parts, [&](Range part) {
    grid.forEach(part, [&](int column, int row, int x, int y) {
      FaceStorePixel(target, column, row, reader.colour(x, y));
    });
  });
}

template <typename Reader>
void storeStretchedGrey(const Reader& reader, const Grid& grid, const CropTarget& target) {
  int lowest = INT_MAX;
  int highest = 0;
  grid.forEach([&](int, int, int x, int y) {
    lowest = std::min(lowest, reader.grey(x, y));
    highest = std::max(highest, reader.grey(x, y));
  });
  // Also true when no sample lies in the image, as `lowest` is then still INT_MAX. Otherwise greys
  // from 50 to 150 get a gain of 2.55, and 100 becomes 127.5.
  const bool flat = highest <= lowest;
  const float gain = flat ? 0 : 255.0f / (highest - lowest);
  grid.forEach([&](int column, int row, int x, int y) {
    const float value = flat ? 127.5f : (reader.grey(x, y) - lowest) * gain;
    float* sample = target.planes + indexIn(target, column, row);
    for (int plane = 0; plane < planesOf(target.colourMode); ++plane) {
      sample[plane * target.size.area()] = value;
    }
  });
}

void grow(float& from, float& to, float growth, bool centred) {
  if (centred) from -= growth / 2;
  to += centred ? growth / 2 : growth;
}

FaceBox preparedCrop(const FaceBox& rect, float enlarge, const CropSettings& settings, Size input) {
  const float width = rect.width() * enlarge;
  const float height = rect.height() * enlarge;
  const Point<float> corner = rect.centre() - Point{width / 2, height / 2};
  FaceBox crop{corner.x, corner.y, corner.x + width, corner.y + height};
  if (settings.padMode != PadMode::kPad) return crop;

  const float aspect = float(input.width) / float(input.height);
  // The side that is too short for the input's shape grows, and the other stays. For a 320 x 240
  // input, a 100 x 100 rectangle becomes 133.3 wide: 16.7 more on each side if centred, or else
  // all of it on the right.
  if (width / height > aspect) {
    grow(crop.top, crop.bottom, width / aspect - height, settings.centred);
  } else {
    grow(crop.left, crop.right, aspect * height - width, settings.centred);
  }
  return crop;
}

}  // namespace

bool isCroppable(PixelFormat format) { return std::ranges::count(kFormats, format) > 0; }

void FaceStorePixel(const CropTarget& target, int column, int row, Rgb colour) {
  // A grey target has a single plane, and the writes to the second and third would run past it.
  if (!isColour(target.colourMode)) return;
  const auto [r, g, b] = colour.clamped(255);
  const bool blueFirst = target.colourMode == ColourMode::kBgr;
  float* sample = target.planes + indexIn(target, column, row);
  sample[0] = blueFirst ? b : r;
  sample[target.size.area()] = g;
  sample[2 * target.size.area()] = blueFirst ? r : b;
}

Result FaceCropConvertResize(const ImageRecord& image, const FaceBox& crop,
                             const CropTarget& target) {
  const bool grey = target.colourMode == ColourMode::kGrey;
  if (!grey && !isColour(target.colourMode)) return kInvalidArgument;
  // Comes after the mode check, so a refused mode leaves the target untouched, while an
  // unsupported format leaves it cleared.
  std::fill_n(target.planes, planesOf(target.colourMode) * target.size.area(), 0.0f);

  const Grid grid{{crop.left, crop.right, image.i32Width, target.size.width},
                  {crop.top, crop.bottom, image.i32Height, target.size.height}};
  const bool known = withReaderOf(image, [&](const auto& reader) {
    if (grey || image.u32Format == kGray16) {
      storeStretchedGrey(reader, grid, target);
    } else {
      storeColours(reader, grid, target);
    }
  });
  return known ? kOk : kUnsupported;
}

Result FaceCropToInputs(const ImageRecord& image, std::span<const FaceBox> rects,
                        std::span<const CropRotation> rotations, const CropSettings& settings,
                        float enlarge, std::span<FaceTensor> tensors, std::span<FaceBox> crops) {
  const bool known = isColour(settings.colourMode) || settings.colourMode == ColourMode::kGrey;
  const ColourMode mode = known ? settings.colourMode : ColourMode::kBgr;
  const auto [width, height] = sizeOf(image);
  for (std::size_t k = 0; k < rects.size(); ++k) {
    // Read inside the loop, so that without rects an empty `tensors` is not touched.
    const Size size = tensors.front().shape.size();
    const FaceBox crop = preparedCrop(rects[k], enlarge, settings, size);
    crops[k] = {crop.left / width, crop.top / height, crop.right / width, crop.bottom / height};
    const CropTarget target{tensors[k].values.data(), size, rotations[k], mode};
    if (const Result result = FaceCropConvertResize(image, crops[k], target)) return result;
  }
  return kOk;
}

}  // namespace lowlux::facedetect
