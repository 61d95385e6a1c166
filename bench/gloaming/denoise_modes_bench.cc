// The denoising engine's modes on its four threads, beside copying a burst of 8 frames once.
#include <vector>

#include "gloaming/denoise/modes/chroma_guided.h"
#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/denoise/modes/learned_filter.h"
#include "gloaming/denoise/modes/pyramid_denoise.h"
#include "harness.h"
#include "threadpool/row_bands.h"

namespace lowlux::bench {

BENCHMARK(denoiseModes) {
  using namespace gloaming;
  // One plane with the rows of both the luma and the interleaved chroma, which are half as many.
  const OwnedPlane<u8> photo = photoPlane({kFullSize.width, kFullSize.height * 3 / 2});
  std::vector<OwnedPlane<u8>> shots;
  std::vector<OwnedPlane<u8>> frames;
  for (int i = 0; i < 8; ++i) {
    shots.push_back(clonePlane(nullptr, photo));
    frames.push_back(clonePlane(nullptr, photo));
  }
  const Timing copy = measure("copying the 8 frames", [&] {
    for (std::size_t i = 0; i < frames.size(); ++i) copyPlane(shots[i], frames[i]);
  });

  const OwnedThreadPool threads = ThreadPool_Create(4);
  const LentPool lent(threads.get());
  // The modes work on the first frame of the burst. `image` describes its memory as NV21, with the
  // chroma starting after the last luma row, and `luma` is a view of the same pixels.
  const Plane<u8> pixels = frames[0];
  ImageRecord image{kNv21,
                    kFullSize.width,
                    kFullSize.height,
                    {pixels.data, pixels.row(kFullSize.height)},
                    {pixels.pitch, pixels.pitch}};
  const Plane<u8> luma = lumaOf(image);
  // A view of the untouched photo, so the learned filter reads from one plane and writes to
  // another. The other modes get the same image as input and output.
  const ConstPlane<u8> noisy = photo.rows({0, kFullSize.height});
  const auto time = [&](const char* name, double goal, const std::function<void()>& run) {
    // Since the modes overwrite their image, it is restored before each run, outside the time.
    // Without this a run would start from denoised pixels.
    report(measure(name, run, [&] { copyPlane(photo, pixels); }), copy, goal);
  };

  // Fetched once, so the time of the filter leaves this out.
  const LearnedWeightSet weights = learnedWeightSet(1);
  const float strengths[] = {0, 20, 10, 5};
  const LevelBoost boosts[] = {{20, 20}, {10, 20}};
  time("LearnedDetailFilter", 4, [&] { LearnedDetailFilter(memory(), noisy, luma, weights); });
  time("PyramidDenoiseWeighted", 1.5,
       [&] { (void)PyramidDenoiseWeighted(memory(), luma, luma, {}, 1, strengths); });
  time("ChromaDenoiseGuided", 1.5,
       [&] { (void)ChromaDenoiseGuided(memory(), image, image, 15, 10); });
  time("PyramidDetailBoost", 4,
       [&] { (void)PyramidDetailBoost(memory(), luma, boosts, 50, DetailPath::kRange); });
}

}  // namespace lowlux::bench
