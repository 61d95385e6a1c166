// All that the library needs of the system it runs on. The build picks android.cc or desktop.cc.
#pragma once

#include <string>

namespace lowlux {

// The value of a system property; empty when it is not set.
std::string systemProperty(const char* name);

// Priorities as the Android log numbers them.
enum class LogPriority { kInfo = 4, kError = 6 };

void platformLog(LogPriority priority, const char* tag, const char* text);

}  // namespace lowlux
