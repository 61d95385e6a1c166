/*
 * Formats the message of a failed kernel, prints it behind its origin and hands the result back,
 * so that calls can nest and each level adds a line.
 */
#include "vynet/ops/report.h"

#include <array>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "base/log.h"
#include "vynet/fingerprint.h"

namespace lowlux::vynet {

Result report(Result result, Origin origin, const char* format, ...) {
  if (result == kOk) return kOk;
  std::array<char, 256> message;
  va_list arguments;
  va_start(arguments, format);
  // Longer messages are cut to 255 characters.
  std::vsnprintf(message.data(), message.size(), format, arguments);
  va_end(arguments);

  if (origin.isFile) {
    const std::string_view path = origin.name;
    // Without a slash, npos + 1 wraps to 0 and the whole path is kept.
    const std::string_view file = path.substr(path.rfind('/') + 1);
    const u64 hash = fingerprint(file);
    printLine("%016" PRIx64 "%016" PRIx64 "@%d: %s", hash, fingerprint(file, hash), origin.line,
              message.data());
  } else {
    printLine("%s@%d: %s", origin.name, origin.line, message.data());
  }
  return result;
}

}  // namespace lowlux::vynet
