#include "drova/codes.h"

#include <cstdarg>
#include <cstdio>

#include "base/platform/platform.h"
#include "drova/execution.h"

namespace lowlux::drova {
namespace {

[[gnu::format(printf, 1, 0)]] void logList(const char* format, std::va_list arguments) {
  char text[512];
  std::vsnprintf(text, sizeof text, format, arguments);
  platformLog(LogPriority::kInfo, "DROVA:", text);
}

}  // namespace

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

Result Execution::refuse(Result code, const char* format, ...) const {
  std::va_list arguments;
  va_start(arguments, format);
  if (!portable()) logList(format, arguments);
  va_end(arguments);
  return code;
}

Result logged(Result result, const char* format) {
  return result == kOk ? kOk : fail(result, format, result);
}

}  // namespace lowlux::drova
