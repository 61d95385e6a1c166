// The door to the alignment: fill an AlignJob, run one of the two aligners, read the statuses.
// Exhausted memory is thrown as std::bad_alloc.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"
#include "gloaming/align/model.h"
#include "gloaming/records.h"

namespace lowlux::gloaming {

// Results of a run.
inline constexpr Result kAlignCancelled = 6;

// Statuses of a frame, beside kOk; as results of a call, 2 to 4 mean something else. Only the
// first, which neither aligner gives, leaves the frame fit to be merged.
inline constexpr Result kFaceModelReplaced = 0x7003;
inline constexpr Result kMovedFar = 2;
inline constexpr Result kMovedOutOfReach = 3;
inline constexpr Result kImplausibleMotion = 4;

struct AlignJob {
  MemoryManager* memory = nullptr;
  int frameCount = 0;
  int refIndex = 0;
  Plane<const u8> sceneMask;  // 0 or 255, of the frames' size; or empty
  std::optional<GloamingFace> faceBlock;
  int gridStep = 16;
  Size gridSize;                    // in nodes, at least 3 x 3
  int meshSize = 1;                 // cells a side, for the per-frame aligner: 1, 3, 6 or 12
  std::function<bool()> cancelled;  // the batch aligner asks it between its stages
  std::array<Result, kGloamingMaxFrames> frameStatus{};
};

inline AlignJob AlignJobCreate(MemoryManager* memory) {
  AlignJob job;
  job.memory = memory;
  return job;
}
inline void AlignJobSetFrameCount(AlignJob& job, int count) { job.frameCount = count; }
inline void AlignJobSetRefIndex(AlignJob& job, int index) { job.refIndex = index; }
inline void AlignJobSetSceneMask(AlignJob& job, ConstPlane<u8> mask) { job.sceneMask = mask; }
inline void AlignJobSetFaceBlock(AlignJob& job, const GloamingFace& block) {
  job.faceBlock = block;
}
inline void AlignJobSetGridStep(AlignJob& job, int step) { job.gridStep = step; }
inline void AlignJobSetGridSize(AlignJob& job, Size nodes) { job.gridSize = nodes; }
inline void AlignJobSetMeshSize(AlignJob& job, int cells) { job.meshSize = cells; }
inline void AlignJobSetCallback(AlignJob& job, std::function<bool()> cancelled) {
  job.cancelled = std::move(cancelled);
}
inline std::span<const Result> AlignJobGetStatus(const AlignJob& job) {
  return std::span(job.frameStatus).first(job.frameCount);
}

// Node (c, r) holds where the reference's pixel (c, r) * gridStep lies in a frame.
struct PositionGrid {
  Plane<float> x;
  Plane<float> y;
};

// One frame of a job and what the aligner finds out about it.
struct AlignedFrame {
  Plane<const u8> luma;
  PositionGrid grid = {};  // of the job's gridSize; the reference needs none
  Model model = {};        // of the frame as a whole
  // Optional: the luma as QuarterDown reduces it, from a caller who has that already.
  Plane<const u8> quarter = {};
};

// Both take job.frameCount frames of one size. A frame whose status is not usable may keep the
// grid it came with.

// Fits a mesh of models to each frame. One that cannot be followed counts as not having moved.
[[nodiscard]] Result RunPerFrameAligner(AlignJob& job, std::span<AlignedFrame> frames);
// Fits one model to each frame and one to its masked region, and refines that by a dense flow.
[[nodiscard]] Result RunBatchAligner(AlignJob& job, std::span<AlignedFrame> frames);

}  // namespace lowlux::gloaming
