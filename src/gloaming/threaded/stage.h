// What the stages of the sharpener in this folder share. They work on one plane of 8-bit or
// 10-bit samples (see sample_depth.h); the planes of one call have one size unless said otherwise.
// An entry that returns a Result does not throw, and after a failure has not touched its picture.
// The steps behind the entries throw std::bad_alloc.
#pragma once

#include "base/owned_plane.h"
#include "base/result.h"
#include "gloaming/denoise/sample_depth.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming {

struct StageOptions {
  int bandCount = 0;  // 0 or less for the usual; never shows in a result
  int extra = 0;      // the caller's own
};

// Lives for one call of an entry. It owns nothing, so there is no StageContextRelease.
class StageContext {
 public:
  // Without a pool, or with one that refuses, the calling thread does the work.
  StageContext(const StageOptions& options, MemoryManager* manager, ThreadPool* threads)
      : memory(manager),
        pool(threads),
        bandCount_(options.bandCount > 0 ? options.bandCount : 16) {}

  void forBands(Range rows, FunctionRef<void(Range)> band) const {
    const auto shifted = [&](int, Range part) {
      band({rows.begin + part.begin, rows.begin + part.end});
    };
    runRowBands(pool, std::max(rows.size(), 0), bandCount_, shifted, 4);
  }

  template <typename MakeRow>
  void forRows(Range rows, MakeRow makeRow) const {
    forBands(rows, [&](Range band) {
      for (int y = band.begin; y < band.end; ++y) makeRow(y);
    });
  }

  // mapSamples, in bands.
  template <typename T, typename Formula, typename... Sources>
  void map(Plane<T> dst, Formula formula, Plane<Sources>... sources) const {
    forBands({0, dst.height},
             [&](Range rows) { mapSamples(dst.rows(rows), formula, sources.rows(rows)...); });
  }

  MemoryManager* const memory;
  ThreadPool* const pool;

 private:
  const int bandCount_;
};

// What is known of the lines through each pixel; see gloaming/denoise/line_weights.h.
struct LinePlanes {
  Plane<i16> weights;
  Plane<i16> means;
};

struct OwnedLinePlanes {
  OwnedLinePlanes() = default;
  // Cleared.
  OwnedLinePlanes(MemoryManager* memory, Size size)
      : weights(memory, size, 0), means(memory, size, 0) {}

  operator LinePlanes() const& { return {weights, means}; }
  operator LinePlanes() const&& = delete;

  OwnedPlane<i16> weights;
  OwnedPlane<i16> means;
};

}  // namespace lowlux::gloaming
