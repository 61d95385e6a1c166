#include "api/burst.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "api/formats.h"
#include "base/image.h"

namespace lowlux {
namespace {

constexpr float kDefaultEvs[kMaxFrames] = {-18, -12, -6, 0, 6, 6, 6, 6, 6, 6,
                                           6,   6,   6,  6, 6, 6, 6, 6, 6, 6};
constexpr int kDefaultReference = 3;

bool isNormalExposure(float ev) { return std::abs(ev) <= 1e-8; }

int countOf(const InputFrameList& frames) {
  return std::clamp(frames.mInputFrameNum, 0, kMaxFrames);
}

bool isSoundImage(const ImageRecord& image) {
  return isSemiPlanar420(image.u32Format) && hasAllPlanes(image) && GetImageDataSize(image) > 0 &&
         image.i32Width <= std::min({kLongestSide, image.i32Pitch[0], image.i32Pitch[1]});
}

bool sharePlanes(std::span<const ImageRecord> frames) {
  std::array<const u8*, 2 * kMaxFrames> planes;
  auto end = planes.begin();
  for (const ImageRecord& frame : frames) {
    for (const u8* plane : {frame.ppu8Plane[0], frame.ppu8Plane[1]}) {
      if (std::find(planes.begin(), end, plane) != end) return true;
      *end++ = plane;
    }
  }
  return false;
}

}  // namespace

FrameList frameListOf(const InputFrameList& frames) {
  FrameList list{.type = ListType::kBurst, .count = countOf(frames)};
  const bool hasEvs =
      !std::all_of(frames.fEvCompVal, frames.fEvCompVal + list.count, isNormalExposure);
  std::copy_n(frames.frames, list.count, list.frames.begin());
  std::copy_n(hasEvs ? frames.fEvCompVal : kDefaultEvs, list.count, list.evComp.begin());
  return list;
}

int referenceIndexOf(const InputFrameList& frames) {
  for (int i = countOf(frames) - 1; i >= 0; --i) {
    if (isNormalExposure(frames.fEvCompVal[i])) return i;
  }
  return kDefaultReference;
}

bool isSoundBurst(const FrameList& list, const ImageRecord& output) {
  const auto frames = std::span(list.frames).first(list.count);
  const auto evs = std::span(list.evComp).first(list.count);
  const auto fitsOutput = [&](const ImageRecord& frame) {
    return isSoundImage(frame) && frame.u32Format == output.u32Format &&
           sizeOf(frame) == sizeOf(output);
  };
  return isSoundImage(output) && std::ranges::all_of(frames, fitsOutput) && !sharePlanes(frames) &&
         std::ranges::all_of(evs, [](float ev) { return std::isfinite(ev); });
}

}  // namespace lowlux
