// Positions are in a street 400 wide and 300 high, whatever the picture's size.
#include <cmath>
#include <cstdint>
#include <string_view>

#include "simulation/scene.h"

namespace simulation {
namespace {

constexpr float kStreetWidth = 400;
constexpr float kStreetHeight = 300;
constexpr float kPavementTop = 228;
constexpr float kRoadTop = 244;
constexpr float kLampHeight = 150;
// lit() and paintStreet() share these x positions, so the pools of light stay under the globes.
constexpr float kLamps[] = {92, 306};

struct Box {
  float left, top, right, bottom;
};

// A fixed number in [0, 1) for each cell of a grid.
float chance(int column, int row) {
  // Unsigned products wrap in a defined way, so the value is the same in every run. The shift
  // leaves 24 bits, which a float holds exactly, and dividing by 2^24 keeps the result below 1.
  std::uint32_t h = column * 374761393u + row * 668265263u;
  h = (h ^ h >> 13) * 1274126177u;
  return (h >> 8) / 16777216.f;
}

float fraction(float v) { return v - std::floor(v); }
float squared(float v) { return v * v; }

// How a surface of that colour looks under the sky and the street lamps.
Light lit(Light colour, float x, float y) {
  Light light{0.030f, 0.034f, 0.045f};
  for (const float lampX : kLamps) {
    // The light is strongest 20 below the lamp's head, at y = 170. Some 47 to the side, falloff is
    // 2 and a quarter of it is left. Vertical distance counts half in the sum, so the pool is
    // taller than wide.
    const float falloff = 1 + (squared(x - lampX) + 0.5f * squared(y - kLampHeight - 20)) / 2200;
    light = light + Light{0.60f, 0.48f, 0.32f} * (1 / squared(falloff));
  }
  return colour * light;
}

// Bricks or paving stones, every other course shifted by half.
Light masonry(Light colour, float x, float y, float length, float height) {
  const int course = int(y / height);
  const float along = x / length + course % 2 * 0.5f;
  // Multiplying the fraction by the length or height gives street units again, so joints are 0.35
  // wide for any size of stone. The shade depends on the grid cell alone, so each stone has one
  // tone.
  const bool joint = fraction(along) * length < 0.35f || fraction(y / height) * height < 0.35f;
  return lit(colour * (joint ? 0.45f : 0.8f + 0.4f * chance(int(along), course)), x, y);
}

// Five columns of seven bits, the top row lowest.
std::uint64_t glyph(char letter) {
  constexpr std::uint64_t kCapitals[] = {
      0x7E1111117E, 0x7F49494936, 0x3E41414122, 0x7F4141221C, 0x7F49494941, 0x7F09090901,
      0x3E4149497A, 0x7F0808087F, 0x00417F4100, 0x2040413F01, 0x7F08142241, 0x7F40404040,
      0x7F020C027F, 0x7F0408107F, 0x3E4141413E, 0x7F09090906, 0x3E4151215E, 0x7F09192946,
      0x4649494931, 0x01017F0101, 0x3F4040403F, 0x1F2040201F, 0x3F4038403F, 0x6314081463,
      0x0708700807, 0x6151494543};
  // Takes only the space and the capitals A to Z; other characters have no entry.
  return letter == ' ' ? 0 : kCapitals[letter - 'A'];
}

// Holds a reference to the scene, which must outlive it. Each call paints over what is there, so
// the order of calls decides what lies in front. The street is stretched to fill a picture that
// isn't 4:3.
class Painter {
 public:
  explicit Painter(Scene& scene)
      : scene_(scene), scaleX_(scene.width / kStreetWidth), scaleY_(scene.height / kStreetHeight) {}

  // shade(x, y, behind) gives the light inside the box; its edges are smooth.
  template <typename Shade>
  void paint(Box box, Shade shade) {
    const Box b{box.left * scaleX_, box.top * scaleY_, box.right * scaleX_, box.bottom * scaleY_};
    for (int y = std::max(int(b.top), 0); y < b.bottom && y < scene_.height; ++y) {
      // The share of the row that the box covers: if its top is at 2.25, row 2 gets 0.75. Times
      // the column's share this is the covered area, so strips thinner than a pixel fade instead
      // of vanishing.
      const float coverY = std::min(y + 1.f, b.bottom) - std::max<float>(y, b.top);
      for (int x = std::max(int(b.left), 0); x < b.right && x < scene_.width; ++x) {
        const float coverX = std::min(x + 1.f, b.right) - std::max<float>(x, b.left);
        Light& pixel = scene_.at(x, y);
        // The centre of an edge pixel can lie just outside the box; write() clamps for that
        // reason.
        const Light inside = shade((x + 0.5f) / scaleX_, (y + 0.5f) / scaleY_, pixel);
        pixel = mix(pixel, inside, coverX * coverY);
      }
    }
  }

  void surface(Box box, Light colour) {
    paint(box, [=](float x, float y, Light) { return lit(colour, x, y); });
  }

