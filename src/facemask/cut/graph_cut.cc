/*
 * Parts the pixels of a crop into face and background by a minimum cut, with the face as the
 * source. Both entries make a pixel graph, tie its nodes to the two terminals by colour, link
 * neighbours and then cut; the cut must come last, as it uses up the capacities. The refinement
 * gives every pixel a node and learns its colour model from the mask that it then overwrites. The
 * band gives nodes to undecided pixels only and is handed its two colour models.
 */
#include "facemask/cut/graph_cut.h"

#include "facemask/colour/colour_stats.h"
#include "facemask/cut/flow_graph.h"
#include "facemask/raster/measures.h"

namespace lowlux::facemask {
namespace {

constexpr i64 kUnit = 65536;  // of capacity

// What it costs to part two neighbours that look the same.
struct Cohesion {
  i64 ofTriples;
  i64 ofLuma;
};
constexpr Cohesion kRefineCohesion{2250 * kUnit, 450 * kUnit};
constexpr Cohesion kBandCohesion{150 * kUnit, 50 * kUnit};

// What it costs, in whole units, to cut a pixel off from either side.
struct Ties {
  i64 toFace;
  i64 toBackground;
};

// -ln(part / whole), to the nearest.
i64 surprise(i64 part, float lnOfWhole) {
  // Stands in for the infinite surprise of a part of 0. A part of 1 in 1000 costs about 6.9, so 7.
  // The part must not exceed the whole, because nearest() takes no negative values.
  constexpr i64 kOfUnseenColour = 15;
  return part == 0 ? kOfUnseenColour : nearest(lnOfWhole - MaskLnInt(part));
}

// A flow graph with a node for some of a crop's pixels.
class PixelGraph {
 public:
  template <typename HasNode>
  PixelGraph(MemoryManager* memory, const MaskImage& crop, i64 nodeRoom, i64 arcRoom,
             HasNode hasNode)
      : crop_(crop), nodes_(memory, crop.size) {
    graph_.FlowGraphInit(memory, nodeRoom, arcRoom);
    forEachPixel(crop.size, [&](MaskPoint pixel) {
      at(nodes_, pixel) = hasNode(pixel) ? graph_.FlowGraphAddNode() : FlowGraph::kNone;
    });
  }

  template <typename TiesOf>
  void tieToTerminals(TiesOf tiesOf) {
    forEachColour(crop_, [&](MaskPoint pixel, Colour colour) {
      if (at(nodes_, pixel) == FlowGraph::kNone) return;
      const Ties ties = tiesOf(pixel, colour);
      // The tie to the face is the source's capacity: it is paid when the pixel ends up as
      // background, and the other way round.
      graph_.FlowGraphAddTerminalWeights(at(nodes_, pixel), ties.toFace * kUnit,
                                         ties.toBackground * kUnit);
    });
  }

  // Links each pixel of `linked` to the one below, then to the one on its right.
  void linkNeighbours(Cohesion cohesion, Size linked) {
    const Components in = crop_.components();
    const bool triples = hasTriples(crop_.format);
    const auto link = [&](MaskPoint a, MaskPoint b) {
      // Only the crop's edge needs a test. A neighbour without a node is passed on as kNone, and
      // the graph ignores such an edge.
      if (!contains(Rect::of(crop_.size), b)) return;
      const i64 capacity =
          triples ? cohesion.ofTriples / (squaredDistance(in.colour(a), in.colour(b)) + 1)
                  : cohesion.ofLuma / (square(in.sample(0, a) - in.sample(0, b)) + 1);
      // Equal capacities make a border cost the same whichever side is the face. Equal colours get
      // the full cohesion, a squared distance of 9 a tenth of it.
      graph_.FlowGraphAddEdge(at(nodes_, a), at(nodes_, b), capacity, capacity);
    };
    forEachPixel(linked, [&](MaskPoint pixel) {
      // The order of these two links sets the order of each node's arcs, so swapping them can move
      // a cut that ties.
      link(pixel, {pixel.x, pixel.y + 1});
      link(pixel, {pixel.x + 1, pixel.y});
    });
  }

  // Pixels without a node are face where the trimap says so.
  FaceMaskStatus cut(ConstMask trimap, MaskPlaneView mask) {
    // On failure the mask has not been touched.
    if (const auto status = graph_.FlowGraphMaxFlow()) return status;
    const auto side = [this](i32 node, u8 given) {
      const bool isFace = node == FlowGraph::kNone ? given == kFace : !graph_.isOnSinkSide(node);
      return isFace ? kFace : 0;
    };
    mapSamples(mask, side, nodes_.view(), trimap);
    return FaceMaskOk;
  }

 private:
  // Kept by reference, so the crop must outlive the graph.
  const MaskImage& crop_;
  OwnedPlane<i32> nodes_;
  FlowGraph graph_;
};

// Pixels of the last row and column then start no links. They are still reached from above or from
// the left, except the corner, which gets none: in a 4 x 3 crop 6 pixels start 12 links.
Size withoutLastLines(Size size) { return {size.width - 1, size.height - 1}; }

// Judges a colour by its distance from the mean of the certain skin, and by its share of the
// weighted samples.
class SkinModel {
 public:
  SkinModel(const MaskColourMoments& moments, const MaskColourBins& samples, i64 sampleTie)
      : mean_(moments.mean),
        samples_(samples),
        lnOfLevel_(MaskLnInt(samples.level)),
        tiePerSample_(samples.level > 0 ? (sampleTie << kTieBits) / samples.level : 0) {
    // The inverse of the variance in fixed point, with 1 added so that a channel without spread
    // doesn't divide by zero. A variance of 15 gives 4096, and a squared deviation of 64 then adds
    // 4 to the distance.
    for (int c = 0; c < 3; ++c) precision_[c] = kUnit / (moments.variance[c] + 1);
  }

