/*
 * Checks that conversion to an integer cuts off the fraction, gives zero for NaN and stops at the
 * limits of the type.
 */
#include "platform/numbers.h"

#include <cmath>
#include <cstdint>
#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Numbers, TruncatesWhatFitsAndSaturatesTheRest)
{
    EXPECT_EQ(truncateToInteger<int32_t>(-2.9f), -2);
    EXPECT_EQ(truncateToInteger<int32_t>(NAN), 0);
    EXPECT_EQ(truncateToInteger<int32_t>(INFINITY), INT32_MAX);
    EXPECT_EQ(truncateToInteger<int32_t>(-INFINITY), INT32_MIN);
    EXPECT_EQ(truncateToInteger<int32_t>(2147483648.0f), INT32_MAX);
    // This is the largest float below 2^31, since floats are 128 apart there. It must pass
    // unchanged and not saturate.
    EXPECT_EQ(truncateToInteger<int32_t>(2147483520.0f), 2147483520);
    EXPECT_EQ(truncateToInteger<int32_t>(2147483646.5), 2147483646);
    EXPECT_EQ(truncateToInteger<uint16_t>(65535.9f), 65535);
    EXPECT_EQ(truncateToInteger<uint16_t>(65536.0f), 65535);
    EXPECT_EQ(truncateToInteger<uint16_t>(-0.5f), 0);
    // The number is 2^64, one more than the type can hold.
    EXPECT_EQ(truncateToInteger<uint64_t>(1.8446744073709552e19), UINT64_MAX);
}

} // namespace
} // namespace zelk
