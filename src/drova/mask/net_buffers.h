// Between the wrapper's planes and what the engine takes.
#pragma once

#include "drova/mask/nn_model.h"

namespace lowlux::drova {

// Floats in planes without gaps.
class FloatPlanes : public nn::Tensor<float> {
 public:
  FloatPlanes(MemoryManager* memory, int count, Size size)
      : Tensor(nullptr, {count, size.height, size.width}), values_(memory, shape().count()) {
    data = values_.data();
  }

  // Plane c holds byte c of each pixel, divided by 255.
  static FloatPlanes ofFractions(MemoryManager* memory, ConstPlane<u8> pixels, int count) {
    FloatPlanes planes(memory, count, {pixels.width / count, pixels.height});
    for (int y = 0; y < pixels.height; ++y) {
      for (int i = 0; i < pixels.width; ++i) {
        planes.at(i % count, y, i / count) = pixels.at(i, y) / 255.f;
      }
    }
    return planes;
  }

 private:
  Buffer<float> values_;
};

// The engine only reads its inputs.
template <typename T>
PST_DROVAIMGINFO netBuffer(std::string_view name, const T* data, int channels, Size size) {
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
  const PST_DROVANETINFERINF pass{inputs, {&output, 1}, taskMode};
  return dvSuperNetForward(net, {&pass, 1});
}

}  // namespace lowlux::drova
