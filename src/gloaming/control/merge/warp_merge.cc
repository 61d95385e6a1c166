/*
 * Merges a burst into one picture, cell by cell of the motion grid. WarpMerge shares the rows of
 * cells among bands, and each band runs WarpMergeRows with a CellMerger of its own, so no sums are
 * shared. For a cell the merger starts the sums from the reference, adds every other frame that
 * has weight there, and then multiplies by the reciprocal of the summed weights. Output is written
 * only after all the frames of a cell are summed, which is why it may overwrite the reference.
 */
#include "gloaming/control/merge/warp_merge.h"

#include <array>

#include "gloaming/control/merge/warp_sampling.h"
#include "gloaming/control/params.h"
#include "gloaming/denoise/sample_depth.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {
namespace {

constexpr int kBands = 16;
constexpr int kSide = kGridStep;  // of the largest cell, which alone is fetched as quadrants
constexpr int kBlock = 4;         // pixels along the side of a block of one weight
constexpr int kBlocks = kSide / kBlock;
constexpr u16 kFullWeight = 255;
constexpr u16 kLeastWeight = 63;

constexpr int kReciprocalBits = 20;
// Starts at 255 because the reference alone contributes that much. The largest entry, 1048576 /
// 255 = 4112, fits u16, while those of very small sums would not; they stay 0.
constexpr auto kReciprocals = [] {
  std::array<u16, kFullWeight * kGloamingMaxFrames + 1> table{};
  for (std::size_t sum = kFullWeight; sum < table.size(); ++sum) {
    table[sum] = static_cast<u16>((1 << kReciprocalBits) / sum);
  }
  return table;
}();

// 8-bit luma is sampled and summed with two bits of fraction.
template <typename T>
constexpr int kLumaFractionBits = sizeof(T) == 1 ? 2 : 0;

template <typename T>
constexpr int kSamplesPerLine = kMemoryAlignment / sizeof(T);

// Rows of a cell's width, on the stack.
template <typename T, int kRows>
struct CellRows {
  // Has the full width of a cell even if the cell is cut off or the grid is finer; the surplus
  // columns are computed but not written out.
  alignas(32) T rows[kRows][kSide] = {};

  Plane<T> plane(Size size = {kSide, kRows}) { return {rows[0], size.width, size.height, kSide}; }
};

// A value for each block of a cell.
using BlockValues = std::array<std::array<u16, kBlocks>, kBlocks>;

// The same for each column of each strip of blocks, so that loops along a row need no look-up.
CellRows<u16, kBlocks> spreadOverColumns(const BlockValues& values) {
  CellRows<u16, kBlocks> spread;
  for (int strip = 0; strip < kBlocks; ++strip) {
    for (int block = 0; block < kBlocks; ++block) {
      std::fill_n(spread.rows[strip] + block * kBlock, kBlock, values[strip][block]);
    }
  }
  return spread;
}

// mapRow for a row of a cell. Where Clang does not know the width, it leaves so short a row scalar.
template <typename T>
void mapCellRow(T* dst, int width, auto formula, const auto*... sources) {
  if (width != kSide) return mapRow(dst, width, formula, sources...);
  // The constant width allows a vector loop, and the local row cannot overlap a source.
  T row[kSide];
#pragma GCC unroll 1
  for (int x = 0; x < kSide; ++x) row[x] = static_cast<T>(formula(sources[x]...));
  std::copy_n(row, kSide, dst);
}

// The weighted sums of one plane of a cell: 16 rows of luma or 8 of chroma.
template <int kRows>
class CellSums {
 public:
  // Overwrites the sums, so nothing has to be cleared between cells.
  template <typename T>
  void start(Plane<T> reference, u32 weight) {
    const auto weighted = [weight](u32 sample) { return weight * sample; };
    for (int y = 0; y < reference.height; ++y) {
      mapCellRow(sums_.rows[y], reference.width, weighted, reference.row(y));
    }
  }

  template <typename Sample>
  void add(const CellRows<Sample, kRows>& samples, const CellRows<u16, kBlocks>& weights) {
    // Covers the full cell even at the frame's edge. What gathers in the surplus rows and columns
    // is never read by writeMeans(), and u32 sums merely wrap there.
    for (int y = 0; y < kRows; ++y) {
      const u16* weight = weights.rows[y / kRowsPerBlock];
#pragma GCC unroll 1  // unrolled, a row is no longer seen as one vector
      for (int x = 0; x < kSide; ++x) sums_.rows[y][x] += u32{weight[x]} * u16{samples.rows[y][x]};
    }
  }

