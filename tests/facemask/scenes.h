// Small masks drawn as text, and a portrait to find a face in.
#pragma once

#include <string>

#include "facemask/image/mask_image.h"
#include "facemask/raster/measures.h"
#include "support/planes.h"

namespace lowlux::facemask {

using Art = std::vector<std::string>;

// '#' is 255, '+' 128, '.' 0, and a digit its value.
inline OwnedPlane<u8> maskOf(const Art& art) {
  // The first row sets the width, so the text needs at least one row and no later row may be
  // shorter.
  const Size size{static_cast<int>(art[0].size()), static_cast<int>(art.size())};
  return test::drawPlane<u8>(size, [&](int x, int y) {
    const char c = art[y][x];
    return c == '#' ? kFace : c == '+' ? kUndecided : c == '.' ? 0 : c - '0';
  });
}

// The reverse of maskOf for the values that have a sign. Other values become '?', so an unexpected
// one shows as a mismatch.
inline Art artOf(ConstMask mask) {
  Art art(mask.height);
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    const u8 v = at(mask, pixel);
    // Signs are appended, so this needs the pixels of a row from left to right.
    art[pixel.y] += v == kFace        ? '#'
                    : v == kUndecided ? '+'
                    : v == 0          ? '.'
                    : v < 10          ? char('0' + v)
                                      : '?';
  });
  return art;
}

// Right and bottom edges are left out: {2, 1, 7, 6} fills 5 by 5 pixels. With no rectangles the
// mask is all 0.
inline OwnedPlane<u8> maskOf(Size size, const std::vector<Rect>& rects) {
  OwnedPlane<u8> mask = test::flatPlane<u8>(size, 0);
  for (const Rect& rect : rects) fillPlane(mask.crop(rect), kFace);
  return mask;
}

inline i64 countOf(ConstMask mask, u8 value = kFace) {
  return MaskRasterGreyHistogram(mask)[value];
}

template <typename Formula>
OwnedMaskImage drawImage(MaskFormat format, Size size, Formula colourOf) {
  OwnedMaskImage image(nullptr, format, size);
  const Components out = image.components();
  // Pixels outside the last whole chroma block are not drawn. Where pixels share chroma, each call
  // writes the shared sample again, so the block ends with the chroma of the pixel drawn last.
  forEachPixel(out.layout().completePart(size),
               [&](MaskPoint p) { out.setColour(p, colourOf(p)); });
  return image;
}

template <typename Formula>
OwnedPlane<Colour> drawColours(Size size, Formula colourOf) {
  OwnedPlane<Colour> colours(nullptr, size);
  forEachPixel(size, [&](MaskPoint pixel) { at(colours, pixel) = colourOf(pixel); });
  return colours;
}

// The three numbers are used unchanged in whatever channel order the format has, so the two
// colours stay apart in BGR as well as in YUV.
inline constexpr Colour kSkin{150, 110, 150};
inline constexpr Colour kWall{70, 150, 110};

// A head with eyes and a neck before a wall, on which hangs a patch of skin colour.
struct Portrait {
  static constexpr Size kSize{160, 160};

  int angle = 0;  // a multiple of 90
  MaskPoint shift{};
  int noise = 3;

  // From the upright face's frame, whose origin lies between the cheeks.
  MaskPoint place(MaskPoint p) const {
    // Each pass is a quarter turn. With angle 90 the eye at (10, -6) becomes (-6, -10) and lands
    // on (74, 70).
    for (int turned = 0; turned < angle; turned += 90) p = {p.y, -p.x};
    return p + MaskPoint{80, 80} + shift;
  }
  MaskPoint unplace(MaskPoint p) const {
    // Undoes `place` in reverse order: first the shift, then the turns. (74, 70) goes back to (-6,
    // -10) and then to (10, -6).
    p = p - MaskPoint{80, 80} - shift;
    for (int turned = 0; turned < angle; turned += 90) p = {-p.y, p.x};
    return p;
  }

