#pragma once

#include "drova/model/net.h"

namespace lowlux::drova {

// Takes words off the front of a proto. After a word that is missing or out of its range it has
// failed for good, and what it gives is harmless.
class ProtoReader {
 public:
  explicit ProtoReader(Proto words) : rest_(words) {}

  bool failed() const { return failed_; }

  float real() {
    if (rest_.empty()) {
      failed_ = true;
      return 0;
    }
    return std::exchange(rest_, rest_.subspan(1)).front();
  }
  i32 integer() { return truncateTo<i32>(real()); }
  u32 code() { return integer(); }

  // A side, step or pad of a window. The limits keep all sums of those within 32 bits.
  i32 extent() { return within(-kLargestExtent, kLargestExtent); }
  // Of things that follow in the proto.
  i32 count(int least = 0) { return within(least, clampTo<i32>(std::ssize(rest_))); }

  // Five words: ID, dims, channels, height and width.
  PST_DROVAIMG image() {
    const u32 id = code();
    const i32 dims = integer();
    const nn::Shape shape{side(), side(), side()};
    failed_ |= shape.size().area() > kMostValues / shape.channels;
    return PST_DROVAIMG::of(shape, dims, id);
  }

 private:
  static constexpr i32 kLargestExtent = 1 << 12;
  static constexpr i32 kMostValues = 1 << 26;

  i32 side() { return within(1, kMostValues); }
  i32 within(i32 least, i32 most) {
    const i32 value = integer();
    failed_ |= value < least || value > most;
    return failed_ ? std::max(least, 0) : value;
  }

  Proto rest_;
  bool failed_ = false;
};

}  // namespace lowlux::drova
