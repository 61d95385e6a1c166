/*
 * Formats messages for the platform's log and lets a caller report a failure and return its code
 * in one statement.
 */
#include "drova/codes.h"

#include <cstdio>

#include "base/platform/platform.h"

namespace lowlux::drova {

void logList(const char* format, std::va_list arguments) {
  // A longer message is cut to 511 characters, as vsnprintf ends it with a null.
  char text[512];
  std::vsnprintf(text, sizeof text, format, arguments);
  platformLog(LogPriority::kInfo, "DROVA:", text);
}

void logInfo(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  logList(format, arguments);
  va_end(arguments);
}

Result fail(Result code, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  logList(format, arguments);
  va_end(arguments);
  return code;
}

Result logged(Result result, const char* format) {
  return result == kOk ? kOk : fail(result, format, result);
}

}  // namespace lowlux::drova
