// Checks what callers rely on: the exported names, the values of the codes, and the header's list of metadata keys.

#include "corvantine_raw_api.h"
#include "metadata/metadata_keys.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <sstream>
#include <string>

namespace {

// Compares the built library and its public header with what callers depend on. The first test
// lets nm list the exported symbols, the second spells the codes as characters, and the third
// reads the key list out of the header's comments and holds it against the tables in the code.
// ZELK_LIBRARY and ZELK_HEADER must be defined by the build as string literals with the paths of
// the two files. A change to a name, code or key therefore has to be made here or in the header as
// well.
TEST(Library, ExportsItsInterfaceAndNothingElse)
{
    // The path becomes part of the command at compile time, and the quotes keep a path with spaces
    // together. The deleter pclose closes the pipe and waits for nm.
    const std::unique_ptr<FILE, int (*)(FILE*)> symbols(
        popen("nm --dynamic --defined-only --format=just-symbols \"" ZELK_LIBRARY "\"", "r"), pclose);
    std::set<std::string> exported;
    // The 1023 in the format below leaves one byte for the terminating zero; the two numbers must
    // change together.
    std::array<char, 1024> name;
    while (fscanf(symbols.get(), "%1023s", name.data()) == 1) exported.insert(name.data());
    // The sets must be equal, so a missing name fails the test just as an additional one does. The
    // Variant, SafeArray and CF functions have the names of system functions on Windows and macOS,
    // but here the library defines them itself.
    const std::set<std::string> expected = {"CreateCorvantineRawFactoryInstance", "VariantInit", "VariantClear",
        "SafeArrayCreate", "SafeArrayDestroy", "SafeArrayGetLBound", "SafeArrayGetUBound", "SafeArrayGetVartype",
        "SafeArrayAccessData", "SafeArrayUnaccessData", "CFStringCreateWithCString", "CFStringCreateCopy",
        "CFStringGetCString", "CFStringGetLength", "CFStringGetMaximumSizeForEncoding", "CFRelease"};
    EXPECT_EQ(exported, expected);
}

TEST(Library, CodesKeepTheirValues)
{
    // Writes each code as a space and its four bytes, highest first: 0x63707562 becomes " cpub".
    // The first space is cut off at the end, which needs at least one code, since substr(1) throws
    // on an empty string.
    const auto spell = [](std::initializer_list<uint32_t> codes) {
        std::string text;
        for (const uint32_t code : codes)
            text += {' ', char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
        return text.substr(1);
    };
    EXPECT_EQ(spell({ZelkPipelineCpu, ZelkPipelineMetal, ZelkPipelineCuda, ZelkPipelineOpenCL, ZelkPipelineReference,
                  ZelkPipelineHalide}),
        "cpub metl cuda opcl reff hald");
    EXPECT_EQ(spell({ZelkResourceTypeHost, ZelkResourceTypeMetal, ZelkResourceTypeCuda, ZelkResourceTypeOpenCL,
                  ZelkResourceTypeReference, ZelkResourceTypeHalide}),
        "cpub metb cudb oclb refb halb");
    EXPECT_EQ(spell({ZelkResourceUsageHost, ZelkResourceUsageDevice, ZelkResourceUsageHostToDevice}), "rcwc rgwg rgwc");
    EXPECT_EQ(spell({ZelkResourceFormatRgba8, ZelkResourceFormatBgra8, ZelkResourceFormatRgb16,
                  ZelkResourceFormatRgba16, ZelkResourceFormatBgra16, ZelkResourceFormatPlanar16,
                  ZelkResourceFormatRgbFloat, ZelkResourceFormatPlanarFloat, ZelkResourceFormatBgraFloat}),
        "rgba bgra 16il 16al 16la 16pl f32s f32p f32a");
    // The flipped scales are the plain ones spelled backwards, as in full and lluf.
    EXPECT_EQ(spell({ZelkResolutionScaleFull, ZelkResolutionScaleHalf, ZelkResolutionScaleQuarter,
                  ZelkResolutionScaleEighth, ZelkResolutionScaleFullFlipped, ZelkResolutionScaleHalfFlipped,
                  ZelkResolutionScaleQuarterFlipped, ZelkResolutionScaleEighthFlipped}),
        "full half qrtr eith lluf flah rtrq htie");
    EXPECT_EQ(spell({ZelkAnamorphicDefault, ZelkAnamorphicDisabled, ZelkAnamorphic133, ZelkAnamorphic150,
                  ZelkAnamorphic166, ZelkAnamorphic180, ZelkAnamorphic200}),
        "dflt dsbl 133x 15x_ 166x 18x_ 2x__");
    EXPECT_EQ(
        spell({ZelkClipAttributeGamma, ZelkClipAttributeGamut, ZelkClipAttributeColourScience,
            ZelkClipAttributeHighlightRecovery, ZelkClipAttributeGamutCompression, ZelkClipAttributeContrast,
            ZelkClipAttributeSaturation, ZelkClipAttributeMidpoint, ZelkClipAttributeHighlights,
            ZelkClipAttributeShadows, ZelkClipAttributeBlackLevel, ZelkClipAttributeWhiteLevel,
            ZelkClipAttributeVideoBlackLevel, ZelkClipAttributeLutMode, ZelkClipAttributeSidecarLutName,
            ZelkClipAttributeSidecarLutTitle, ZelkClipAttributeSidecarLutSize, ZelkClipAttributeSidecarLutData,
            ZelkClipAttributeEmbeddedLutName, ZelkClipAttributeEmbeddedLutTitle, ZelkClipAttributeEmbeddedLutSize,
            ZelkClipAttributeEmbeddedLutData, ZelkClipAttributeAnalogGain, ZelkClipAttributeAnalogGainIsConstant}),
        "gama gamt csgn hlry gace tcon tsat tmid thih tsha tblk twit tvbl "
        "lutm scln sclt scls scld emln emlt emls emld gain agic");
    EXPECT_EQ(spell({ZelkFrameAttributeKelvin, ZelkFrameAttributeTint, ZelkFrameAttributeExposure,
                  ZelkFrameAttributeIso, ZelkFrameAttributeAnalogGain}),
        "wbkv wbtn expo fiso agpf");
}

TEST(Library, HeaderListsEveryMetadataKey)
{
    // Multisets, so that a key listed twice in the header does not pass for one.
    std::multiset<std::string> listed, known;
    std::ifstream header(ZELK_HEADER);
    std::string group, type;
    for (std::string line; std::getline(header, line);) {
        if (!line.starts_with("//   ")) {
            // A heading such as "// Of a clip, to read and set:" opens a group and is kept without
            // its first eight characters but with its colon. Any other line that is not indented
            // closes the group, so indented comments elsewhere in the header are skipped.
            group = line.starts_with("// Of a ") && line.ends_with(':') ? line.substr(8) : "";
        } else if (!group.empty()) {
            std::istringstream words(line.substr(5));
            // A word right after the indentation is a type. A further space there means that the
            // line goes on with names of the type above, which is why type outlives the loop's
            // turn.
            if (line[5] != ' ') words >> type;
            for (std::string name; words >> name;) listed.insert(group + ' ' + type + ' ' + name);
        }
    }

    const auto add = [&](const std::string& group, const auto& key) {
        // Indexed by the number of the value type, so the entries must keep the order of that
        // enumeration. Two of its types are both called String in the header.
        constexpr const char* types[] = {
            "U8[]", "U16", "U32", "U32[2]", "S16", "S32", "Float32", "Float32[2]", "String", "String"};
        known.insert(group + ": " + types[size_t(key.valueType)] + ' ' + key.name);
    };
    for (const auto& key : zelk::clipMetadataKeyInfo()) {
        // These words must match the header's headings exactly, as they become part of the
        // compared text.
        const std::string use = key.sidecarWritable ? "clip, to read and set" : "clip, to read only";
        add(key.internal ? use + " and not meant for users" : use, key);
    }
    for (const auto& key : zelk::frameMetadataKeyInfo())
        add(key.editable ? "frame, to read and set" : "frame, to read only", key);
    // The order within the header does not matter, but a wrong type or group fails like a missing
    // key.
    EXPECT_EQ(listed, known);
}

} // namespace
