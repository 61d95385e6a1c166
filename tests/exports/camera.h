// What a camera process brings to the library: images, bursts and a handle.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <utility>
#include <vector>

#include "lowlux.h"

namespace lowlux::test {

struct ImageShape {
  int width = 1280;
  int height = 720;
  int lumaPadding = 0;  // pitch minus width
  int chromaPadding = 0;
  uint32_t format = CRV_LX_FORMAT_NV21;
};

// An NV21 or NV12 image. Each plane is a block of its own, with guard bytes on both sides.
class CameraImage {
 public:
  static constexpr uint8_t kGuard = 0xC3;

  // Every byte starts as kGuard, the row padding too.
  explicit CameraImage(ImageShape shape = {}) : shape_(shape) {
    for (int plane : {0, 1}) {
      blocks_[plane].assign(rows(plane) * pitch(plane) + 2 * kGuardBytes, kGuard);
    }
  }

  int rows(int plane) const { return shape_.height >> plane; }
  int pitch(int plane) const {
    return shape_.width + (plane == 0 ? shape_.lumaPadding : shape_.chromaPadding);
  }
  uint8_t* row(int plane, int y) { return &blocks_[plane][kGuardBytes + y * pitch(plane)]; }
  const uint8_t* row(int plane, int y) const {
    return &blocks_[plane][kGuardBytes + y * pitch(plane)];
  }

  ImageRecord record() {
    return {
        shape_.format, shape_.width, shape_.height, {row(0, 0), row(1, 0)}, {pitch(0), pitch(1)}};
  }

  // Sets each sample to sampleAt(plane, x, y); x counts bytes in both planes.
  template <typename SampleAt>
  void paint(SampleAt sampleAt) {
    for (int plane : {0, 1}) {
      for (int y = 0; y < rows(plane); ++y) {
        uint8_t* samples = row(plane, y);
        for (int x = 0; x < shape_.width; ++x) samples[x] = sampleAt(plane, x, y);
      }
    }
  }

  // Luma, then chroma, without padding.
  std::vector<uint8_t> samples() const {
    std::vector<uint8_t> all;
    for (int plane : {0, 1}) {
      for (int y = 0; y < rows(plane); ++y) {
        all.insert(all.end(), row(plane, y), row(plane, y) + shape_.width);
      }
    }
    return all;
  }

  // Outside the planes and between their rows. An odd row of chroma ends with a whole pair.
  bool guardsIntact() const {
    for (int plane : {0, 1}) {
      const int width = plane == 0 ? shape_.width : (shape_.width + 1) / 2 * 2;
      const auto& block = blocks_[plane];
      auto gap = block.begin();
      for (int y = 0; y < rows(plane); ++y) {
        const auto samples = block.begin() + kGuardBytes + y * pitch(plane);
        if (!std::all_of(gap, samples, isGuard)) return false;
        gap = samples + std::min(width, pitch(plane));
      }
      if (!std::all_of(gap, block.end(), isGuard)) return false;
    }
    return true;
  }

  bool untouched() const {
    return std::ranges::all_of(blocks_[0], isGuard) && std::ranges::all_of(blocks_[1], isGuard);
  }

 private:
  static constexpr int kGuardBytes = 64;
  static bool isGuard(uint8_t byte) { return byte == kGuard; }

  ImageShape shape_;
  std::array<std::vector<uint8_t>, 2> blocks_;
};

// One frame for each EV, each with a pattern of its own until it is painted over.
struct Burst {
  explicit Burst(std::vector<float> frameEvs, ImageShape shape = {})
      : evs(std::move(frameEvs)), frames(evs.size(), CameraImage(shape)) {
    for (int i = 0; i < std::ssize(frames); ++i) {
      frames[i].paint([i](int plane, int x, int y) { return x + 3 * y + 7 * i + 100 * plane; });
    }
  }

  InputFrameList list() {
    InputFrameList list{};
    list.mInputFrameNum = frames.size();
    for (int i = 0; i < std::min<int>(frames.size(), CRV_LX_MAX_FRAMES); ++i) {
      list.frames[i] = frames[i].record();
      list.fEvCompVal[i] = evs[i];
    }
    return list;
  }

  std::vector<float> evs;
  std::vector<CameraImage> frames;
};

// Process wants a pointer that it never reads.
inline void* const kReservedParam = const_cast<char*>("");

class Handle {
 public:
  explicit Handle(uint32_t mode = 0) { EXPECT_EQ(CRV_LX_Init(mode, &handle_), CRV_LX_OK); }
  Handle(const Handle&) = delete;
  Handle& operator=(const Handle&) = delete;
  ~Handle() { EXPECT_EQ(CRV_LX_Uninit(&handle_), CRV_LX_OK); }

  ApiHandle* get() const { return handle_; }

  int process(const InputFrameList& frames, ImageRecord& output, int iso = 800) const {
    return CRV_LX_Process(handle_, iso, &frames, &output, kReservedParam);
  }
  int process(Burst& burst, CameraImage& output, int iso = 800) const {
    ImageRecord record = output.record();
    return process(burst.list(), record, iso);
  }

 private:
  ApiHandle* handle_ = nullptr;
};

inline constexpr const char* kBypassProperty = "persist.vendor.camera.corvane.lx.bypass";
inline constexpr const char* kDumpProperty = "persist.vendor.camera.corvane.lx.dump";

// Sets a system property for a scope. The library reads properties when a handle is made, so the
// end of the scope makes one: no later test finds it in bypass.
class ScopedProperty {
 public:
  ScopedProperty(const char* name, const char* value) : name_(name) { setenv(name, value, 1); }
  ScopedProperty(const ScopedProperty&) = delete;
  ScopedProperty& operator=(const ScopedProperty&) = delete;
  ~ScopedProperty() {
    unsetenv(name_);
    const Handle rereadsProperties;
  }

 private:
  const char* name_;
};

}  // namespace lowlux::test

inline bool operator==(const ImageRecord& a, const ImageRecord& b) {
  return a.u32Format == b.u32Format && a.i32Width == b.i32Width && a.i32Height == b.i32Height &&
         std::ranges::equal(a.ppu8Plane, b.ppu8Plane) && std::ranges::equal(a.i32Pitch, b.i32Pitch);
}