  template <int kShift, typename T>
  void writeMeans(const CellRows<u16, kBlocks>& reciprocals, Plane<T> output) const {
    // For 8-bit luma, a reference of 100 and a frame of 110 at weight 255 sum to 1020 * 100 + 255
    // * 440 = 214200. Times 2056, the reciprocal of 510, plus half, and shifted by 22, that gives
    // 105. The product fits u32, since a mean of at most 1020 times 2^20 stays below 2^31.
    const auto mean = [](u32 sum, u32 reciprocal) {
      return std::min<u32>((sum * reciprocal + (1 << (kShift - 1))) >> kShift, Depth<T>::kTop);
    };
    for (int y = 0; y < output.height; ++y) {
      mapCellRow(output.row(y), output.width, mean, sums_.rows[y],
                 reciprocals.rows[y / kRowsPerBlock]);
    }
  }

 private:
  // 4 for luma and 2 for chroma. Columns need no such change, because a chroma pair spans the same
  // two columns as its two pixels.
  static constexpr int kRowsPerBlock = kRows / kBlocks;

  CellRows<u32, kRows> sums_;
};

template <typename T>
struct FramePlanes {
  FramePlanes() = default;
  explicit FramePlanes(ImageRecord image)
      : luma(planeOf<T>(image, 0)), chroma(planeOf<T>(image, 1)) {}

  // A cell reads more rows at once than the processor can follow by itself.
  void prefetchRightOf(Point<int> corner) const {
    // Interleaved chroma has the width of luma in samples, so the same x serves both planes.
    // Corners may lie outside the frame, hence the clamping here and in the rows.
    const int x = std::clamp(corner.x + 2 * kSamplesPerLine<T>, 0, luma.width - 1);
    for (int y = 0; y <= kSide; ++y) __builtin_prefetch(luma.clampedRow(corner.y + y) + x);
    for (int y = 0; y <= kSide / 2; ++y)
      __builtin_prefetch(chroma.clampedRow(corner.y / 2 + y) + x);
  }

  Plane<T> luma;
  Plane<T> chroma;
};

// Only rows are halved, as a row of interleaved chroma has as many samples as one of luma.
constexpr Rect chromaRectOf(const Rect& cell) {
  return {cell.left, cell.top / 2, cell.right, cell.bottom / 2};
}

// The pixels between four nodes of the grid, cut off at the frame's edges.
struct Cell {
  Point<int> node;  // the top left one
  int step;
  Rect pixels;
};

// One cell of one frame, moved onto the reference.
template <typename T>
class WarpedCell {
 public:
  // Replaces the previous content of `luma` and `chroma`. The quadrant path needs a cell of full
  // size that lands well inside the frame; all others get a position for each pixel.
  void fetch(const FramePlanes<T>& frame, const MotionGrid& grid, const Cell& cell) {
    x_ = cornersOf(grid.x, cell.node.x, cell.node.y);
    y_ = cornersOf(grid.y, cell.node.x, cell.node.y);
    if (cell.pixels.size() == Size{kSide, kSide} && liesWellInside(frame.luma.size())) {
      fetchQuadrants(frame);
    } else {
      fetchPixels(frame, cell.step, cell.pixels.size());
    }
  }

  // Wider than the samples, to hold the two bits of fraction of 8-bit luma.
  CellRows<u16, kSide> luma;
  CellRows<T, kSide / 2> chroma;

 private:
  // Divides by kSide and not by the step, so it holds only for cells of full size, where the two
  // are equal.
  Point<i32> positionOf(int x, int y) const {
    return {positionInCell(x_, x, y, kSide), positionInCell(y_, x, y, kSide)};
  }

  // Whether the corners lie so far inside the frame that every quadrant is in it, however the cell
  // is turned or folded.
  bool liesWellInside(Size frame) const {
    // In a frame 4000 wide, whole columns 11 to 3989 pass. The accepted positions form a
    // rectangle, so whatever lies between four accepted corners is accepted too.
    constexpr int kBefore = 11, kAfter = 10, kLast = kSide - 1;
    const auto isInside = [frame](Point<i32> p) {
      return p.x >> 8 >= kBefore && p.x >> 8 < frame.width - kAfter &&  //
             p.y >> 8 >= kBefore && p.y >> 8 < frame.height - kAfter;
    };
    return isInside(positionOf(0, 0)) && isInside(positionOf(kLast, 0)) &&
           isInside(positionOf(0, kLast)) && isInside(positionOf(kLast, kLast));
  }

