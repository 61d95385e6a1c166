/*
 * Finds a dense motion field between a reference and a frame by searching patches from coarse to
 * fine. A context needs its preset, then the setup with the reference, whose levels are then only
 * read for each frame. A frame gets a pyramid of as many levels and a list of active patches for
 * each level searched. Every level starts from the model's flow, overlaid with the result of the
 * coarser one, and the flow stays in fixed point until the end.
 */
#include "gloaming/align/dense/dense_flow.h"

#include <cmath>

#include "gloaming/align/types/reductions.h"
#include "gloaming/align/types/scene_labels.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kMaxLevels = 5;

// In the order of DensePreset.
constexpr struct {
  int finestScale, patchStride, descentIterations;
} kPresets[] = {{0, 4, 12}, {2, 4, 16}, {1, 3, 25}};

// The coarsest level is some four patches wide.
int levelCountFor(Size size) {
  // A width of 64 patches gives log2(32) = 5 levels, the coarsest halved four times and so 4
  // patches wide. The loop stops sooner if the shorter side would no longer hold a patch, and a
  // small picture still gets one level.
  const int byWidth = roundTo<int>(std::log2(2.0 * size.width / (4 * kPatchSize)));
  int count = 1;
  while (count < std::min(byWidth, kMaxLevels) &&
         std::min(size.width, size.height) >> count >= kPatchSize) {
    ++count;
  }
  return count;
}

ActivePatches CollectActiveCells(ConstPlane<u8> mask, Size patches) {
  ActivePatches active;
  for (int i = 0; i < patches.height; ++i) {
    for (int j = 0; j < patches.width; ++j) {
      // The mask has one sample per patch, not per pixel, and only the full 255 makes a patch
      // active.
      if (mask.at(j, i) == 255) active.Append({j, i});
    }
  }
  return active;
}

// The active patches of every level that is searched, finest first. The region widens by a patch
// with each halving.
std::vector<ActivePatches> BuildMaskPyramid(const DenseFlowContext& context, MemoryManager* memory,
                                            ConstPlane<u8> region) {
  std::vector<ActivePatches> active;
  OwnedPlane<u8> mask;
  // Starts at the finest level searched, so entry 0 belongs to that level and `region` must come
  // in its patch grid. DenseFlowScales subtracts `finest` from its index for this reason.
  for (const ReferenceLevel& level : std::span(context.levels).subspan(context.finestLevel())) {
    if (!active.empty()) {
      OwnedPlane<u8> halved(memory, level.patches.size());
      MaskHalveOr(region, halved);
      Max3x3InPlace(memory, halved);
      // `region` may still be a view of the old mask, which can be replaced only now that the
      // halved one has been made from it.
      mask = std::move(halved);
      region = mask;
    }
    active.push_back(CollectActiveCells(region, level.patches.size()));
  }
  return active;
}

// The model's flow at the size, and in the pixels, of one level.
OwnedPlane<FixedFlow> InitLevelFlows(MemoryManager* memory, ConstPlane<Point<float>> model,
                                     Size size, int level) {
  // The shift also converts the unit: a motion of 3 pixels at full size is 1.5 pixels at level 1.
  const auto toFixed = [scale = static_cast<float>(kOnePixel >> level)](Point<float> flow) {
    return FixedFlow{truncateTo<i32>(flow.x * scale), truncateTo<i32>(flow.y * scale)};
  };
  if (size == model.size()) return mappedPlane<FixedFlow>(memory, toFixed, model);

  OwnedPlane<FixedFlow> flow(memory, size);
  const float columnRatio = static_cast<float>(model.width) / size.width;
  const float rowRatio = static_cast<float>(model.height) / size.height;
  for (int y = 0; y < size.height; ++y) {
    // Takes the nearest sample up or to the left: with a model 101 wide and a level of 50, column
    // 49 reads column 98.
    const Point<float>* const row = model.row(static_cast<int>(rowRatio * y));
    for (int x = 0; x < size.width; ++x) {
      flow.at(x, y) = toFixed(row[static_cast<int>(columnRatio * x)]);
    }
  }
  return flow;
}

