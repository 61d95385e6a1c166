// The engine's results, and how it reports them.
#pragma once

#include <cstdarg>

#include "base/log.h"
#include "base/result.h"

namespace lowlux::drova {

inline constexpr Result DROVA_ERR_FAIL = -1;
inline constexpr Result DROVA_ERR_NULL_PTR = 34;
inline constexpr Result DROVA_ERR_NULL_DATA = 35;
inline constexpr Result DROVA_ERR_INVALID_PARAM = 36;
inline constexpr Result DROVA_ERR_PROPOSAL = 884;
inline constexpr Result DROVA_ERR_MALLOC = 0x1002;
inline constexpr Result DROVA_ERR_PROTO = 0x1004;
inline constexpr Result DROVA_ERR_FIRST_LAYER = 0x1005;
inline constexpr Result DROVA_ERR_UNSUPPORTED_LAYER = 0x1006;
inline constexpr Result DROVA_ERR_PLACEMENT = 0x1007;
inline constexpr Result DROVA_ERR_PICK = 0x1008;
inline constexpr Result DROVA_ERR_NODE = 0x1009;
inline constexpr Result DROVA_ERR_PARAM_SIZE = 0x100A;
inline constexpr Result DROVA_ERR_POND = 0x1011;
inline constexpr Result DROVA_ERR_WAIT = 0x1014;
inline constexpr Result DROVA_ERR_TOO_MANY_TASKS = 0x1015;

// To the platform's log, at info level under the tag "DROVA:".
[[gnu::format(printf, 1, 2)]] void logInfo(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void logList(const char* format, std::va_list arguments);
// Logs and returns `code`.
[[gnu::format(printf, 2, 3)]] Result fail(Result code, const char* format, ...);
// Passes a result on. A failure is logged, with the code as the format's one argument.
Result logged(Result result, const char* format = "%x \n");

}  // namespace lowlux::drova