  // A bright disc, darker towards its rim, in a glow.
  void globe(float centreX, float centreY, float radius, Light light) {
    const float reach = 6 * radius;
    paint({centreX - reach, centreY - reach, centreX + reach, centreY + reach},
          [=, this](float x, float y, Light behind) {
            const float r = std::sqrt(squared(x - centreX) + squared(y - centreY));
            const float glow = 0.03f * squared(squared(std::max(1 - r / reach, 0.f)));
            const float cover = std::clamp((radius - r) * scaleX_ + 0.5f, 0.f, 1.f);
            // The floor matters for tiny discs: just beyond a star's rim r / radius can be 3, and
            // 1 - 0.7 * 9 would be negative light.
            const float disc = std::max(1 - 0.7f * squared(r / radius), 0.f);
            return mix(behind + light * glow, light * disc, cover);
          });
  }

  void write(std::string_view text, float left, float top, float dot, Light light) {
    paint({left, top, left + 6 * dot * text.size(), top + 7 * dot},
          [=](float x, float y, Light behind) {
            const int column = std::clamp<int>((x - left) / dot, 0, 6 * text.size() - 1);
            const int row = std::clamp<int>((y - top) / dot, 0, 6);
            // Column 0, row 0 is bit 32; column 4, row 6 is bit 6. Column 5 is the gap between
            // letters and gives a negative bit, so it must be ruled out before the shift.
            const int bit = 8 * (4 - column % 6) + row;
            return column % 6 < 5 && (glyph(text[column / 6]) >> bit & 1) ? light : behind;
          });
  }

