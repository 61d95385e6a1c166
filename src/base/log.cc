/*
 * Formats messages into fixed stack buffers, so logging here needs no working memory; longer text
 * is cut to 4095 characters and a terminator. printLine writes to standard output, the others to
 * the platform's log.
 */
#include "base/log.h"

#include <cstdarg>
#include <cstdio>

#include "base/platform/platform.h"

namespace lowlux {
namespace {

// The platform's log cuts longer entries anyway.
constexpr int kLongestLine = 4096;

}  // namespace

void printLine(const char* format, ...) {
  char line[kLongestLine];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  std::puts(line);
}

Result refuse(Result code, const char* format, ...) {
  char text[kLongestLine];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  platformLog(LogPriority::kError, "Lowlux", text);
  return code;
}

void wicken::error(const char* message, const char* function, const char* file, int line) {
  char text[kLongestLine];
  // The message goes in as an argument, since a stringised condition may itself contain a percent
  // sign.
  std::snprintf(text, sizeof text, "%s in %s, file %s, line %d", message, function, file, line);
  platformLog(LogPriority::kError, "wicken::error()", text);
}

}  // namespace lowlux