  void fetchQuadrants(const FramePlanes<T>& frame) {
    QuadrantPositions inLuma, inChroma;
    for (int i = 0; i < 4; ++i) {
      // The quadrants start at (0, 0), (8, 0), (0, 8) and (8, 8) within the cell.
      inLuma[i] = positionOf(i % 2 * kSide / 2, i / 2 * kSide / 2);
      inChroma[i] = {halvedPosition(inLuma[i].x), halvedPosition(inLuma[i].y)};
    }
    if constexpr (sizeof(T) == 1) {
      WarpQuadrants8(frame.luma, inLuma, luma.plane());
      WarpQuadrants8(frame.chroma, inChroma, chroma.plane(), 2);
    } else {
      WarpQuadrants16(frame.luma, inLuma, luma.plane(), 1);
      WarpQuadrants16(frame.chroma, inChroma, chroma.plane(), 2);
    }
  }

  void fetchPixels(const FramePlanes<T>& frame, int step, Size size) {
    CellRows<i32, kSide> xs, ys;
    CellRows<i32, kSide / 2> halfXs, halfYs;
    const PositionField inLuma{xs.plane(size), ys.plane(size)};
    const PositionField inChroma{halfXs.plane(size.halved()), halfYs.plane(size.halved())};
    FillPositionBlock(x_, step, inLuma.x);
    FillPositionBlock(y_, step, inLuma.y);
    // Chroma positions are derived from the finished luma positions, so both planes follow the
    // same motion.
    HalvePositionBlock(inLuma, inChroma);
    const Plane<T> chromaBlock = chroma.plane({size.width, size.height / 2});
    if constexpr (sizeof(T) == 1) {
      WarpSampleBlock8(frame.luma, inLuma, luma.plane(size), 1);
      WarpSampleBlock8(frame.chroma, inChroma, chromaBlock, 2);
    } else {
      WarpSampleBlock16(frame.luma, inLuma, luma.plane(size), 1);
      WarpSampleBlock16(frame.chroma, inChroma, chromaBlock, 2);
    }
  }

  CellCorners x_{};
  CellCorners y_{};
};

BlockValues weightsIn(ConstPlane<u8> ghostMap, const Rect& cell) {
  BlockValues weights;
  for (int strip = 0; strip < kBlocks; ++strip) {
    // The map has one sample to 4 x 4 pixels: a cell at column 32 reads samples 8 to 11. Past the
    // right or lower edge the last sample is repeated.
    const u8* row = ghostMap.clampedRow(cell.top / kBlock + strip);
    for (int block = 0; block < kBlocks; ++block) {
      const u8 weight = row[std::min(cell.left / kBlock + block, ghostMap.width - 1)];
      weights[strip][block] = weight < kLeastWeight ? 0 : weight;
    }
  }
  return weights;
}

// Allocates nothing: when the merge writes over the reference, lack of memory would leave it half
// written.
template <typename T>
class CellMerger {
 public:
  // Keeps views of the planes and maps and pointers to the grids, so the burst, the maps and the
  // grids must outlive the merger. The other frames are packed together without the reference.
  CellMerger(const Burst& burst, std::span<const OwnedPlane<u8>> ghostMaps,
             const MotionGridSet& grids, ImageRecord output)
      : reference_(burst.reference()), output_(output) {
    for (int i = 0; i < burst.count(); ++i) {
      if (i == burst.refIndex) continue;
      others_[otherCount_++] = {FramePlanes<T>(burst.frames[i]), ghostMaps[i], &grids.frames[i]};
    }
  }

  void merge(const Cell& cell) {
    // Cells narrower than a cache line would otherwise ask for the same lines repeatedly.
    if (cell.pixels.left % kSamplesPerLine<T> == 0) prefetchRightOf(cell);
    // The reference is read without fraction bits, so its weight is scaled up instead, to 255 * 4
    // = 1020 for 8-bit samples, to match the fetched luma.
    luma_.start(reference_.luma.crop(cell.pixels), kFullWeight << kLumaFractionBits<T>);
    chroma_.start(reference_.chroma.crop(chromaRectOf(cell.pixels)), kFullWeight);
    for (auto& strip : weightSums_) strip.fill(kFullWeight);
    for (const OtherFrame& frame : others()) add(frame, cell);
    writeMeans(cell.pixels);
  }

