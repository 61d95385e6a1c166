/*
 * Checks conversions between number types at the points where a plain cast would be undefined or
 * lose the value. Floating-point inputs pass through atRunTime, so that the conversion tested is
 * the one the processor does.
 */
#include "base/numbers.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>

namespace lowlux {
namespace {

// Keeps the compiler from converting at compile time, by rules of its own.
template <typename T>
T atRunTime(T value) {
  const volatile T hidden = value;
  return hidden;
}

// 2147483520 is the largest float below 2^31 and must survive in an i32, while 2^31 itself
// saturates to INT_MAX but still fits a u32.
TEST(TruncateTo, GoesTowardZeroSaturatesAndTurnsNanIntoZero) {
  const struct {
    float value;
    u8 asU8;
    i16 asI16;
    i32 asI32;
    u32 asU32;
  } cases[] = {
      {NAN, 0, 0, 0, 0},
      {1.9f, 1, 1, 1, 1},
      {-1.9f, 0, -1, -1, 0},
      {255.9f, 255, 255, 255, 255},
      {32768, 255, 32767, 32768, 32768},
      {-32769, 0, -32768, -32769, 0},
      {2147483520.0f, 255, 32767, 2147483520, 2147483520},
      {2147483648.0f, 255, 32767, INT_MAX, 2147483648},
      {4294967296.0f, 255, 32767, INT_MAX, UINT_MAX},
      {INFINITY, 255, 32767, INT_MAX, UINT_MAX},
      {-INFINITY, 0, -32768, INT_MIN, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    const auto check = [&](auto value) {
      EXPECT_EQ(truncateTo<u8>(value), c.asU8);
      EXPECT_EQ(truncateTo<i16>(value), c.asI16);
      EXPECT_EQ(truncateTo<i32>(value), c.asI32);
      EXPECT_EQ(truncateTo<u32>(value), c.asU32);
    };
    check(atRunTime<float>(c.value));
    check(atRunTime<double>(c.value));
  }
  // 2^63 is one more than INT64_MAX, which a double can't hold exactly.
  EXPECT_EQ(truncateTo<i64>(atRunTime(0x1p63)), INT64_MAX);
  EXPECT_EQ(truncateTo<i64>(atRunTime(-1e30)), INT64_MIN);
}

// 0.49999997f + 0.5f is rounded to 1 in float, so the result is 1. In double the same sum stays
// below 1 and gives 0.
TEST(RoundTo, TakesHalvesAwayFromZeroInTheValuesOwnPrecision) {
  const std::pair<float, int> cases[] = {{0, 0},   {2.5f, 3},       {-2.5f, -3},     {-2.4f, -2},
                                         {NAN, 0}, {3e9f, INT_MAX}, {0.49999997f, 1}};
  for (const auto& [value, rounded] : cases) EXPECT_EQ(roundTo<int>(atRunTime(value)), rounded);
  EXPECT_EQ(roundTo<int>(atRunTime<double>(0.49999997f)), 0);
  // Adding a half gives 256, which saturates.
  EXPECT_EQ(roundTo<u8>(atRunTime(255.5f)), 255);
}

TEST(Integers, ClampAndDivideAtTheEndsOfTheirRange) {
  EXPECT_EQ(clampTo<u8>(-1), 0);
  EXPECT_EQ(clampTo<u8>(256), 255);
  EXPECT_EQ(clampTo<i32>(INT64_MIN), INT_MIN);
  // Adding the divisor to INT_MAX first would overflow an int.
  EXPECT_EQ(ceilDiv(INT_MAX, 2), 1 << 30);
}

}  // namespace
}  // namespace lowlux
