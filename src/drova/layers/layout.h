// Layers that only move values. Input and output are different buffers.
#pragma once

#include "drova/feature_map.h"

namespace lowlux::drova {

// Of a concatenation, a slice or a flattening.
struct PST_DROVAAXISPARAM {
  i32 iAxis = 0;
  i32 iEndAxis = 0;
};

struct PST_DROVAPERMUTEPARAM {
  i32 iPermOrder = 0;
};

struct PST_DROVASHUFFLEPARAM {
  i32 iGroup = 1;
};

inline constexpr Result kErrConcat = 644;
inline constexpr Result kErrSlice = 660;
inline constexpr Result kErrFlattenNull = 803;
inline constexpr Result kErrFlattenAxes = 804;
inline constexpr Result kErrReshapeNull = 851;
inline constexpr Result kErrReshapeSize = 852;
inline constexpr Result kErrPermuteNull = 771;
inline constexpr Result kErrPermuteOrder = 772;
inline constexpr Result kErrShuffleGroups = 100;

// What the pieces, one after another along the axis, leave of the whole: less than 0 when they are
// longer, and 0 when the code names no axis.
i64 restBeside(PST_DROVATENSOR pieces, i32 dims, i32 iAxis, const PST_DROVAIMG& whole);

// `iAxis` is an axis code. Along their other axes the pieces are as long as the whole. A slice may
// leave some of it, a concatenation fills it.
Result dvConcat(PST_DROVATENSOR inputs, i32 dims, i32 iAxis, const PST_DROVAIMG& out);
Result dvSlice(const PST_DROVAIMG& in, i32 dims, i32 iAxis, PST_DROVATENSOR outputs);

// A dvReshape, for the axes (0, 1), (0, 2) and (1, 2) alike.
Result dvFlatten(const PST_DROVAIMG& in, i32 iAxis, i32 iEndAxis, const PST_DROVAIMG& out);
// The same values in the same order; gaps between planes are stepped over.
// Also: dvDePitch, dvEnPitch.
Result dvReshape(const PST_DROVAIMG& in, const PST_DROVAIMG& out);
// The orders 0 to 5 are CHW, CWH, HCW, HWC, WCH and WHC.
Result dvPermute(const PST_DROVAIMG& in, i32 iPermOrder, const PST_DROVAIMG& out);
// Takes a channel from each group in turn.
Result dvShuffleChannel(const PST_DROVAIMG& in, i32 iGroup, const PST_DROVAIMG& out);

}  // namespace lowlux::drova
