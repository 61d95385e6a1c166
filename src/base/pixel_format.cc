#include "base/pixel_format.h"

namespace lowlux {
namespace {

struct FormatFamily {
  PixelFormat first;
  PixelFormat last;
  FormatLayout layout;
};

// First and last code, then planes, bits per pixel and the two chroma steps. The codes without a
// name differ from a named neighbour only in the order of their channels.
constexpr FormatFamily kFamilies[] = {
    {kB5G6R5, kB5G6R5, {1, 16}},
    {kR5G6B5, kR5G6B5, {1, 16}},
    {kBgr24, kBgr24, {1, 24}},
    {kRgb24, kRgb24, {1, 24}},
    {0x301, 0x301, {1, 24}},
    {kBgra32, kBgra32, {1, 32}},
    {0x303, 0x303, {1, 24}},
    {kArgb32, kRgba32, {1, 32}},
    {kYuv24, kYuv24 + 3, {1, 24}},
    {kYuyv, kYuyv + 7, {1, 16}},
    {kI420, kI420, {3, 8, 2, 2}},
    {kI422V, kI422V, {3, 8, 1, 2}},
    {kI422H, kI422H, {3, 8, 2, 1}},
    {kI444, kI444, {3, 8, 1, 1}},
    {kYv12, kYv12, {3, 8, 2, 2}},
    {0x606, 0x606, {3, 8, 1, 2}},
    {0x607, 0x607, {3, 8, 2, 1}},
    {kYv24, kYv24, {3, 8, 1, 1}},
    {kGray8, kGray8, {1, 8}},
    {kNv12, kNv21, {2, 8, 1, 2}},
    {kNv16, kNv16, {2, 8, 1, 1}},
    {kNv41, kNv41, {2, 8, 2, 4}},
    {kGray16, kGray16, {1, 16}},
    {kBayer10Packed, kBayer10Packed + 3, {1, 10}},
    {kBayer12Packed, kBayer12Packed + 3, {1, 12}},
    {kBayer10, kBayer10 + 3, {1, 16}},
    {kGray10Packed, kGray10Packed, {1, 10}},
    {kGray10, kGray10, {1, 16}},
    {kP010Msb, kP010Lsb, {2, 16, 1, 2}},
};

}  // namespace

std::optional<FormatLayout> layoutOf(PixelFormat format) {
  for (const FormatFamily& family : kFamilies) {
    if (family.first <= format && format <= family.last) return family.layout;
  }
  return std::nullopt;
}

}  // namespace lowlux
