#pragma once

#include <vector>

#include "pipelines/capture.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::test {

// A capture before its first stage, on grey frames with these EVs. A test paints the frames or
// fills in what the earlier stages would have left, and runs one stage.
struct TestCapture {
  static constexpr Size kSmallestFrame{1280, 720};

  TestCapture(const PipelineTraits& traits, const std::vector<float>& evs,
              const CoreParams& params = {}, Size size = kSmallestFrame, PixelFormat format = kNv21,
              ListType type = ListType::kBurst)
      : capture(&memory, traits, makeFrames(evs, size, format, type), makeImage(size, format),
                params) {}

  TestMemory memory;
  std::vector<Image> images;
  Capture capture;

 private:
  ImageRecord makeImage(Size size, PixelFormat format) {
    Image& image = images.emplace_back(*wicken::imageCreate(nullptr, size, format));
    std::ranges::fill(image.pixels, 128);
    return image.record;
  }

  FrameList makeFrames(const std::vector<float>& evs, Size size, PixelFormat format,
                       ListType type) {
    FrameList list{.type = type};
    for (const float ev : evs) {
      list.frames[list.count] = makeImage(size, format);
      list.evComp[list.count++] = ev;
    }
    return list;
  }
};

}  // namespace lowlux::test
