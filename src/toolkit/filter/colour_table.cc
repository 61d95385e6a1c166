#include "toolkit/filter/colour_table.h"

#include "base/plane_ops.h"

namespace lowlux::toolkit {
namespace {

bool isComplete(const ImageRecord* image, const ColourTable* table) {
  return image && table && image->u32Format == kI422H &&
         std::ranges::count(image->ppu8Plane, nullptr) == 0;
}

Plane<u8> maskOf(ImageRecord image) {
  return {image.ppu8Plane[3], image.i32Width, image.i32Height, image.i32Pitch[3]};
}

u8 lookUp(const ImageRecord& image, const ColourTable& table, int x, int y) {
  const auto sample = [&](int plane, int column) {
    return image.ppu8Plane[plane][i64{y} * image.i32Pitch[plane] + column];
  };
  const int lastPair = std::max(image.i32Width / 2 - 1, 0);  // serves an odd last pixel too
  const int pair = std::min(x / 2, lastPair);
  const int luma = sample(0, x) / 32;
  const int first = sample(1, pair) / 8;
  const int second = sample(2, pair) / 8;
  return static_cast<u8>(table[(luma * 32 + first) * 32 + second]);
}

void raise(u8& chroma, int from, i64 gain, i64 most) {
  chroma += std::clamp<i64>((from - chroma) * gain >> 8, 0, most);
}

}  // namespace

ImgStatus ImgColourTableMask(ImageRecord* image, const ColourTable* table,
                             std::optional<Rect> rect) {
  if (!isComplete(image, table)) return ImgErrNull;
  const Plane<u8> mask = maskOf(*image);
  fillPlane(mask, 0);
  const Rect area = clippedOrWhole(rect, mask.size());
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) mask.at(x, y) = lookUp(*image, *table, x, y);
  }
  return ImgOk;
}

ImgStatus ImgColourTableMaskHalf(ImageRecord* image, const ColourTable* table) {
  if (!isComplete(image, table)) return ImgErrNull;
  const Plane<u8> mask = maskOf(*image);
  for (int y = 0; y + 1 < mask.height; y += 2) {
    for (int x = 0; x + 1 < mask.width; x += 2) {
      fillPlane(mask.crop(Rect::at({x, y}, {2, 2})), lookUp(*image, *table, x, y));
    }
  }
  return ImgOk;
}

ImgStatus ImgApplyMaskedCurve(ImgSemiPlanarView view, ConstPlane<u8> mask,
                              const std::array<i32, 256>& curve, i64 strength) {
  const Plane<u8> luma{view.data, view.size.width, view.size.height, view.lumaPitch};
  const Plane<u8> pairs{view.data + view.size.area(), luma.width, luma.height / 2,
                        view.chromaPitch};
  for (int y = 0; y + 1 < luma.height; y += 2) {
    for (int x = 0; x + 1 < luma.width; x += 2) {
      const Rect block = Rect::at({x, y}, {2, 2});
      int sum = 0;
      forEachSample([&](u8 value) { sum += value; }, mask.crop(block));
      const i64 weight = sum >> 2;
      forEachSample(
          [&](u8& value) { value = ((256 - weight) * value + weight * curve[value]) >> 8; },
          luma.crop(block));

      const i64 gain = strength * sum >> 10;
      if (u8& first = pairs.at(x, y / 2); first > 128) raise(first, 128, gain, 4);
      if (u8& second = pairs.at(x + 1, y / 2); second < 128) raise(second, 127, gain, 9);
    }
  }
  return ImgOk;
}

}  // namespace lowlux::toolkit
