/*
 * Feeds small sidecar documents from memory to readSidecar and checks the returned status, the
 * reported lines and the values left in the cache. The values are seen through writeSidecar, so a
 * test compares them as one compact text in the writer's order. Many cases sit in tables that run
 * through read(), and the LUT cases build their documents with lut(). The last three tests try
 * what the reader withstands: a stream that throws, very deep nesting and random damage.
 */
#include "fuzz.h"
#include "sidecar/sidecar_reader.h"
#include "sidecar/sidecar_writer.h"
#include "test_clip.h"

#include <cerrno>
#include <gtest/gtest.h>
#include <sstream>
#include <system_error>

namespace zelk::test {
namespace {

struct Reading {
    ZelkSidecarReadStatus status;
    std::string reports;
    std::string values; // as the writer gives them, without white space
};

Reading read(const std::string& text, const ZelkSidecarClip& clip = testClip())
{
    std::stringbuf input(text);
    Reports reports;
    ZelkSidecarCache cache;
    const ZelkSidecarReadStatus status = readSidecar(input, "clip.sidecar", clip, &reports, cache);
    std::string values = writeSidecar(cache, clip);
    // This takes white space out of strings as well, so the numbers of a LUT run together in the
    // expected values: "0 0 1" is seen as 0.0000000.0000001.000000.
    std::erase_if(values, [](char c) { return c == '\n' || c == '\t' || c == ' '; });
    return {status, reports.text, values};
}

// The loop below binds these fields by their order, not by their names.
struct ReadingCase {
    const char* text;
    const char* values;
    const char* reports;
};

// Every row succeeds, with or without warnings. Whole-number fields lose a fraction (1.9 becomes
// 1, 1600.5 becomes 1600), keys in another spelling count but are reported with their line, and
// keyframes come back in order of time. A second "iso" passes after an empty one, while after a
// filled one it stops the reading, as StopsWithTheCause expects.
TEST(SidecarReader, TakesWhatItKnows)
{
    for (const auto& [text, values, reports] : std::initializer_list<ReadingCase>{
             {"{}", "{}", ""},
             {"{\"scene\": \"5\\tb\"}", "{\"scene\":\"5\\tb\"}", ""},
             {"{\"safe_area\": [90, 1.5e1], \"scene\": null}", "{\"safe_area\":[90.000000,15.000000]}", ""},
             {"{\"anamorphic_enable\": 1.9}", "{\"anamorphic_enable\":1}", ""},
             {"{\n\"Reel Name\": \"A\",\n\"SCENE\": \"B\"}", "{\"reel_name\":\"A\",\"scene\":\"B\"}",
                 "warning2 Reel Name\nwarning3 SCENE\n"},
             {"{\"iso\": {\"01:00:00:00\": 200, \"01.00:00;10\": 1600.5, \"01:00:00:05\": null}}",
                 "{\"iso\":{\"01:00:00:00\":200,\"01:00:00:05\":null,\"01:00:00:10\":1600}}", ""},
             {"{\"white_balance_tint\": {\"01:00:00:00\": -15}, \"aperture\": {\"01:00:00:01\": \"f/2.8\"}}",
                 "{\"aperture\":{\"01:00:00:01\":\"f/2.8\"},\"white_balance_tint\":{\"01:00:00:00\":-15}}", ""},
             {"{\"iso\": {}, \"iso\": {\"01:00:00:00\": 200}}", "{\"iso\":{\"01:00:00:00\":200}}", ""},
             {"{\"safe_area\": [0.0e-50, 2e-38]}", "{\"safe_area\":[0.000000,0.000000]}", ""},
             {"{\"scene\": \"1\", \"locked\": false}", "{\"scene\":\"1\"}", "warning1 locked\n"},
             {"{\"scene\": \"1\", \"iso\": true}", "{\"scene\":\"1\"}", ""},
         }) {
        const Reading reading = read(text);
        EXPECT_EQ(reading.status, ZelkSidecarReadStatus::Success) << text;
        EXPECT_EQ(reading.values, values);
        EXPECT_EQ(reading.reports, reports);
    }
}

// Puts each member before a good "take", so a "take" at the end of the values proves that the
// reader went on. Several rows lie right at a limit: 2147483648 is one more than a signed 32-bit
// integer holds, and -0.01E-38 is below the smallest normal float of about 1.18E-38. At 24 frames
// a second, 00:59:59:23 is the frame before the clip's start, and 01:00:00:24 names a frame that
// no second has.
TEST(SidecarReader, PassesOverWhatItCannotUse)
{
    const std::string last = "\"take\": \"7\"}";
    for (const auto& [member, warnings] : std::initializer_list<std::pair<const char*, const char*>>{
             {"\"colour\": 1", "warning1 colour\n"},
             {"\"colour\": {\"a\": [1, null, \"x\"], \"b\": {}}", nullptr}, // deeper than that stops the reading
             {"\"colour\": {\"a\": [1, null, \"x\"], \"b\": 1}", "warning1 colour\n"},
             {"\"anamorphic_enable\": \"1\"", "warning1 1\n"},
             {"\"anamorphic_enable\": 70000", "warning1 70000\n"},
             {"\"anamorphic_enable\": 2", "warning1 2\n"},
             {"\"anamorphic_enable\": 99999999999999999999", "warning1 99999999999999999999\n"},
             {"\"tone_curve_contrast\": 1e99", "warning1 1e99\n"},
             {"\"exposure\": {\"01:00:00:00\": -0.01E-38}", "warning1 -0.01E-38\n"},
             {"\"sensor_rate\": {\"01:00:00:00\": [2147483648, 1]}", "warning1 2147483648\n"},
             {"\"rotation\": \"Left\"", "warning1 Left\n"},
             {"\"safe_area\": [1e99, 2]", "warning1 1e99\n"},
             {"\"safe_area\": [2, 1e-50]", "warning1 1e-50\n"},
             {"\"safe_area\": [1]", "warning1 PARSE FAILURE\n"},
             {"\"safe_area\": null", ""},
             {"\"reel_name\": \"A\", \"scene\": []", "warning1 PARSE FAILURE\n"},
             {"\"iso\": {\"00:59:59:23\": 200, \"1:00\": [200], \"01:00:00:24\": 200}",
                 "warning1 00:59:59:23\nwarning1 1:00\nwarning1 01:00:00:24\n"},
             {"\"exposure\": {\"01:00:00:00\": \"x\", \"01:00:00:01\": 6}", "warning1 x\nwarning1 6\n"},
             {"\"camera_id\": 1", nullptr},
         }) {
        const Reading reading = read("{" + std::string(member) + ", " + last);
        // A null in place of the warnings marks a member that has to stop the reading. Then only
        // the status is checked.
        if (!warnings) {
            EXPECT_EQ(reading.status, ZelkSidecarReadStatus::ParseFailure) << member;
            continue;
        }
        EXPECT_EQ(reading.status, ZelkSidecarReadStatus::Success) << member;
        EXPECT_EQ(reading.reports, warnings);
        // Only the end is compared, because a row may leave a value of its own in front, as
        // "reel_name" does beside a broken "scene".
        EXPECT_TRUE(reading.values.ends_with("\"take\":\"7\"}")) << reading.values;
    }
}

// Every text in the table fails, and a PARSE FAILURE line follows the reports listed as `causes`.
// Where `causes` is empty, that line is the only report. A repeated key is such a case, even if
// the first value was null or both are equal. Lengths have limits too: 4096 characters are too
// many for "scene" and 24 are too many for "aperture".
TEST(SidecarReader, StopsWithTheCause)
{
    const std::string longText(70'000, 'x');
    for (const auto& [text, causes] : std::initializer_list<std::pair<std::string, std::string>>{
             {"[", "error1 [\n"},
             {"{\"scene\":\n5}", "error2 5\n"},
             {"{\"scene\": {}}", "error1 {\n"},
             {"{\"scene\": true, \"take\": \"1\"}", "error1 take\n"},
             {"{\"scene\": true}", "error1 }\n"},
             {"{\"colour\": false, \"take\": \"1\"}", "warning1 colour\nerror1 take\n"},
             {"{\"colour\": {\"a\": true}}", "warning1 colour\nerror1 }\n"},
             {"{\"scene\": \"1\", \"scene\": \"1\"}", ""},
             {"{\"scene\": null, \"scene\": \"1\"}", ""},
             {"{\"iso\": {\"01:00:00:00\": 200}, \"iso\": {}}", ""},
             {"{\"scene\": \"a\\\"b\"}", "warning1 a\"b\n"},
             {"{\"scene\": \"" + std::string(4096, 'x') + "\"}", "warning1 " + std::string(4096, 'x') + '\n'},
             {"{\"aperture\": {\"01:00:00:00\": \"123456789012345678901234\"}}", "warning1 123456789012345678901234\n"},
             {"{\"safe_area\": [1, 2, 3]}", "error1 3\n"},
             {"{\"safe_area\": [null]}", "error1 null\n"},
             {"{\"exposure\": 1.5}", "error1 1.5\n"},
             {"{\"exposure\": {\"01:00:00:00\": {}}}", "error1 {\n"},
             {"{\"colour\": {\"a\": {}}}", "warning1 colour\nerror1 {\n"},
             {"{\"colour\": [[]]}", "warning1 colour\nerror1 [\n"},
             {"{\"camera_id\": \"1\"}", ""},
             {"{\"internal_nd\": {\"01:00:00:00\": 1}}", ""},
             {"{\"sensor_rate\": {\"01:00:00:00\": [2147483647, -1]}}", ""},
             {"{}\n\n{}", ""},
         }) {
        const Reading reading = read(text);
        EXPECT_EQ(reading.status, ZelkSidecarReadStatus::ParseFailure) << text;
        // Works out the line on which the reader stops: 3 for the text with a second document
        // behind a blank line, 1 for a text without a line break, and 2 for the one that breaks
        // before its 5.
        const std::string line = text.ends_with("\n\n{}") ? "3" : text.find('\n') == text.npos ? "1" : "2";
        EXPECT_EQ(reading.reports, causes + "error" + line + " PARSE FAILURE\n");
    }
    EXPECT_EQ(read("\n\"" + longText + '"').reports, "error2 ALLOCATION FAILURE\n");

    // An empty input fails without any report, whereas a lone opening brace succeeds in
    // KeepsWhatStandsBeforeABreak.
    const Reading empty = read("");
    EXPECT_EQ(empty.status, ZelkSidecarReadStatus::ParseFailure);
    EXPECT_EQ(empty.reports, "");
}

TEST(SidecarReader, FollowsTheCamera)
{
    ZelkSidecarClip clip = testClip();
    clip.calibration = findCameraCalibration(8, 1, 5); // refuses changes of ISO, white balance and highlight recovery
    for (const char* text : {"{\"highlight_recovery\": 1}", "{\"iso\": {\"01:00:00:00\": 800}}",
             "{\"white_balance_kelvin\": {\"01:00:00:00\": 5600}}"}) {
        // The same text is read for both cameras, so the failure below can only come from the
        // calibration.
        EXPECT_EQ(read(text).reports, "");
        EXPECT_EQ(read(text, clip).reports, "error1 PARSE FAILURE\n");
    }
}

TEST(SidecarReader, CountsOnAfterMidnight)
{
    ZelkSidecarClip clip = testClip();
    // A day has 86400 * 24 frames, so this is its last one, number 2073599. The clip's three
    // frames are 23:59:59:23, 00:00:00:00 and 00:00:00:01, which makes 00:00:00:02 the first one
    // beyond its end.
    clip.startFrame = 86400 * 24 - 1; // 23:59:59:23
    clip.frameCount = 3;
    const Reading reading = read("{\"iso\": {\"23:59:59:23\": 200, \"00:00:00:01\": 400, \"00:00:00:02\": 800}}", clip);
    // The order is that of the clip, not that of the clock: 23:59:59:23 stays ahead of
    // 00:00:00:01.
    EXPECT_EQ(reading.values, "{\"iso\":{\"23:59:59:23\":200,\"00:00:00:01\":400}}");
    EXPECT_EQ(reading.reports, "warning1 00:00:00:02\n");
}

TEST(SidecarReader, KeepsWhatStandsBeforeABreak)
{
    const std::string document = "{\"scene\": \"1\", \"iso\": {\"01:00:00:00\": 200}}";
    // Cuts the document at every place but the very start, since an empty text counts as a
    // failure.
    for (size_t length = 1; length < document.size(); ++length) {
        const Reading reading = read(document.substr(0, length));
        EXPECT_EQ(reading.status, ZelkSidecarReadStatus::Success);
        EXPECT_EQ(reading.reports, "");
        // The first comma has index 13, so a piece of 13 characters just includes the closing
        // quote of "1". From that length on the value has to be there.
        EXPECT_EQ(reading.values.find("\"scene\":\"1\"") != std::string::npos, length >= document.find(','));
        // The first closing brace has index 41, so only the longest piece, with 42 characters,
        // contains it.
        EXPECT_EQ(reading.values.find("200") != std::string::npos,
            length > document.find('}')); // the reader knows a number's end only by what follows
    }
}

std::string lut(const std::string& data, const char* size = "2", const char* end = "}")
{
    return "{\"post_3dlut_sidecar_name\": \"n\", \"post_3dlut_sidecar_size\": " + std::string(size) +
           ",\n\"post_3dlut_sidecar_data\": " + data + end;
}

// Size 2 asks for 2 x 2 x 2 = 8 lines of three numbers. `lines` has seven of them, and each case
// adds the eighth or spoils something. A fault drops the name and the size together with the data,
// without a report, and the reader goes on to "take".
TEST(SidecarReader, TakesALutOrNothingOfIt)
{
    const std::string lines = "0 0 0\n\t\t1 0 0\n0 1 0 \r\n1e0 1.0 -0\n0 0 1\n1 0 1\n0 1 1\n";
    const std::string whole = read(lut('"' + lines + "1 1 1\"")).values;
    EXPECT_TRUE(whole.starts_with("{\"post_3dlut_sidecar_name\":\"n\",\"post_3dlut_sidecar_size\":2,"
                                  "\"post_3dlut_sidecar_data\":\"0.0000000.0000000.0000001.0000000.000000"))
        << whole;
    EXPECT_EQ(read(lut('"' + lines + "1 1 1", "2", "")).values, whole); // cut off after the last line
    EXPECT_EQ(read(lut('"' + lines + "1 1 1\"", "2", ",\n\"colour\": 1}")).reports, "warning10 colour\n");

    for (const std::string& text : {
             lut('"' + lines + '"', "2", ", /*\n1 1 1\n*/ \"take\": \"1\"}"), // lines behind the string don't count
             lut('"' + lines + "1 1\"", "2", ", \"take\": \"1\"}"),
             lut('"' + lines + "1 1 1 1\"", "2", ", \"take\": \"1\"}"),
             lut('"' + lines + "1 1 -\"", "2", ", \"take\": \"1\"}"),
             lut('"' + lines + "1 1 1\"", "65535", ", \"take\": \"1\"}"),
             lut('"' + lines + "1 1 1\"", "0", ", \"take\": \"1\"}"),
             lut('"' + lines + "1 1 1\"", "null", ", \"take\": \"1\"}"),
             lut("null", "2", ", \"take\": \"1\"}"),
             lut("\"\"", "2", ", \"take\": \"1\"}"),
         }) {
        const Reading reading = read(text);
        EXPECT_EQ(reading.status, ZelkSidecarReadStatus::Success) << text;
        EXPECT_EQ(reading.values, "{\"take\":\"1\"}");
        EXPECT_EQ(reading.reports, "");
    }
}

// Size 1 asks for one line of three numbers. Letters are passed over, but a digit behind them
// counts, so "x1" supplies the last number of the second row. Infinity and NaN count in any of the
// spellings here, but not as a part of "info", "nano" or "Conan". The last row has four numbers,
// so nothing of its LUT remains.
TEST(SidecarReader, TellsNumbersFromWordsInALut)
{
    for (const auto& [line, numbers] : std::initializer_list<std::pair<std::string, std::string>>{
             {"0 0 1 origin", "0.0000000.0000001.000000"},
             {"in 0 info nano 0 Conan x1", "0.0000000.0000001.000000"},
             {"inf -inf nan", "inf-infnan"},
             {"Infinity NaN, 1", "infnan1.000000"},
             {"0 0 1 inf", ""},
         }) {
        const std::string values = read(lut('"' + line + '"', "1")).values;
        // The quote in front of the numbers makes sure that no further number comes before them.
        EXPECT_TRUE(values.ends_with(numbers.empty() ? "{}" : '"' + numbers + "\"}")) << line << ": " << values;
    }
}

// The reader goes back to a LUT's numbers when it has read everything else.
TEST(SidecarReader, PassesAReadErrorInALutOn)
{
    struct FailsAfterASeek : std::stringbuf {
        using std::stringbuf::stringbuf;
        pos_type seekpos(pos_type position, std::ios::openmode) override
        {
            // Claims success but leaves the read position alone. A real seek would let the buffer
            // serve the text again from memory, without a call of underflow and so without the
            // error.
            hasSought = true;
            return position;
        }
        int_type underflow() override
        {
            if (hasSought) throw std::system_error(EIO, std::system_category());
            return std::stringbuf::underflow();
        }
        bool hasSought = false;
    } input(lut("\"0 0 0\"", "1"));
    Reports reports;
    ZelkSidecarCache cache;
    EXPECT_THROW(readSidecar(input, "", testClip(), &reports, cache), std::system_error);
}

TEST(SidecarReader, SurvivesDeepNesting)
{
    std::string text;
    for (int i = 0; i < 300'000; ++i) text += "{\"post_3dlut_sidecar_data\":";
    // Succeeds because the text merely breaks off after a colon. A reader that called itself for
    // each of the 300,000 levels could run out of stack here.
    EXPECT_EQ(read(text).status, ZelkSidecarReadStatus::Success);
    // Here a brace follows a brace where a key is due, so this is a failure and not a document cut
    // short.
    EXPECT_EQ(read(std::string(1'000'000, '{')).status, ZelkSidecarReadStatus::ParseFailure);
}

// Whatever is read from a damaged document can be written and read again.
TEST(SidecarReader, SurvivesDamage)
{
    const std::string whole = R"({
	"scene": "a\tb\u0001", // é
	"safe_area": [90.000000, -1.500000],
	"anamorphic_enable": 1,
	"tone_curve_contrast": 1.500000,
	"post_3dlut_sidecar_name": "n",
	"post_3dlut_sidecar_size": 1,
	"post_3dlut_sidecar_data": "0.000000 1.000000 0.500000",
	"colour": {"a": [1, null]},
	"aperture": {
		"01:00:00:00": "f/2.8",
		"01:00:10:00": null
	},
	"iso": {
		"01:00:00:00": 200,
		"01:00:10:00": 1600
	},
	"white_balance_tint": {
		"01:00:00:00": -15
	}
})";
    // Holds the marks of JSON and of comments, parts of numbers, and 0xC3, which starts a two-byte
    // UTF-8 character and lacks its second byte.
    const std::string_view fragments = "{}[]:,\"\\/*0-.e \n\xC3";
    int successes = 0;
    fuzz(100'000, [&](std::mt19937& random, uint32_t) {
        // `end` must not be 0. The text cannot become empty, since at most three changes remove at
        // most 39 bytes each.
        const auto below = [&](size_t end) { return random() % end; };
        std::string text = whole;
        for (size_t changes = 1 + below(3); changes > 0; --changes) {
            const size_t position = below(text.size());
            switch (below(4)) {
            case 0:
                text[position] = char(below(256));
                break;
            case 1:
                text[position] = fragments[below(fragments.size())];
                break;
            case 2:
                text.erase(position, below(40));
                break;
            default:
                text.insert(position, text.substr(below(text.size()), below(200)));
            }
        }
        // An empty result stands for a failure. It can't be mistaken for an empty cache, which the
        // writer gives as a pair of braces.
        const auto rewrite = [](const std::string& document) -> std::string {
            std::stringbuf input(document);
            ZelkSidecarCache cache;
            const bool success = readSidecar(input, "", testClip(), nullptr, cache) == ZelkSidecarReadStatus::Success;
            return success ? writeSidecar(cache, testClip()) : "";
        };
        const std::string written = rewrite(text);
        if (written.empty()) return;
        ++successes;
        // Compares the second writing with the first and not with the damaged text, because
        // reading drops comments and unknown members. One round must reach a form that no longer
        // changes.
        ASSERT_EQ(rewrite(written), written) << text;
    });
    // Without this, the test would also pass if nearly all documents failed and the comparison
    // above hardly ever ran.
    EXPECT_GT(successes, 10'000);
}

} // namespace
} // namespace zelk::test
