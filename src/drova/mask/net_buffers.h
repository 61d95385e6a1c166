// Between the wrapper's planes and what the engine takes.
#pragma once

#include "drova/mask/nn_model.h"

namespace lowlux::drova {

using FloatPlanes = nn::OwnedTensor<float>;

inline FloatPlanes newPlanes(MemoryManager* memory, int count, Size size) {
  return {memory, {count, size.height, size.width}};
}

// Plane c holds byte c of each pixel, divided by 255.
inline FloatPlanes fractionsOf(MemoryManager* memory, ConstPlane<u8> pixels, int count) {
  // A plane's width counts bytes, so 336 bytes at 3 colours make 112 positions in a row.
  FloatPlanes planes = newPlanes(memory, count, {pixels.width / count, pixels.height});
  // With 3 bytes to a pixel, byte 7 of a row goes to plane 1 at x = 2, since 2 * 3 + 1 = 7; a
  // value of 51 becomes 0.2.
  nn::fillPositions(planes.view(),
                    [=](int c, int y, int x) { return pixels.at(x * count + c, y) / 255.f; });
  return planes;
}

// The engine only reads its inputs.
template <typename T>
PST_DROVAIMGINFO netBuffer(std::string_view name, const T* data, int channels, Size size) {
  // No pitch is handed over, so the rows at `data` must follow each other without gaps. Every type
  // but u8 is declared as F32, so T has to be float.
  return {std::is_same_v<T, u8> ? DROVA_DATA_U8 : DROVA_DATA_F32,
          name,
          channels,
          size.height,
          size.width,
          size.width,
          size.width * size.height,
          const_cast<T*>(data)};
}

inline PST_DROVAIMGINFO netBuffer(std::string_view name, nn::ConstTensor<float> planes) {
  return netBuffer(name, planes.data, planes.channels, planes.size());
}

inline Result runNet(const SuperNet& net, std::span<const PST_DROVAIMGINFO> inputs,
                     const PST_DROVAIMGINFO& output, i32 taskMode) {
  // The pass only refers to the inputs and the output; they must live until the call returns.
  const PST_DROVANETINFERINF pass{inputs, {&output, 1}, taskMode};
  return dvSuperNetForward(net, {&pass, 1});
}

}  // namespace lowlux::drova