  // After a turn the first point need not be the top left one, so the box is taken over both.
  Rect box() const { return boxOf(std::array{place({-24, -30}), place({24, 30})}); }
  FaceRect rect() const { return {box().left, box().top, box().right, box().bottom}; }

  bool isPerson(MaskPoint pixel) const {
    // The head is an ellipse with half axes 24 and 30, multiplied out to stay in whole numbers: at
    // (24, 0) both sides are 720 squared. The rectangle below it is the neck.
    const MaskPoint p = unplace(pixel);
    return square(p.x * 30) + square(p.y * 24) <= square(24 * 30) || contains({-10, 0, 10, 44}, p);
  }

  OwnedMaskImage image(MaskFormat format = MaskFormat::kUv420) const {
    test::Random random;
    return drawImage(format, kSize, [&](MaskPoint pixel) {
      const MaskPoint p = unplace(pixel);
      // The patch has skin colour but is not part of isPerson, so a mask that includes it loses
      // overlap.
      Colour colour = isPerson(pixel) || contains({-34, -46, -24, -36}, p) ? kSkin : kWall;
      // Eyes are darkened in the first channel only and still count as person.
      if (squaredLength({std::abs(p.x) - 10, p.y + 6}) <= 5) colour[0] = 30;
      // The noise must be small enough to stay within 0 to 255, or the cast wraps: 30 - 40 would
      // become 246.
      for (u8& value : colour) value = static_cast<u8>(value + random.between(-noise, noise));
      return colour;
    });
  }

  std::vector<MaskPoint> landmarks(std::size_t count) const {
    std::vector<MaskPoint> p{{-10, -6}, {10, -6}, {-7, 14}, {7, 14}};
    if (count == 16) {
      p = {{-15, -6}, {-16, -12}, {-5, -12}, {-5, -6}, {5, -6},  {5, -12}, {16, -12}, {15, -6},
           {-7, 14},  {0, 12},    {7, 14},   {0, 17},  {-23, 8}, {23, 8},  {0, 30},   {0, 6}};
    } else if (count == 95) {
      // Points that get no place of their own below sit at (0, 6).
      p.assign(count, {0, 6});
      for (int i = 0; i <= 9; ++i) {
        constexpr int kX[] = {24, 24, 23, 22, 20, 17, 14, 10, 5, 0};
        constexpr int kY[] = {-6, -1, 4, 10, 15, 20, 24, 27, 29, 30};
        // Left and right sides are filled together from the ends. They meet at index 9, the chin,
        // where x is 0.
        p[i] = {-kX[i], kY[i]};
        p[18 - i] = {kX[i], kY[i]};
      }
      // The shift of -80 cancels the centre that `place` adds, so these points stay in the face's
      // frame. Otherwise the loop at the end would place them twice.
      const std::vector<MaskPoint> few = Portrait{0, {-80, -80}}.landmarks(16);
      for (int i = 0; const int index : {39, 19, 24, 45, 51, 29, 34, 57, 75, 78, 81, 84})
        p[index] = few[i++];
    }
    // Short lists are cut and missing points start at the origin. Placing comes last so that it
    // applies once to each point.
    p.resize(count);
    for (MaskPoint& point : p) point = place(point);
    return p;
  }

  // Intersection over union of the person and the mask's upper half of values.
  double overlap(ConstMask mask) const {
    double both = 0;
    double either = 0;
    // The mask may be smaller than the portrait: with 80 columns, pixel 159 reads column 79. A
    // portrait moved wholly out of the frame with an empty mask would divide 0 by 0.
    forEachPixel(kSize, [&](MaskPoint p) {
      const bool masked =
          mask.at(p.x * mask.width / kSize.width, p.y * mask.height / kSize.height) > 127;
      both += masked && isPerson(p);
      either += masked || isPerson(p);
    });
    return both / either;
  }
};

}  // namespace lowlux::facemask
