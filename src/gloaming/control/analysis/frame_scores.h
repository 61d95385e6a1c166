// How sharp the frames are, and which of them becomes the reference.
#pragma once

#include <span>

#include "gloaming/control/burst.h"

namespace lowlux::gloaming {

// The sum of the strongest 5 % of the gradients of a quarter-size thumbnail of the frame's middle,
// at most 2560 x 1920 pixels. Both depths score in 8-bit units.
int ScoreFrameSharpness8(MemoryManager* memory, ConstPlane<u8> luma);
int ScoreFrameSharpness10(MemoryManager* memory, ConstPlane<u16> luma);

void ScoreFrameRange(MemoryManager* memory, GloamingFrameList frames, Range range,
                     std::span<int> scores);

// Scores all frames and returns the first of the sharpest: among those flagged as references, or
// with none flagged, among those in use.
int AnalyzeInputFrames(MemoryManager* memory, GloamingFrameList frames, std::span<const bool> inUse,
                       std::span<const bool> refFlags, std::span<int> scores);

}  // namespace lowlux::gloaming