OwnedPlane<FixedFlow> flowAtPatchCorners(MemoryManager* memory, ConstPlane<FixedFlow> flow,
                                         int stride) {
  OwnedPlane<FixedFlow> patches(memory, patchGridOf(flow.size(), stride));
  for (int i = 0; i < patches.height; ++i) {
    for (int j = 0; j < patches.width; ++j) {
      patches.at(j, i) = flow.at(j * stride, i * stride);
    }
  }
  return patches;
}

// Carries a flow to every pixel of the next finer level.
void enlargeFlow(ConstPlane<FixedFlow> coarse, Plane<FixedFlow> fine) {
  for (int y = 0; y < fine.height; ++y) {
    const FixedFlow* const row = coarse.clampedRow(y / 2);
    // A motion spans twice as many pixels on the finer level, hence the doubling. The clamp serves
    // odd sizes: column 100 of 101 would read column 50 of a coarse row that ends at 49.
    for (int x = 0; x < fine.width; ++x) fine.at(x, y) = row[std::min(x / 2, coarse.width - 1)] * 2;
  }
}

OwnedPlane<FixedFlow> DenseFlowScales(const DenseFlowContext& context, MemoryManager* memory,
                                      const AlignMatrixArray& frame,
                                      ConstPlane<Point<float>> modelFlow,
                                      std::span<const ActivePatches> active) {
  const int finest = context.finestLevel();
  OwnedPlane<FixedFlow> flow;
  // Runs down to level 0 even when the search ends at a coarser one, so the result has the frame's
  // full size.
  for (int index = frame.size() - 1; index >= 0; --index) {
    auto finer = InitLevelFlows(memory, modelFlow, frame[index].size(), index);
    // At the usual stride a patch's centre is another's corner, so a search reads only corners.
    const bool readsCorners = index >= finest && context.patchStride == kPatchStride;
    // The coarsest level has only the model to start from. Below the finest searched level nothing
    // is densified any more, so there the flow must be enlarged for every pixel and not just at
    // the corners.
    if (!flow.empty()) (readsCorners ? UpsampleFlowGrid : enlargeFlow)(flow, finer);
    flow = std::move(finer);
    if (index < finest) continue;

    auto patchFlow = flowAtPatchCorners(memory, flow, context.patchStride);
    const FlowLevel level{context.levels[index], frame[index].plane(), flow, patchFlow};
    PatchInverseSearch(level, active[index - finest], context.descentIterations / 2);
    Densify(level, active[index - finest]);
  }
  return flow;
}

OwnedPlane<Point<float>> FixedToFloatFlow(MemoryManager* memory, ConstPlane<FixedFlow> fixed) {
  const auto toFloat = [](FixedFlow flow) {
    return Point<float>{flow.x * (1.f / kOnePixel), flow.y * (1.f / kOnePixel)};
  };
  return mappedPlane<Point<float>>(memory, toFloat, fixed);
}

}  // namespace

void DenseFlowSetPreset(DenseFlowContext& context, DensePreset preset) {
  const auto& [finestScale, patchStride, descentIterations] = kPresets[static_cast<int>(preset)];
  // Replaces the whole context, levels included, so DenseFlowSetup has to follow.
  context = {finestScale, patchStride, descentIterations, {}};
}

void DenseResize(ConstPlane<u8> src, Plane<u8> dst, int factor) {
  assert(factor == 1 || factor == 2);
  if (factor == 2) return HalfDownReplicate(src, dst);
  // At factor 1 the part both planes share is copied and its border repeated into the rest of
  // `dst`. If they share nothing, `dst` stays as it is.
  const Rect common = clippedTo(Rect::of(src.size()), dst.size());
  if (!common.empty()) padPlane(src.crop(common), dst, {}, Border::kRepeat);
}

