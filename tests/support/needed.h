// Some tests need something that not every machine has. Without it they are skipped, or fail when the environment
// variable ZELK_TESTS_NEED names it.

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
