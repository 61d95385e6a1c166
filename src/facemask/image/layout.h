// Where the three components of a picture lie in its planes.
#pragma once

#include <array>

#include "facemask/records.h"

namespace lowlux::facemask {

struct PlaneSet {
  std::array<u8*, 4> planes;
  std::array<int, 4> pitches;
};

// A row of a component is runs of 2^runShift adjacent bytes, which start `step` bytes apart.
struct ComponentLayout {
  int plane;
  int offset;
  int step;
  int runShift = 0;
};

struct Layout {
  std::array<ComponentLayout, 3> components;
  // The second and third component have one sample for 2^xShift x 2^yShift pixels.
  int xShift;
  int yShift;

  constexpr MaskPoint chromaOf(MaskPoint pixel) const {
    return {pixel.x >> xShift, pixel.y >> yShift};
  }
  constexpr Size chromaSize(Size size) const {
    return {size.width >> xShift, size.height >> yShift};
  }
  // The pixels that have all their components.
  constexpr Size completePart(Size size) const {
    const Size runs{size.width >> components[0].runShift << components[0].runShift, size.height};
    const Size chroma = chromaSize(runs);
    return {chroma.width << xShift, chroma.height << yShift};
  }
};

// {plane, offset, step} of Y, U and V (or B, G and R), then the two shifts.
inline constexpr Layout kTriples{{{{0, 0, 3}, {0, 1, 3}, {0, 2, 3}}}, 0, 0};
inline constexpr Layout kYuyvLayout{{{{0, 0, 2}, {0, 1, 4}, {0, 3, 4}}}, 1, 0};
inline constexpr Layout kBlock8Layout{{{{0, 0, 16, 3}, {0, 8, 16, 2}, {0, 12, 16, 2}}}, 1, 0};
inline constexpr Layout kNv21Layout{{{{0, 0, 1}, {1, 1, 2}, {1, 0, 2}}}, 1, 1};
inline constexpr Layout kNv12Layout{{{{0, 0, 1}, {1, 0, 2}, {1, 1, 2}}}, 1, 1};
inline constexpr Layout kNv16Layout{{{{0, 0, 1}, {1, 0, 2}, {1, 1, 2}}}, 1, 0};
inline constexpr Layout kI444Layout{{{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}}, 0, 0};
inline constexpr Layout kI422Layout{{{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}}, 1, 0};
inline constexpr Layout kI420Layout{{{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}}}, 1, 1};

// A picture's bytes, whatever their layout.
class Components {
 public:
  Components(const Layout& layout, const PlaneSet& planes) : layout_(layout), planes_(planes) {}

  const Layout& layout() const { return layout_; }

  // The position counts samples of that component.
  u8& sample(int component, MaskPoint position) const {
    const auto [plane, offset, step, runShift] = layout_.components[component];
    u8* row = planes_.planes[plane] + std::ptrdiff_t{position.y} * planes_.pitches[plane];
    return row[offset + (position.x >> runShift) * step + (position.x & ((1 << runShift) - 1))];
  }

  Colour colour(MaskPoint pixel) const {
    const MaskPoint chroma = layout_.chromaOf(pixel);
    return {sample(0, pixel), sample(1, chroma), sample(2, chroma)};
  }

  // Changes the chroma of the pixels that share it, too.
  void setColour(MaskPoint pixel, Colour colour) const {
    sample(0, pixel) = colour[0];
    for (const int c : {1, 2}) sample(c, layout_.chromaOf(pixel)) = colour[c];
  }

 private:
  Layout layout_;
  PlaneSet planes_;
};

}  // namespace lowlux::facemask