  Ties tiesOf(Colour colour) const {
    const ChannelValues deviations = squaredDeviations(colour, mean_);
    i64 distance = 0;
    for (int c = 0; c < 3; ++c) distance += precision_[c] * deviations[c];
    distance /= kUnit;
    const i64 samples = samples_[colour];
    // Both sums are cut to whole units only at the end. A distance of 4 and a bin of 32 at a level
    // of 64, with a sample tie of 10, give 10 / 5 + 5 = 7 to the face. The background gets (4 / 2
    // + 4 * 1) / 5, so 1.
    return {
        .toFace = ((kMeanTie << kTieBits) / (distance + 1) + samples * tiePerSample_) >> kTieBits,
        .toBackground =
            (distance / 2 * kOneFifth + surprise(samples, lnOfLevel_) * 4 * kOneFifth) / kUnit};
  }

 private:
  static constexpr int kTieBits = 24;
  static constexpr i64 kMeanTie = 10;
  static constexpr i64 kOneFifth = kUnit / 5;

  ChannelValues mean_;
  ChannelValues precision_;
  // Kept by reference too: the samples must outlive the model.
  const MaskColourBins& samples_;
  float lnOfLevel_;
  i64 tiePerSample_;
};

}  // namespace

FaceMaskStatus MaskGraphCutRefine(MemoryManager* memory, const MaskImage& crop,
                                  ConstPlane<i32> distances, MaskPlaneView mask) {
  constexpr i64 kSpareNodes = 10;
  constexpr i64 kCertainSkinTie = 100;
  constexpr i64 kUnweightedTie = 50;
  constexpr i64 kSampleTieOfTriples = 10;
  constexpr i64 kSampleTieOfPairs = 20;
  if (!crop.planes[0] || !distances.data || !mask.data) return FaceMaskErrNull;
  if (!isPacked(crop.format)) return FaceMaskErrFormat;
  if (crop.format == MaskFormat::kYuv444) return FaceMaskErrBadValue;
  const bool triples = hasTriples(crop.format);

  const BinCounts bins = triples ? BinCounts{16, 16, 16} : BinCounts{8, 32, 32};
  const MaskColourBins samples = weightedColours(memory, crop, mask, bins);
  // Triples can go on without samples. The tie per sample is 0 then, and only the nearness to the
  // mean speaks for the face.
  if (!triples && samples.level == 0) return FaceMaskErrZeroScale;
  MaskColourMoments moments;
  MaskColourStats(crop, mask, moments);
  const SkinModel model(moments, samples, triples ? kSampleTieOfTriples : kSampleTieOfPairs);

  const i64 pixels = crop.size.area();
  // Tested before the graph takes its memory. With the spare nodes, a crop may have up to 81910
  // pixels.
  if (pixels + kSpareNodes > FlowGraph::kMaxNodes) return FaceMaskErrGraphTooLarge;
  // Two links for each pixel at two arcs each make 4 arcs.
  PixelGraph graph(memory, crop, pixels + kSpareNodes, 4 * pixels, [](MaskPoint) { return true; });
  graph.tieToTerminals([&](MaskPoint pixel, Colour colour) {
    Ties ties = model.tiesOf(colour);
    if (at(mask, pixel) == kFace) ties.toFace += kCertainSkinTie;
    if (!triples) ties.toBackground += 2 * i64{std::max(at(distances, pixel), 0)};
    // Must follow the other terms, as it drops the tie to the face and adds to that to the
    // background. Such a pixel can become face only through its neighbours.
    if (triples && at(mask, pixel) == 0) ties = {0, ties.toBackground + kUnweightedTie};
    return ties;
  });
  graph.linkNeighbours(kRefineCohesion, triples ? crop.size : withoutLastLines(crop.size));
  // The mask can serve as the trimap because every pixel has a node, so its old values never
  // decide a side.
  return graph.cut(mask, mask);
}

FaceMaskStatus MaskGraphCutBand(MemoryManager* memory, const MaskImage& crop, ConstMask trimap,
                                const MaskColourHistogramPairSet& model, MaskPlaneView mask) {
  constexpr i64 kSpare = 50;
  if (!crop.planes[0] || !trimap.data || !mask.data) return FaceMaskErrNull;
  if (!isPacked(crop.format)) return FaceMaskErrFormat;
  if (!model.a.table.data() || !model.b.table.data()) return FaceMaskErrNull;
  // Only undecided pixels take up room. When they are too many, the cut reports it and the mask
  // stays as it was.
  const i64 pixels = MaskRasterGreyHistogram(trimap)[kUndecided];
  PixelGraph graph(memory, crop, pixels + kSpare, 4 * pixels + kSpare,
                   [=](MaskPoint pixel) { return at(trimap, pixel) == kUndecided; });
  const float lnOfFace = MaskLnInt(model.a.level), lnOfBackground = MaskLnInt(model.b.level);
  graph.tieToTerminals([&](MaskPoint, Colour colour) {
    // The models are crossed: being background costs the surprise of the colour among the
    // background's. A colour that is half of model a and unseen in b gets 15 to the face and 1 to
    // the background.
    return Ties{surprise(model.b[colour], lnOfBackground), surprise(model.a[colour], lnOfFace)};
  });
  // Links to decided pixels are dropped for want of a node, so these exert no pull on the band
  // beside them.
  graph.linkNeighbours(kBandCohesion, withoutLastLines(crop.size));
  return graph.cut(trimap, mask);
}

}  // namespace lowlux::facemask
