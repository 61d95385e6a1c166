#pragma once

#include "base/result.h"

namespace lowlux {

// Writes one diagnostic line to standard output; the newline is added.
[[gnu::format(printf, 1, 2)]] void printLine(const char* format, ...);

// Logs at error level why a call is refused, and returns `code`:
//   if (count < 0) return refuse(kInvalidArgument, "%d faces", count);
[[gnu::format(printf, 2, 3)]] Result refuse(Result code, const char* format, ...);

// For %p.
inline const void* address(const void* pointer) { return pointer; }

namespace wicken {

// Logs a failed check and returns: a camera process is never ended.
void error(const char* message, const char* function, const char* file, int line);

// Returns `holds`, and logs the message when it is false. The texts are fixed, and some name
// variables that don't exist here.
inline bool check(bool holds, const char* message) {
  if (!holds) error(message, "", "", -1);
  return holds;
}

}  // namespace wicken
}  // namespace lowlux

// Both log a failure and yield whether all is well:  if (!WK_Assert(rad <= 8)) return;
#define WK_Assert(condition) ::lowlux::wicken::check((condition), "WK_Assert failed: " #condition)
#define WK_CheckPtr(pointer)                                     \
  ::lowlux::wicken::check((pointer) != nullptr,                  \
                          "WK_CheckPtr: no memory is allocated " \
                          "for" #pointer)
