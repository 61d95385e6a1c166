/*
 * Checks the log by capturing stderr: what a failed check prints and returns, and how a message is
 * passed on.
 */
#include "base/log.h"

#include <gtest/gtest.h>

#include <string>

namespace lowlux {
namespace {

TEST(Log, OnlyAFailedCheckLogsALineAndTheCallerGoesOn) {
  const int radius = 9;
  const int* table = nullptr;
  testing::internal::CaptureStderr();
  // The first check holds and must print nothing, which is why two lines are expected from three
  // checks.
  const bool results[] = {WK_Assert(radius > 8), WK_Assert(radius <= 8), WK_CheckPtr(table)};
  EXPECT_EQ(
      testing::internal::GetCapturedStderr(),
      "E/wicken::error(): WK_Assert failed: radius <= 8 in , file , line -1\n"
      "E/wicken::error(): WK_CheckPtr: no memory is allocated fortable in , file , line -1\n");
  EXPECT_TRUE(results[0] && !results[1] && !results[2]);
}

TEST(Log, AMessageIsNoFormatAndALongOneIsCut) {
  // Taken as a format, %s and %n would use arguments that don't exist.
  const std::string message = "%s%n" + std::string(100'000, 'x');
  testing::internal::CaptureStderr();
  wicken::error(message.c_str(), "f", "g.cc", 1);
  const std::string line = testing::internal::GetCapturedStderr();
  EXPECT_TRUE(line.starts_with("E/wicken::error(): %s%nxx") && line.ends_with("xx\n"));
  EXPECT_LT(line.size(), message.size());
}

}  // namespace
}  // namespace lowlux
