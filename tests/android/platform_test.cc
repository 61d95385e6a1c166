// The phone's side of the platform layer, against fakes of the two functions it calls.
#include "base/platform/platform.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

// Android's limit is 92 bytes with the terminating zero, which leaves 91 characters.
const std::string kLongestValue(91, 'v');
std::string lastEntry;

}  // namespace

// Defined under the system's own name, so the platform layer links to it. It fills the caller's
// buffer without a bound, as 92 bytes are promised.
extern "C" int __system_property_get(const char* name, char* value) {
  std::strcpy(value, std::strcmp(name, "longest") == 0 ? kLongestValue.c_str() : "");
  return std::strlen(value);
}

extern "C" int __android_log_print(int priority, const char* tag, const char* format, ...) {
  char text[100];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  lastEntry = std::to_string(priority) + " " + tag + " " + text;
  return 1;
}

namespace lowlux {
namespace {

TEST(Android, PropertiesHoldTheLongestValueOrNone) {
  EXPECT_EQ(systemProperty("longest"), kLongestValue);
  EXPECT_EQ(systemProperty("unset"), "");
}

TEST(Android, LogTextIsNotTakenAsAFormat) {
  // The fake expands its format as the system does, so text passed as the format would lose its
  // %d. Android's number for an error is 6.
  platformLog(LogPriority::kError, "tag", "100%d %s");
  EXPECT_EQ(lastEntry, "6 tag 100%d %s");
}

}  // namespace
}  // namespace lowlux
