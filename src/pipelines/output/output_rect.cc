#include "pipelines/output/output_rect.h"

#include <algorithm>

#include "imagelib/resample/crop_and_scale.h"

namespace lowlux {
namespace {

// The outermost pixels come from filters that ran off the frame.
constexpr int kMargin = 8;

// A burst's rectangle gets as many columns more on the right as rounding took, where the picture
// has them. Still frames lose as much again on the left and the top, so they stay centred.
Rect validRect(const Capture& capture) {
  const auto [width, height] = capture.size;
  const int lostColumns = capture.output.i32Width - width;
  const int lostRows = capture.output.i32Height - height;
  if (!capture.isBurst()) return {lostColumns, lostRows, width, height};

  Rect rect = capture.cropRect.intersected(interiorOf(capture.size, kMargin));
  rect.right = std::min(rect.right + lostColumns, width);
  return rect;
}

// Repeats the last `period` columns and the last row of the painted corner over the whole plane.
void repeatPaintedEdge(Plane<u8> plane, Size painted, int period) {
  for (int y = 0; y < painted.height; ++y) {
    u8* row = plane.row(y);
    for (int x = painted.width; x < plane.width; ++x) row[x] = row[x - period];
  }
  for (int y = painted.height; y < plane.height; ++y) {
    std::copy_n(plane.row(y - 1), plane.width, plane.row(y));
  }
}

void repeatPaintedEdge(ImageRecord image, Size painted) {
  repeatPaintedEdge(lumaOf(image), painted, 1);
  repeatPaintedEdge(chromaOf(image), {painted.width, painted.height / 2}, 2);
}

}  // namespace

Result finishOutputRect(Capture& capture) {
  ImageRecord& picture = capture.picture;
  ImageRecord& output = capture.output;
  Rect rect = validRect(capture);
  if (capture.cropRectOut && capture.isBurst()) {
    *capture.cropRectOut = rect;
    if (capture.traits.road.keepsRoundedSize) output = withSize(output, capture.size);
    const Result result =
        wicken::imageCopy(withSize(picture, capture.size), withSize(output, capture.size));
    repeatPaintedEdge(output, capture.size);
    return result;
  }
  // Scaling reads a few samples beyond its rectangle.
  repeatPaintedEdge(picture, capture.size);
  return wicken::cropAndScale(capture.memory, picture, output, rect);
}

}  // namespace lowlux
