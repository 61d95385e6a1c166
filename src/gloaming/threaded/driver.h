// Multi-scale sharpening that stands beside the engine; the post-process does not use it. This is
// its main entry, which adds to a picture the detail of each level of its pyramid. detail_stage.h
// does so at one scale, and directional_detail.h only finds the detail.
#pragma once

#include <array>
#include <span>

#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/denoise/resample/levels.h"
#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// The planes for pictures of one size. They serve one call at a time and keep what it left.
template <typename T>
struct ThreadedDenoiseState {
  struct Level {
    OwnedPlane<T> picture;    // not for level 0, which is the caller's
    OwnedPlane<u8> detail;    // 128 stands for none
    OwnedPlane<u8> enlarged;  // a coarser level's detail on its way up
    OwnedLinePlanes lines;    // the weights also lend their bytes to the edge mask
  };

  // A level count outside 1 to kMaxLevels leaves it without planes. Throws std::bad_alloc.
  ThreadedDenoiseState(MemoryManager* manager, Size size, int count);

  MemoryManager* memory;
  int levelCount;
  std::array<Level, kMaxLevels> levels;
};

// Gives the planes back before the state ends.
template <typename T>
void ThreadedDenoiseStateFreePlanes(ThreadedDenoiseState<T>& state) {
  state.levels = {};
}
template <typename T>
void ThreadedDenoiseStateRelease(ThreadedDenoiseState<T>& state) {
  ThreadedDenoiseStateFreePlanes(state);
}

// `boosts` has an entry for each level; those with a gain below 1 are left out. With a positive
// strength the detail is denoised first. At 0 it is added along edges only, which takes two levels;
// below 0 under the mask that the bytes of level 0's weights hold. kInvalidArgument for a state
// that does not fit the picture, or has an empty level.
template <typename T>
[[nodiscard]] Result ThreadedDenoiseRun(ThreadedDenoiseState<T>& state, Plane<T> image,
                                        std::span<const LevelBoost> boosts, int strength);
inline constexpr auto& ThreadedDenoiseRun8 = ThreadedDenoiseRun<u8>;
inline constexpr auto& ThreadedDenoiseRun10 = ThreadedDenoiseRun<u16>;

}  // namespace lowlux::gloaming
