// Tests that need something of the machine's. Without it they are skipped, unless ZELK_TESTS_NEED in the environment
// names it: then they fail.

#pragma once

#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

#define END_WITHOUT(what)                                                                                              \
    do {                                                                                                               \
        const char* const needed = std::getenv("ZELK_TESTS_NEED");                                                     \
        if (needed && std::strstr(needed, what)) FAIL() << what " is missing";                                         \
        GTEST_SKIP() << what " is missing";                                                                            \
    } while (false)
