// A kernel that fails says why on standard output, and each routine above it adds a line:
//
//   if (in != out) return report(kErrArgument, __func__, "[ERROR] Sizes %d, %d.", in, out);
//   return report(mf_Vyn_Inner(layer), thisFile(), "[ERROR] mf_Vyn_Inner.");
#pragma once

#include "base/log.h"
#include "vynet/runtime/codes.h"

namespace lowlux::vynet {

// What a line starts with: the name of a routine or the tag of a file, and the caller's line.
struct Origin {
  Origin(const char* routine, int callerLine = __builtin_LINE())
      : name(routine), line(callerLine) {}

  const char* name;
  int line;
  bool isFile = false;  // the name is a path, and printed as 32 hexadecimal digits
};

inline Origin thisFile(const char* path = __builtin_FILE(), int line = __builtin_LINE()) {
  Origin origin(path, line);
  origin.isFile = true;
  return origin;
}

// Returns `result`. Unless that is kOk, prints "origin@line: " and the message; the newline is
// added.
[[gnu::format(printf, 3, 4)]] Result report(Result result, Origin origin, const char* format, ...);

inline Result reportDataType(Origin origin) {
  return report(kErrUnsupported, origin, "Error: Unsupported Data Type.");
}

inline Result reportShortBlob(Origin origin) {
  return report(kErrArgument, origin, "[ERROR] A blob is missing or has too few values.");
}

}  // namespace lowlux::vynet
