// The two steps of every bilinear resize, along a row and between two rows, and their twins that
// take the nearer sample. Weights are in 256ths.
#pragma once

#include "toolkit/scratch.h"

namespace lowlux::toolkit {

inline constexpr int kFullWeight = 256;

// For each destination column: the two source bytes and the weight of the right one.
struct ColumnTable {
  const LooseU16* left;
  const LooseU16* right;
  const LooseU16* weight;
};

// Keeps the eight fraction bits.
void ImgResizeRowInterp(const u8* src, LooseU16* out, int count, ColumnTable columns);
// Truncates. The weight is that of `b`.
void ImgResizeRowBlend(const LooseU16* a, const LooseU16* b, u8* out, int count, int weight);

// Half way, these take the right sample and the row `b`.
void ImgResizeRowNearest(const u8* src, u8* out, int count, ColumnTable columns);
void ImgResizeRowSelect(const u8* a, const u8* b, u8* out, int count, int weight);

// A row of three planes, for the even part of `count`: the luma blended, with the weight that of
// `a`, and U and V picked from a YUYV row at chromaOffsets[k] and two bytes further.
void ImgResizeYuyvRowBlend(const u8* src, const LooseU16* chromaOffsets, const LooseU16* a,
                           const LooseU16* b, u8* y, u8* u, u8* v, int count, int weight);

}  // namespace lowlux::toolkit
