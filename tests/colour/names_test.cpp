/*
 * Checks the look-ups from names to indices and the recognition of names by hash. Every listed
 * name must lead back to its own place, which also rules out duplicates in a list. Gamma and gamut
 * names are separate sets, even where they share a text.
 */
#include "colour/names.h"
#include "platform/fnv1a.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Names, LeadToTheirIndex)
{
    for (uint32_t i = 0; i < gammaNames.size(); ++i) EXPECT_EQ(gammaFromName(gammaNames[i]), i);
    for (uint32_t i = 0; i < gamutNames.size(); ++i) EXPECT_EQ(gamutFromName(gamutNames[i]), i);
    EXPECT_EQ(gammaFromName("Rec.709"), 7u);
    EXPECT_EQ(gamutFromName("Rec.709"), 1u);
    EXPECT_EQ(cameraModelFromName("Corvantine Camera 05"), 5u);
    EXPECT_EQ(cameraModelFromName("Corvantine Camera 08 C"), 8u);
    // Names must match exactly, including case, dots and trailing spaces.
    for (const char* name : {"rec.709", "Rec.709 ", "Rec709", ""}) {
        EXPECT_FALSE(gammaFromName(name)) << name;
        EXPECT_FALSE(gamutFromName(name)) << name;
        EXPECT_FALSE(cameraModelFromName(name)) << name;
    }
}

TEST(Names, AreKnownByTheirHash)
{
    EXPECT_EQ(hashFnv1a(""), 0x811C9DC5u);
    EXPECT_EQ(hashFnv1a("foobar"), 0xBF9CF968u);
    EXPECT_EQ(hashFnv1a("\xFF"), 0x7A0B824Eu) << "bytes above 127 are unsigned";
    EXPECT_TRUE(isKnownGammaName(hashFnv1a("Corvantine Custom")));
    EXPECT_TRUE(isKnownGammaName(0x2B7BC2C0)); // the other name of index 11
    EXPECT_FALSE(isKnownGammaName(hashFnv1a("Embedded")));
    EXPECT_TRUE(isKnownGamutName(hashFnv1a("ACES AP0")));
    EXPECT_TRUE(isKnownGamutName(0xF66107CD));
    // This hash was accepted as a gamma name above, so the two sets must not be mixed.
    EXPECT_FALSE(isKnownGamutName(0x2B7BC2C0));
}

} // namespace
} // namespace zelk