 private:
  struct OtherFrame {
    FramePlanes<T> planes;
    Plane<const u8> ghostMap;
    const MotionGrid* grid = nullptr;
  };

  std::span<const OtherFrame> others() const { return std::span(others_).first(otherCount_); }

  void prefetchRightOf(const Cell& cell) const {
    reference_.prefetchRightOf(cell.node * cell.step);
    output_.prefetchRightOf(cell.node * cell.step);
    const auto [column, row] = cell.node;
    for (const OtherFrame& frame : others()) {
      frame.planes.prefetchRightOf(
          {frame.grid->x.at(column, row) >> 8, frame.grid->y.at(column, row) >> 8});
    }
  }

  void add(const OtherFrame& frame, const Cell& cell) {
    const BlockValues weights = weightsIn(frame.ghostMap, cell.pixels);
    // Tested before the fetch, so that a frame rejected in the whole cell costs no sampling.
    if (weights == BlockValues{}) return;
    warped_.fetch(frame.planes, *frame.grid, cell);
    const auto columnWeights = spreadOverColumns(weights);
    luma_.add(warped_.luma, columnWeights);
    chroma_.add(warped_.chroma, columnWeights);
    for (int strip = 0; strip < kBlocks; ++strip) {
      for (int block = 0; block < kBlocks; ++block) {
        // Must add exactly the weights that went into the sums, or the mean would shift in
        // brightness.
        weightSums_[strip][block] += weights[strip][block];
      }
    }
  }

  void writeMeans(const Rect& cell) const {
    BlockValues ofBlocks = weightSums_;
    for (auto& strip : ofBlocks) {
      // Each value is at least 255, the reference's share, so the lookup does not meet the empty
      // start of the table.
      for (u16& value : strip) value = kReciprocals[value];
    }
    const auto reciprocals = spreadOverColumns(ofBlocks);
    luma_.writeMeans<kReciprocalBits + kLumaFractionBits<T>>(reciprocals, output_.luma.crop(cell));
    chroma_.writeMeans<kReciprocalBits>(reciprocals, output_.chroma.crop(chromaRectOf(cell)));
  }

  FramePlanes<T> reference_;
  FramePlanes<T> output_;
  std::array<OtherFrame, kGloamingMaxFrames> others_;
  int otherCount_ = 0;
  WarpedCell<T> warped_;
  CellSums<kSide> luma_;
  CellSums<kSide / 2> chroma_;
  BlockValues weightSums_{};
};

}  // namespace

template <typename T>
void WarpMergeRows(const Burst& burst, std::span<const OwnedPlane<u8>> ghostMaps,
                   const MotionGridSet& grids, ImageRecord output, Range gridRows) {
  // The limit keeps others_ from overflowing and the summed weights within kReciprocals.
  assert(burst.count() <= kGloamingMaxFrames);
  const int step = grids.step;
  // A cell must fit the fixed rows of kSide samples, and an even step starts each cell on a whole
  // row of chroma.
  assert(step > 0 && step <= kSide && step % 2 == 0);
  const Rect whole = Rect::of(sizeOf(output));
  CellMerger<T> merger(burst, ghostMaps, grids, output);
  for (int row = gridRows.begin; row < gridRows.end && row * step < whole.bottom; ++row) {
    for (int column = 0; column * step < whole.right; ++column) {
      const Point<int> node{column, row};
      // The last cells are cut off: at a width of 1000 and a step of 16, column 62 starts at 992
      // and is 8 pixels wide.
      merger.merge({node, step, Rect::at(node * step, {step, step}).intersected(whole)});
    }
  }
}

template <typename T>
void WarpMerge(const Burst& burst, std::span<const OwnedPlane<u8>> ghostMaps,
               const MotionGridSet& grids, ImageRecord output) {
  // Rounded up, so that a partial last row of cells is merged too: 1080 rows at a step of 16 make
  // 68.
  runRowBands(ceilDiv(output.i32Height, grids.step), kBands, [&](int, Range gridRows) {
    WarpMergeRows<T>(burst, ghostMaps, grids, output, gridRows);
  });
}

// The templates are defined only here, so both sample types are instantiated for the users of the
// header. The decltype spares repeating each signature.
template decltype(WarpMergeRows<u8>) WarpMergeRows<u8>;
template decltype(WarpMergeRows<u16>) WarpMergeRows<u16>;
template decltype(WarpMerge<u8>) WarpMerge<u8>;
template decltype(WarpMerge<u16>) WarpMerge<u16>;

}  // namespace lowlux::gloaming
