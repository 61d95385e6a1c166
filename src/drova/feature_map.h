// What the layers work on: planes of floats, one for each channel.
#pragma once

#include <span>

#include "base/memory/buffer.h"
#include "drova/codes.h"
#include "nn/owned_tensor.h"

namespace lowlux::drova {

// An image ID is 0x00mnniii: the map's name ID i, its pond node n once planned, and a mark m.
inline constexpr u32 kNameBits = 0xFFF;
inline constexpr u32 kNodeBits = 0xFF000;
inline constexpr u32 kMarkBits = 0xF00000;
inline constexpr int kNodeShift = 12;
inline constexpr u32 DROVA_IMG_NET_OUTPUT = 0x700000;

// Values of iImgDims.
inline constexpr i32 kVector = 1;  // of iImgWth values
inline constexpr i32 kMatrix = 2;  // iImgHgt rows of them
inline constexpr i32 kMap = 3;

// Refers to a feature map. Rows have no gaps between them.
struct PST_DROVAIMG {
  i32 iImgDims = kMap;
  u32 iImgID = 0;
  i32 iImgChnl = 0;
  i32 iImgHgt = 0;
  i32 iImgWth = 0;
  i32 iImgPitch = 0;  // floats from one channel to the next
  float* pfImgData = nullptr;

  // With the usual pitch, a multiple of 4.
  static PST_DROVAIMG of(nn::Shape shape, i32 dims = kMap, u32 id = 0) {
    const i32 pitch = clampTo<i32>(roundUp(shape.size().area(), 4));
    return {dims, id, shape.channels, shape.height, shape.width, pitch};
  }

  u32 nameId() const { return iImgID & kNameBits; }
  u32 node() const { return (iImgID & kNodeBits) >> kNodeShift; }
  bool isNetOutput() const { return (iImgID & kMarkBits) == DROVA_IMG_NET_OUTPUT; }

  bool isVector() const { return iImgDims == kVector; }
  nn::Shape shape() const { return {iImgChnl, iImgHgt, iImgWth}; }
  Size size() const { return {iImgWth, iImgHgt}; }
  // The floats that its buffer must hold.
  i64 need() const { return i64{iImgPitch} * iImgChnl; }

  nn::Tensor<float> tensor() const { return {pfImgData, shape(), iImgPitch}; }
  // Only the axes that iImgDims speaks of.
  nn::Tensor<float> axes() const {
    if (isVector()) return {pfImgData, {1, 1, iImgWth}};
    return iImgDims == kMatrix ? nn::Tensor<float>(pfImgData, {1, iImgHgt, iImgWth}) : tensor();
  }
  // A plane for all that has a coefficient of its own: a map's channels, a vector's values.
  nn::Tensor<float> items() const {
    return isVector() ? nn::Tensor<float>(pfImgData, {iImgWth, 1, 1}) : tensor();
  }
};

using PST_DROVATENSOR = std::span<const PST_DROVAIMG>;
using PST_DROVAVECT = std::span<const float>;

// Weights, row after row.
struct PST_DROVAMAT {
  i32 iKnlMatHgt = 0;
  i32 iKnlMatWth = 0;
  const float* pfMatData = nullptr;
};

// Uncleared floats from the heap. Throws std::bad_alloc.
inline Buffer<float> dvFastMalloc_Align16Byte(i64 floats) {
  static_assert(kMemoryAlignment % 16 == 0);
  return {nullptr, static_cast<std::size_t>(floats)};
}

// An uncleared map that lives for one call.
using ScratchMap = nn::OwnedTensor<float>;

}  // namespace lowlux::drova
