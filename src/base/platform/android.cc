#include "base/platform/platform.h"

// Declared here so that this file compiles on every machine.
extern "C" int __system_property_get(const char* name, char* value);
extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...);

namespace lowlux {

std::string systemProperty(const char* name) {
  constexpr int kLongestValue = 92;  // terminator included
  char value[kLongestValue] = {};
  __system_property_get(name, value);
  return value;
}

void platformLog(LogPriority priority, const char* tag, const char* text) {
  __android_log_print(static_cast<int>(priority), tag, "%s", text);
}

}  // namespace lowlux
