// What the library exports.

#include <array>
#include <cstdio>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <string>

namespace {

TEST(Library, ExportsItsInterfaceAndNothingElse)
{
    const std::unique_ptr<FILE, int (*)(FILE*)> symbols(
        popen("nm --dynamic --defined-only --format=just-symbols " ZELK_LIBRARY, "r"), pclose);
    std::set<std::string> exported;
    std::array<char, 1024> name;
    while (fscanf(symbols.get(), "%1023s", name.data()) == 1) exported.insert(name.data());
    const std::set<std::string> expected = {"CreateCorvantineRawFactoryInstance", "VariantInit", "VariantClear",
        "SafeArrayCreate", "SafeArrayDestroy", "SafeArrayGetLBound", "SafeArrayGetUBound", "SafeArrayGetVartype",
        "SafeArrayAccessData", "SafeArrayUnaccessData", "CFStringCreateWithCString", "CFStringCreateCopy",
        "CFStringGetCString", "CFStringGetLength", "CFStringGetMaximumSizeForEncoding", "CFRelease"};
    EXPECT_EQ(exported, expected);
}

} // namespace
