// Away from a phone, a property is an environment variable and the log is standard error.
#include <cstdio>
#include <cstdlib>

#include "base/platform/platform.h"

namespace lowlux {

std::string systemProperty(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

void platformLog(LogPriority priority, const char* tag, const char* text) {
  std::fprintf(stderr, "%c/%s: %s\n", priority == LogPriority::kError ? 'E' : 'I', tag, text);
}

}  // namespace lowlux
