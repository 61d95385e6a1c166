// A face on its way through the detector, and lists of them.
#pragma once

#include <array>
#include <cassert>
#include <optional>
#include <span>

#include "base/orientation.h"
#include "facedetect/face_alloc.h"
#include "facedetect/face_box.h"

namespace lowlux::facedetect {

enum Landmark {
  kFirstEye,
  kSecondEye,
  kNose,
  kFirstMouthCorner,
  kSecondMouthCorner,
  kLandmarkCount
};

struct FaceRecord {
  FaceBox box;
  float score = 0;
  std::optional<Chin> chin = Chin::kDown;  // none: the face was removed
  float roll = 0;                          // degrees from straight down toward +x
  std::array<Point<i32>, kLandmarkCount> landmarks{};
  bool firstSource = true;  // the two choose FaceNms's threshold; the detector leaves them so
  bool secondSource = false;
  i32 trackId = 0;

  bool isPresent() const { return chin.has_value(); }
  void remove() { chin.reset(); }
};

// A list whose room is taken once. Converts to std::span.
class FaceList {
 public:
  FaceList() = default;
  FaceList(MemoryManager* memory, i64 capacity) : room_(FaceAlloc<FaceRecord>(memory, capacity)) {}

  FaceRecord* begin() { return room_.begin(); }
  const FaceRecord* begin() const { return room_.begin(); }
  FaceRecord* end() { return begin() + size_; }
  const FaceRecord* end() const { return begin() + size_; }
  int size() const { return size_; }
  int capacity() const { return static_cast<int>(room_.size()); }
  bool isFull() const { return size_ == capacity(); }

  void append(const FaceRecord& face) {
    assert(!isFull());
    room_[size_++] = face;
  }
  void keepFirst(int count) { size_ = std::min(size_, count); }
  void clear() { size_ = 0; }

 private:
  Buffer<FaceRecord> room_;
  int size_ = 0;
};

}  // namespace lowlux::facedetect
