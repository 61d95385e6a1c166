/*
 * Times a two-level threaded denoising of a full-size plane on four threads, beside one copy of
 * the plane. The state is built once and reused, but the image, which is denoised in place, is
 * restored before each run, outside the time.
 */
#include <cstdlib>

#include "gloaming/threaded/driver.h"
#include "harness.h"
#include "threadpool/row_bands.h"

namespace lowlux::bench {

BENCHMARK(threadedDenoise) {
  using namespace gloaming;
  const OwnedPlane<u8> photo = photoPlane(kFullSize);
  OwnedPlane<u8> image(nullptr, kFullSize);
  const OwnedThreadPool pool = ThreadPool_Create(4);
  const LentPool lent(pool.get());
  ThreadedDenoiseState<u8> state(memory(), kFullSize, 2);
  constexpr std::array<LevelBoost, 2> kBoosts{{{16, 40}, {8, 40}}};
  const auto restore = [&] { copyPlane(photo, image); };
  const auto run = [&] {
    if (ThreadedDenoiseRun8(state, image, kBoosts, 10) != kOk) std::abort();
  };
  report(measure("ThreadedDenoiseRun8, two levels", run, restore),
         measure("copying the plane", restore));
}

}  // namespace lowlux::bench
