// How a layer is run. Every kernel exists once and takes one of these, which says whether it acts
// as its _neon or as its _c form. The two agree to about 1e-5. Only the _neon form splits its work,
// and the _c form logs fewer of its refusals.
#pragma once

#include "base/function_ref.h"
#include "base/geometry.h"
#include "drova/codes.h"

namespace lowlux::drova {

struct PST_DROVAPARALLEL;

enum class Variant { kNeon, kC };

inline constexpr i32 kOnCallingThread = 1;
inline constexpr i32 kInTasks = 0;

struct Execution {
  Variant variant = Variant::kNeon;
  i32 iTaskMode = kOnCallingThread;          // negative modes act as 1, those from 2 up as 0
  PST_DROVAPARALLEL* pstParallel = nullptr;  // without one the calling thread runs the tasks

  bool portable() const { return variant == Variant::kC; }
  bool splits() const { return !portable() && (iTaskMode == 0 || iTaskMode >= 2); }

  // Calls `work` for the items 0 .. count - 1: once, or as a task for each block of four, the first
  // block taking the remainder. What the first failing block returns or throws reaches the caller.
  Result inBlocks(int count, FunctionRef<Result(Range)> work) const;

  // Returns `code`. The message is that of the _neon form.
  [[gnu::format(printf, 3, 4)]] Result refuse(Result code, const char* format, ...) const;
};

}  // namespace lowlux::drova
