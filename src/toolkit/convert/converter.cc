/*
 * Checks a pair of images against a converter, then takes their pixels row by row through one
 * buffer: the source format's reader fills it, the arithmetic, if there is one, works on it, and
 * the destination format's writer stores it. convertRows tests nothing itself, so check has to
 * succeed first.
 */
#include "toolkit/convert/converter.h"

#include "toolkit/record_planes.h"

namespace lowlux::toolkit {

ImgStatus Converter::operator()(const ImageRecord* src, ImageRecord* dst, u8 alpha) const {
  const ImgStatus status = check(src, dst);
  if (status == ImgOk) convertRows(*src, *dst, {0, dst->i32Height}, alpha);
  return status;
}

ImgStatus Converter::check(const ImageRecord* src, const ImageRecord* dst) const {
  if (!src || !dst) return ImgErrNull;
  if (checksFormats && (src->u32Format != from || dst->u32Format != to)) return ImgErrUnsupported;
  if (!hasPlanesOf(from, *src) || !hasPlanesOf(to, *dst)) return ImgErrNull;
  const Size size = sizeOf(*dst);
  // The destination sets the size: a 640 x 480 source gives its top left quarter to a 320 x 240
  // destination.
  const bool fits = covers(size, walk.smallest) && covers(sizeOf(*src), size);
  const bool isRefused = walk.refusesOddHeights && size.height % 2 != 0;
  return fits && !isRefused ? ImgOk : ImgErrUnsupported;
}

void Converter::convertRows(const ImageRecord& src, ImageRecord dst, Range rows, u8 alpha) const {
  const RunReader read = runAccessOf(from).read;
  const RunWriter write = runAccessOf(to).write;
  const int width = roundDown(dst.i32Width, walk.step.width);
  const int end = std::min(rows.end, roundDown(dst.i32Height, walk.step.height));

  PixelRun run;
  run.rowWidth = dst.i32Width;
  run.alpha = alpha;
  for (int y = rows.begin; y < end; ++y) {
    for (run.left = 0; run.left < width; run.left += PixelRun::kLongest) {
      // A width of 1500 takes two runs, of 1024 and 476 pixels.
      run.count = std::min(PixelRun::kLongest, width - run.left);
      read(src, y, walk.repeatsUpperChroma ? y & ~1 : y, run);
      if (arithmetic) arithmetic(run);
      write(run, dst, y);
    }
  }
}

}  // namespace lowlux::toolkit
