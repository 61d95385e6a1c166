/*
 * Turns the caller's burst into the list used inside, finds its normal exposure and refuses
 * unsuitable bursts. frameListOf() limits the count and fills in EVs when all are 0; checkBurst()
 * works on such a list and returns the first refusal. normalExposureOf() reads the caller's own
 * EVs, under the same limit.
 */
#include "api/burst.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "api/formats.h"
#include "base/image.h"
#include "base/log.h"

namespace lowlux {
namespace {

constexpr float kDefaultEvs[kMaxFrames] = {-18, -12, -6, 0, 6, 6, 6, 6, 6, 6,
                                           6,   6,   6,  6, 6, 6, 6, 6, 6, 6};
// The index of the 0 in kDefaultEvs; the two must change together.
constexpr int kDefaultNormalExposure = 3;

// NaN compares false, so it counts as a given EV and reaches the check in checkBurst().
bool isNormalExposure(float ev) { return std::abs(ev) <= 1e-8; }

int countOf(const InputFrameList& frames) {
  return std::clamp(frames.mInputFrameNum, 0, kMaxFrames);
}

// `name` is what the log calls it.
Result checkImage(const ImageRecord& image, const char* name) {
  const auto [lumaPitch, chromaPitch] = std::pair(image.i32Pitch[0], image.i32Pitch[1]);
  if (!isSemiPlanar420(image.u32Format)) {
    return refuse(kInvalidArgument, "%s has format 0x%x, neither NV12 nor NV21", name,
                  image.u32Format);
  }
  if (!hasAllPlanes(image)) return refuse(kInvalidArgument, "%s lacks a plane", name);
  // A chroma row holds width / 2 pairs of two bytes, so the width is the least pitch for both
  // planes.
  if (GetImageDataSize(image) < 1 ||
      image.i32Width > std::min({kLongestSide, lumaPitch, chromaPitch})) {
    return refuse(kInvalidArgument, "%s is %d x %d with pitches of %d and %d", name, image.i32Width,
                  image.i32Height, lumaPitch, chromaPitch);
  }
  return kOk;
}

Result checkThatNoneSharePlanes(const FrameList& list) {
  std::array<const u8*, 2 * kMaxFrames> planes;
  for (int i = 0; i < 2 * list.count; ++i) {
    planes[i] = list.frames[i / 2].ppu8Plane[i % 2];
    // Searches only the planes before this one and gives i when none matches. Each frame has two
    // entries: if plane 5 equals plane 2, frames 1 and 2 clash.
    const auto same = std::find(planes.begin(), planes.begin() + i, planes[i]) - planes.begin();
    if (same < i) {
      return refuse(kInvalidArgument, "frames %d and %d share a plane", int(same) / 2, i / 2);
    }
  }
  return kOk;
}

}  // namespace

FrameList frameListOf(const InputFrameList& frames) {
  FrameList list{.type = ListType::kBurst, .count = countOf(frames)};
  // Also false for an empty list, where nothing is copied.
  const bool hasEvs =
      !std::all_of(frames.fEvCompVal, frames.fEvCompVal + list.count, isNormalExposure);
  std::copy_n(frames.frames, list.count, list.frames.begin());
  std::copy_n(hasEvs ? frames.fEvCompVal : kDefaultEvs, list.count, list.evComp.begin());
  return list;
}

int normalExposureOf(const InputFrameList& frames) {
  // Goes backwards, so the last of several wins: EVs of -6, 0, 0, 6 give 2.
  for (int i = countOf(frames) - 1; i >= 0; --i) {
    if (isNormalExposure(frames.fEvCompVal[i])) return i;
  }
  return kDefaultNormalExposure;
}

Result checkBurst(const FrameList& list, const ImageRecord& output) {
  // The output comes first, because each frame is then compared with its format and size.
  if (const Result refusal = checkImage(output, "the output")) return refusal;
  for (int i = 0; i < list.count; ++i) {
    const ImageRecord& frame = list.frames[i];
    const std::string name = "frame " + std::to_string(i);
    if (const Result refusal = checkImage(frame, name.c_str())) return refusal;
    if (frame.u32Format != output.u32Format || sizeOf(frame) != sizeOf(output)) {
      return refuse(kInvalidArgument,
                    "frame %d is %d x %d in format 0x%x, the output %d x %d in 0x%x", i,
                    frame.i32Width, frame.i32Height, frame.u32Format, output.i32Width,
                    output.i32Height, output.u32Format);
    }
    if (!std::isfinite(list.evComp[i])) {
      return refuse(kInvalidArgument, "frame %d has EV %g", i, list.evComp[i]);
    }
  }
  return checkThatNoneSharePlanes(list);
}

}  // namespace lowlux
