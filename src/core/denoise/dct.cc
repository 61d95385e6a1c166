#include "core/denoise/dct.h"

namespace lowlux {
namespace {

// Transforms the columns and writes them as rows; done twice, that is both directions.
DctBlock transformedColumns(const DctBlock& block, bool forward) {
  DctBlock result;
  for (int x = 0; x < kDctSize; ++x) {
    DctLine column;
    for (int y = 0; y < kDctSize; ++y) column[y] = block[y][x];
    result[x] = forward ? dctForward(column) : dctInverse(column);
  }
  return result;
}

}  // namespace

void dct16x16Forward(const DctBlock& block, DctBlock& out) {
  out = transformedColumns(transformedColumns(block, true), true);
}

void dct16x16Inverse(const DctBlock& block, DctBlock& out) {
  out = transformedColumns(transformedColumns(block, false), false);
}

}  // namespace lowlux
