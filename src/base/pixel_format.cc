#include "base/pixel_format.h"

namespace lowlux {
namespace {

struct FormatFamily {
  PixelFormat first;
  PixelFormat last;
  FormatLayout layout;
};

// Codes, then planes, bytes per pixel and the two chroma steps.
constexpr FormatFamily kFamilies[] = {
    {0x301, 0x301, {1, 3}},       {0x302, 0x302, {1, 4}},       {0x303, 0x303, {1, 3}},
    {0x304, 0x304, {1, 4}},       {0x401, 0x404, {1, 3}},       {0x501, 0x508, {1, 2}},
    {0x601, 0x601, {3, 1, 2, 2}}, {0x602, 0x602, {3, 1, 1, 2}}, {0x603, 0x603, {3, 1, 2, 1}},
    {0x604, 0x604, {3, 1, 1, 1}}, {0x605, 0x605, {3, 1, 2, 2}}, {0x606, 0x606, {3, 1, 1, 2}},
    {0x607, 0x607, {3, 1, 2, 1}}, {0x608, 0x608, {3, 1, 1, 1}}, {0x701, 0x701, {1, 1}},
    {0x801, 0x802, {2, 1, 1, 2}}, {0x803, 0x803, {2, 1, 1, 1}}, {0xD00, 0xDFF, {1, 2}},
    {0xE00, 0xEFF, {1, 6}},
};

}  // namespace

std::optional<FormatLayout> layoutOf(PixelFormat format) {
  for (const FormatFamily& family : kFamilies) {
    if (family.first <= format && format <= family.last) return family.layout;
  }
  return std::nullopt;
}

}  // namespace lowlux
