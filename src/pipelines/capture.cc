#include "pipelines/capture.h"

#include <algorithm>

namespace lowlux {

Capture::Capture(MemoryManager* pool, const PipelineTraits& pipeline, const FrameList& list,
                 const ImageRecord& outputImage, const CoreParams& tuning, const FaceList& faces)
    : memory(pool),
      traits(pipeline),
      params(tuning),
      faceList(faces),
      listType(list.type),
      output(outputImage),
      size{roundDown(output.i32Width, 2 * kDownscaleFactor),
           roundDown(output.i32Height, kDownscaleFactor)},
      cropRect(Rect::of(size)) {
  frames.reserve(list.count);
  for (int i = 0; i < list.count; ++i) {
    const float ev = list.evComp[i];
    frames.insert(std::ranges::upper_bound(frames, ev, {}, &Frame::evComp),
                  Frame{.image = withSize(list.frames[i], size), .evComp = ev});
  }
  const auto brightest = std::ranges::max_element(frames, {}, &Frame::evComp);
  refIndex = static_cast<int>(brightest - frames.begin());
}

}  // namespace lowlux
