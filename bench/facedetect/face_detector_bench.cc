// What pipeline A asks twice in a capture: make a detector, find one face, release it.
#include <cstdlib>

#include "harness.h"
#include "pipelines/faces/face_search.h"
#include "simulation/camera.h"

namespace lowlux::bench {

BENCHMARK(faceDetector) {
  using namespace simulation;
  Scene scene = nightScene(kFullSize.width, kFullSize.height);
  addPerson(scene, passerBy(kFullSize.width, kFullSize.height));
  std::vector<Frame> frames = shootBurst(scene, kUsualEvs, 800);
  std::vector<Frame> copies = frames;
  const Image thumbnail = thumbnailOf(memory(), frames[kFirstBrightestFrame].record());

  const auto search = [&] {
    if (!findFace(memory(), thumbnail.record)) std::abort();
  };
  report(measure("face detector, 500 x 374", search),
         measure("copying the 8 frames", [&] { std::ranges::copy(frames, copies.begin()); }), 3);
}

}  // namespace lowlux::bench
