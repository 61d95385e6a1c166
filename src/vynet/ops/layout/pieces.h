// A tensor as pieces that follow each other along its channels, rows or columns.
#pragma once

#include "vynet/runtime/layer.h"

namespace lowlux::vynet {

using PieceAt = VynTensor& (Layer::*)(int) const;

// The length along the axis that so many inputs or outputs have together, or -1 if they differ from
// the whole in anything else.
inline i64 lengthOfPieces(const VynTensor& whole, i32 axis, const Layer& layer, PieceAt pieceAt,
                          int count) {
  i64 length = 0;
  for (int i = 0; i < count; ++i) {
    VynTensor piece = (layer.*pieceAt)(i);
    length += piece.dims[axis];
    piece.dims[axis] = whole.dims[axis];
    if (!alike(piece, whole)) return -1;
  }
  return length;
}

// Calls visit(index of the piece, its item, that part of the whole's item) for the whole batch.
template <typename T, typename Visit>
void forEachPiece(const VynTensor& whole, i32 axis, const Layer& layer, PieceAt pieceAt, int count,
                  Visit visit) {
  for (int n = 0; n < whole.dims.n; ++n) {
    const auto item = itemOf<T>(whole, n);
    Dimensions start = {0, 0, 0, 0, 0};
    for (int i = 0; i < count; ++i) {
      const VynTensor& piece = (layer.*pieceAt)(i);
      const nn::Tensor<T> part(item.row(start.c, start.h) + start.w, shapeOf(piece),
                               item.planePitch, item.rowPitch);
      visit(i, itemOf<T>(piece, n), part);
      start[axis] += piece.dims[axis];
    }
  }
}

}  // namespace lowlux::vynet
