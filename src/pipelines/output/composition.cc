// Nothing of full size is made: the picture goes into the spare image. It is painted two rows at a
// time, frame over frame while these rows are in the cache, and a frame is rebuilt only in the rows
// where it shows.
#include "pipelines/output/composition.h"

#include <deque>
#include <functional>
#include <tuple>
#include <utility>
#include <vector>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "core/fusion/guided_weights.h"
#include "imagelib/filters/guided_filter.h"
#include "pipelines/output/frame_rebuilder.h"

namespace lowlux {
namespace {

constexpr int kEarlyFrameGain = 36;
constexpr float kChromaShiftEps = 1;
// More bands than threads, because bands in which many frames show take much longer.
constexpr int kBands = 4 * kParts;

// What is kept of a frame at work size.
struct Layer {
  int detailGain;
  OwnedPlane<i16> lumaQ4;
  OwnedPlane<i16> uShift, vShift;
  GuideCoefs mask;  // the bottom layer has none
};

int detailGainOf(const Capture& capture, int index) {
  const auto& gains = capture.traits.composition.detailGains;
  const int fromLast = capture.activeCount() - 1 - index;
  return fromLast < std::ssize(gains) ? gains[fromLast] : kEarlyFrameGain;
}

// From a frame's chroma to the fused one, smoothed along the edges of the fused luma.
OwnedPlane<i16> filterChromaDifference(const Capture& capture, ConstPlane<u8> fused,
                                       ConstPlane<u8> own) {
  OwnedPlane<i16> shift = mappedPlane<i16>(capture.memory, std::minus(), fused, own);
  wicken::guidedFilterS16c(
      capture.memory, capture.fusedLuma, shift, shift,
      {.radius = capture.traits.composition.chromaRadius, .eps = kChromaShiftEps, .parts = 1});
  return shift;
}

// Leaves what takeLayers needs.
void releaseStageBuffers(Capture& capture) {
  for (Frame& frame : capture.frames) {
    frame = {.image = frame.image,
             .evComp = frame.evComp,
             .work = std::move(frame.work),
             .maskFit = std::move(frame.maskFit)};
  }
  capture.chromaWeights.reset();
}

std::vector<Layer> takeLayers(Capture& capture) {
  std::vector<Layer> layers(capture.activeCount());
  for (int k = 0; k < capture.activeCount(); ++k) {
    Frame& frame = capture.frames[k];
    layers[k].detailGain = detailGainOf(capture, k);
    layers[k].lumaQ4 = std::move(frame.work.lumaQ4);
    layers[k].mask = std::move(frame.maskFit);
  }
  runParts(capture.activeCount(), [&](int k) {
    const ReducedFrame& own = capture.frames[k].work;
    Layer& layer = layers[k];
    runTogether([&] { layer.uShift = filterChromaDifference(capture, capture.fusedU, own.u); },
                [&] { layer.vShift = filterChromaDifference(capture, capture.fusedV, own.v); });
  });
  for (Frame& frame : capture.frames) frame.work = {};
  return layers;
}

// The spare image; but in the end the picture is scaled into the output, and may not lie there.
// When the output is one of the frames, its pixels can be the spare's: then a frame changes places
// with it.
ImageRecord placeForPicture(Capture& capture) {
  ImageRecord& spare = capture.spareImage();
  if (spare.ppu8Plane[0] == capture.output.ppu8Plane[0]) {
    ImageRecord& frame = capture.frames[0].image;
    std::ignore = wicken::imageCopy(frame, spare);
    std::swap(frame, spare);
  }
  return withSize(spare, sizeOf(capture.output));
}

enum class Cover { kNothing, kPart, kAll };

Cover coverOf(ConstPlane<u8> weights) {
  u8 lowest = kFullWeight;
  u8 highest = 0;
  forEachSample(
      [&](u8 weight) {
        lowest = weight < lowest ? weight : lowest;
        highest = weight > highest ? weight : highest;
      },
      weights);
  if (lowest >= kReplacingWeight) return Cover::kAll;
  return highest == 0 ? Cover::kNothing : Cover::kPart;
}

// One layer on its way down one band. Rows go in pairs, which share a chroma row.
class LayerPainter {
 public:
  LayerPainter(MemoryManager* memory, const ImageRecord& frame, const Layer& layer,
               ConstPlane<i16> fusedLumaQ4)
      : luma_(lumaOf(frame)),
        rebuilder_(memory, {frame, layer.detailGain, layer.lumaQ4, fusedLumaQ4, layer.uShift,
                            layer.vShift}),
        guided_(memory, layer.mask, luma_.width),
        weights_(memory, {luma_.width, 2}) {}

  // Finds and keeps the pair's weights. Not for the bottom layer.
  Cover weigh(int pairY) {
    for (const int i : {0, 1}) {
      guided_.weigh(2 * pairY + i, luma_.row(2 * pairY + i), weights_.row(i));
    }
    return cover_ = coverOf(weights_);
  }

  void paint(int pairY, RowPair dst) { rebuilder_.rebuildFrameLumaChroma(pairY, dst); }

  // By the weights last taken.
  void paintOver(int pairY, RowPair scratch, RowPair picture) {
    if (cover_ == Cover::kNothing) return;
    paint(pairY, scratch);
    for (const int i : {0, 1}) {
      blendLumaRow(scratch.luma[i], weights_.row(i), picture.luma[i], luma_.width);
    }
    blendChromaRow(scratch.chroma, weights_.row(0), picture.chroma, luma_.width);
  }

 private:
  const ConstPlane<u8> luma_;
  FrameRebuilder rebuilder_;
  GuidedWeightRows guided_;
  OwnedPlane<u8> weights_;
  Cover cover_ = Cover::kNothing;
};

void paintBand(Capture& capture, const std::vector<Layer>& layers, ConstPlane<i16> fusedLumaQ4,
               Range pairs) {
  std::deque<LayerPainter> painters;
  for (int k = 0; k < capture.activeCount(); ++k) {
    painters.emplace_back(capture.memory, capture.frames[k].image, layers[k], fusedLumaQ4);
  }
  OwnedPlane<u8> scratchRows(capture.memory, {capture.size.width, 3});
  const RowPair scratch{{scratchRows.row(0), scratchRows.row(1)}, scratchRows.row(2)};
  const Plane<u8> luma = lumaOf(capture.picture);
  const Plane<u8> chroma = chromaOf(capture.picture);
  const int top = capture.activeCount() - 1;

  for (int y = pairs.begin; y < pairs.end; ++y) {
    const RowPair picture{{luma.row(2 * y), luma.row(2 * y + 1)}, chroma.row(y)};
    int bottom = top;
    while (bottom > 0 && painters[bottom].weigh(y) != Cover::kAll) --bottom;
    painters[bottom].paint(y, picture);
    for (int k = bottom + 1; k <= top; ++k) painters[k].paintOver(y, scratch, picture);
  }
}

}  // namespace

void composeOutput(Capture& capture) {
  releaseStageBuffers(capture);
  const std::vector<Layer> layers = takeLayers(capture);
  capture.picture = placeForPicture(capture);
  const OwnedPlane<i16> fusedLumaQ4 = mappedPlane<i16>(
      capture.memory, [](u8 luma) { return luma << 4; }, capture.fusedLuma);
  parallelFor({0, capture.size.height / 2}, kBands,
              [&](Range pairs) { paintBand(capture, layers, fusedLumaQ4, pairs); });
}

}  // namespace lowlux
