#include "vynet/ops/report.h"

#include <array>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "base/log.h"
#include "base/numbers.h"

namespace lowlux::vynet {
namespace {

// FNV-1a, continued from `hash`.
u64 hashOf(std::string_view text, u64 hash = 0xCBF29CE484222325) {
  for (const char letter : text) hash = (hash ^ static_cast<u8>(letter)) * 0x100000001B3;
  return hash;
}

}  // namespace

Result report(Result result, Origin origin, const char* format, ...) {
  if (result == kOk) return kOk;
  std::array<char, 256> message;
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(message.data(), message.size(), format, arguments);
  va_end(arguments);

  if (origin.isFile) {
    const std::string_view path = origin.name;
    const std::string_view file = path.substr(path.rfind('/') + 1);
    const u64 hash = hashOf(file);
    printLine("%016" PRIx64 "%016" PRIx64 "@%d: %s", hash, hashOf(file, hash), origin.line,
              message.data());
  } else {
    printLine("%s@%d: %s", origin.name, origin.line, message.data());
  }
  return result;
}

}  // namespace lowlux::vynet