Result DenseFlowSetup(DenseFlowContext& context, MemoryManager* memory, ConstPlane<u8> reference) {
  if (std::min(reference.width, reference.height) < kPatchSize) return kInvalidArgument;
  // Drops the levels of an earlier reference, which would otherwise stay in front of the new ones.
  DenseFlowRelease(context);
  const auto addLevel = [&](ConstPlane<u8> source, int factor) {
    OwnedPlane<u8> image(memory, {source.width / factor, source.height / factor});
    DenseResize(source, image, factor);
    context.levels.push_back(prepareReferenceLevel(memory, std::move(image), context.patchStride));
  };
  addLevel(reference, 1);
  while (std::ssize(context.levels) < levelCountFor(reference.size())) {
    addLevel(context.levels.back().image, 2);
  }
  return kOk;
}

AlignMatrixArray DenseFramePyramid(const DenseFlowContext& context, MemoryManager* memory,
                                   ConstPlane<u8> frame) {
  constexpr Size kMargin{kFrameMargin, kFrameMargin};
  AlignMatrixArray pyramid{copyWithMargin(memory, frame, kMargin, Border::kRepeat)};
  for (int index = 1; index < std::ssize(context.levels); ++index) {
    // The sizes come from the reference's levels, so both pyramids match level by level. This
    // relies on a frame of the reference's size, which DenseFlowFrame asserts.
    const auto level = createWithMargin(memory, context.levels[index].image.size(), kMargin);
    DenseResize(pyramid[index - 1].plane(), level.plane(), 2);
    // The margin repeats the level's edge pixels, so it can be filled only after the resize.
    fillMargin(level, Border::kRepeat);
    pyramid.Append(level.readOnly());
  }
  return pyramid;
}

void MaskHalveOr(ConstPlane<u8> src, Plane<u8> dst) {
  for (int y = 0; y < dst.height; ++y) {
    for (int x = 0; x < dst.width; ++x) {
      // Neighbouring cells look at overlapping squares: source column 3 reaches both column 1 and
      // column 2, so a region does not shrink away when halved.
      const Rect around = clippedTo(squareAround({2 * x, 2 * y}, 1), src.size());
      u8 any = 0;
      forEachSample([&](u8 value) { any |= value; }, src.crop(around));
      // CollectActiveCells accepts nothing but 255, so any other nonzero value is raised to it.
      dst.at(x, y) = any ? 255 : 0;
    }
  }
}

// Writes the patch corners and closes the far edges; other pixels keep what `fine` held, which for
// DenseFlowScales is the model's flow. `fine` must be at least twice as wide as `coarse`, or a
// corner would fall outside its row.
void UpsampleFlowGrid(ConstPlane<FixedFlow> coarse, Plane<FixedFlow> fine) {
  int y = 0;
  for (; y / 2 < coarse.height && y < fine.height; y += kPatchStride) {
    FixedFlow* const row = fine.row(y);
    int x = 0;
    for (; x / 2 < coarse.width; x += kPatchStride) row[x] = coarse.at(x / 2, y / 2) * 2;
    // The last column need not be a corner, so it repeats the last corner written.
    row[fine.width - 1] = row[x - kPatchStride];
  }
  // With a height of four strides the corner rows start at 0, 1, 2 and 3 strides, and the last row
  // takes its flow from the one at 3.
  if (y == fine.height) std::copy_n(fine.row(y - kPatchStride), fine.width, fine.row(y - 1));
}

OwnedPlane<Point<float>> DenseFlowFrame(const DenseFlowContext& context, MemoryManager* memory,
                                        ConstPlane<u8> frame, ConstPlane<Point<float>> modelFlow,
                                        ConstPlane<u8> region) {
  assert(frame.size() == context.levels.front().image.size() && modelFlow.size() == frame.size());
  const auto flow = DenseFlowScales(context, memory, DenseFramePyramid(context, memory, frame),
                                    modelFlow, BuildMaskPyramid(context, memory, region));
  return FixedToFloatFlow(memory, flow);
}

}  // namespace lowlux::gloaming::align