 private:
  Scene& scene_;
  const float scaleX_;
  const float scaleY_;
};

void paintSky(Painter& painter) {
  painter.paint({0, 0, kStreetWidth, kPavementTop}, [](float, float y, Light) {
    // Nothing caps the share: in the gaps between the houses, at y = 225, it is 1.5 and red
    // reaches 0.032.
    return mix({0.002f, 0.004f, 0.012f}, {0.022f, 0.020f, 0.036f}, y / 150);
  });
  for (int star = 0; star < 60; ++star) {
    painter.globe(chance(star, 1) * kStreetWidth, chance(star, 2) * 90, 0.25f,
                  Light{1, 1, 1} * (0.1f + chance(star, 3)));
  }
  painter.globe(236, 34, 9, {3.2f, 3.1f, 2.7f});
}

// Dark, or lit from inside behind a blind.
void paintWindow(Painter& painter, float left, float top) {
  // The position picks the look, so a window is the same in every run. Below 0.45 the room is
  // dark; up to 0.85 it is lamplit, with a strength of 1.4 at 0.6; above that it is bluish. The
  // same number sets how far the blind hangs down.
  const float luck = chance(int(left), int(top));
  const Light room = luck < 0.45f   ? Light{0.003f, 0.004f, 0.007f}
                     : luck < 0.85f ? Light{1, 0.75f, 0.42f} * (6 * luck - 2.2f)
                                    : Light{1.3f, 1.7f, 2.2f};
  painter.surface({left - 1, top - 1, left + 15, top + 20}, {0.7f, 0.7f, 0.66f});
  painter.paint({left, top, left + 14, top + 18}, [=](float x, float y, Light) {
    const bool slat = y - top < 12 * luck && fraction(y / 1.5f) < 0.5f;
    return room * (slat ? 0.5f : 1) * (1.2f - 0.04f * (x - left));
  });
  painter.surface({left + 6.6f, top, left + 7.4f, top + 18}, {0.3f, 0.3f, 0.3f});
}

void paintHouse(Painter& painter, Box front, Light brick) {
  painter.paint(front, [=](float x, float y, Light) { return masonry(brick, x, y, 5, 2.2f); });
  painter.surface({front.left - 2, front.top - 3, front.right + 2, front.top}, {0.5f, 0.5f, 0.5f});
  // Rows start above y = 140 and end above 160, clear of the shop's sign. A column needs 18 to its
  // right: the house from 136 to 266 gets four, since a fifth at 249 would reach 267.
  for (float top = front.top + 9; top < 140; top += 30) {
    for (float left = front.left + 9; left + 18 < front.right; left += 26) {
      paintWindow(painter, left, top);
    }
  }
}

void paintShop(Painter& painter) {
  painter.surface({146, 163, 254, 181}, {0.1f, 0.1f, 0.1f});
  painter.write("NIGHT OWL", 151, 165.5f, 1.85f, {3.5f, 0.25f, 0.5f});
  painter.paint({148, 186, 222, 222}, [](float x, float y, Light) {
    const Light wall{2.6f, 2.3f, 1.8f};
    const int book = int(x / 1.8f);
    const int shelf = int((y - 186) / 12);
    const Light cover{chance(book, shelf), chance(book, shelf + 5), chance(book, shelf + 9)};
    const float depth = fraction((y - 186) / 12);
    if (depth > 0.92f) return wall * 0.1f;
    // The cover's red also sets the book's height. Shelf 0 stays bare for the lettering painted
    // over it.
    return shelf > 0 && depth > 0.2f + 0.3f * cover.r ? wall * cover * 0.7f : wall;
  });
  painter.write("BOOKS AND MAPS", 153, 189, 0.76f, {1.1f, 0.9f, 0.7f});
  painter.surface({230, 186, 250, kPavementTop}, {0.15f, 0.35f, 0.25f});
  painter.write("OPEN", 232.5f, 194, 0.65f, {0.2f, 1.6f, 2.4f});
}

void paintPosters(Painter& painter) {
  painter.surface({14, 176, 70, 216}, {0.8f, 0.8f, 0.8f});
  float top = 179;
  for (const float dot : {0.6f, 0.45f, 0.3f, 0.2f}) {
    for (const char* line : {"QUICK BROWN FOX", "THE LAZY DOG"}) {
      painter.write(line, 15.5f, top, dot, {0.002f, 0.002f, 0.002f});
      top += 11 * dot;
    }
  }
  constexpr Light kPatches[] = {{0.7f, 0.05f, 0.05f}, {0.08f, 0.5f, 0.1f},  {0.05f, 0.1f, 0.7f},
                                {0.8f, 0.7f, 0.05f},  {0.7f, 0.45f, 0.35f}, {0.9f, 0.9f, 0.9f},
                                {0.4f, 0.4f, 0.4f},   {0.12f, 0.12f, 0.12f}};
  painter.surface({324, 182, 374, 208}, {0.03f, 0.03f, 0.03f});
  for (int i = 0; i < 8; ++i) {
    const float left = 326 + i % 4 * 12.f;
    const float patchTop = 184 + i / 4 * 12.f;
    painter.surface({left, patchTop, left + 10, patchTop + 10}, kPatches[i]);
  }
}

void paintStreet(Painter& painter) {
  painter.paint({0, kPavementTop, kStreetWidth, kRoadTop}, [](float x, float y, Light) {
    return masonry({0.5f, 0.5f, 0.5f}, x, y, 12, 4);
  });
  painter.paint({0, kRoadTop, kStreetWidth, kStreetHeight}, [](float x, float y, Light) {
    return masonry({0.25f, 0.25f, 0.27f}, x, y, 4, 2.6f);
  });
  for (float left = 8; left < kStreetWidth; left += 50) {
    painter.surface({left, 284, left + 26, 286.5f}, {0.9f, 0.9f, 0.9f});
  }
  for (const float x : kLamps) {
    painter.surface({x - 0.9f, kLampHeight, x + 0.9f, 238}, {0.04f, 0.05f, 0.04f});
    painter.globe(x, kLampHeight, 5, {7, 6, 4.2f});
  }
}

// Returns `behind` wherever the van is not. `along` counts from its rear, which moves right by 7 a
// frame: in frame 4 the van spans 68 to 132.
Light van(Light behind, float x, float y, int frame) {
  const float along = x - (40 + 7.f * frame);
  if (along < 0 || along > 64 || y < 240) return behind;
  // The wheels must come before the body's lower limit at 268, or their lower halves would be cut
  // off.
  for (const float axle : {13.f, 51.f}) {
    const float r2 = squared(along - axle) + squared(y - 268);
    if (r2 < 36) return lit(Light{1, 1, 1} * (r2 < 9 ? 0.8f : 0.03f), x, y);
  }
  // The front slants: at y = 246 the body ends at 58, from 252 down at its full 64.
  if (y > 268 || along - 52 > y - 240) return behind;
  if (along > 61 && y > 257 && y < 261) return {4, 4, 3.4f};
  const bool window = y > 243 && y < 253 && along > 5 && fraction((along - 5) / 17) < 0.8f;
  return lit(window ? Light{0.05f, 0.06f, 0.08f} : Light{0.95f, 0.8f, 0.25f}, x, y);
}

}  // namespace

Scene nightScene(int width, int height) {
  Scene scene(width, height);
  Painter painter(scene);
  paintSky(painter);
  paintHouse(painter, {0, 62, 132, kPavementTop}, {0.55f, 0.27f, 0.2f});
  paintHouse(painter, {136, 96, 266, kPavementTop}, {0.55f, 0.52f, 0.45f});
  paintHouse(painter, {270, 38, kStreetWidth, kPavementTop}, {0.32f, 0.36f, 0.42f});
  paintShop(painter);
  paintPosters(painter);
  paintStreet(painter);
  // The size is captured by value, since the scene keeps this function after nightScene() returns.
  scene.moving = [width, height](Light behind, float x, float y, int frame) {
    const auto at = [&](float dx, float dy) {
      return van(behind, (x + dx) * kStreetWidth / width, (y + dy) * kStreetHeight / height, frame);
    };
    // van() has hard edges, so four spots are averaged: with three of them on the van, a quarter
    // of `behind` shows through.
    return (at(-0.4f, -0.1f) + at(0.1f, -0.4f) + at(0.4f, 0.1f) + at(-0.1f, 0.4f)) * 0.25f;
  };
  return scene;
}

}  // namespace simulation
