/*
 * Checks the conversion between frame numbers and timecodes, as text in both directions and from a
 * packed number. In drop-frame timecode the first numbers of each minute are skipped, except in
 * every tenth minute, and no frame is lost. The tests cover single values, a whole hour in a round
 * trip, and texts that must be refused.
 */
#include "metadata/timecode.h"

#include <gtest/gtest.h>

namespace zelk::test {
namespace {

struct TimecodeCase {
    uint32_t frame;
    uint32_t rate;
    bool dropFrame;
    const char* text;
};

TEST(Timecode, ConvertsBothWays)
{
    // At 30 frames, two numbers are skipped per minute: frame 1800 is 00:01:00;02, and ten minutes
    // hold 18000 - 9 * 2 = 17982 frames. At 60 it is four, so 36000 - 36 = 35964. Above 100 frames
    // per second the last field may need three digits, as 225 = 120 + 105 shows.
    for (const auto& [frame, rate, dropFrame, text] : std::initializer_list<TimecodeCase>{
             {86400, 24, false, "01:00:00:00"},
             {86640, 24, false, "01:00:10:00"},
             {2591999, 30, false, "23:59:59:29"},
             {1799, 30, true, "00:00:59;29"},
             {1800, 30, true, "00:01:00;02"},
             {17982, 30, true, "00:10:00;00"},
             {107892, 30, true, "01:00:00;00"},
             {3600, 60, true, "00:01:00;04"},
             {35964, 60, true, "00:10:00;00"},
             {1441, 24, true, "00:01:00;01"}, // no numbers are dropped at this rate
             {99, 100, false, "00:00:00:99"},
             {225, 120, false, "00:00:01:105"},
         }) {
        EXPECT_EQ(frameToTimecodeText(frame, rate, dropFrame), text);
        EXPECT_EQ(timecodeTextToFrame(text, rate, dropFrame), frame) << text;
    }
}

TEST(Timecode, NamesEveryFrameOfAnHour)
{
    for (uint32_t rate : {30, 60}) {
        const uint64_t day = framesPerDay(rate, true);
        // Takes the last hour of the day, which has the largest frame numbers.
        for (uint64_t frame = day - day / 24; frame < day; ++frame)
            ASSERT_EQ(timecodeTextToFrame(frameToTimecodeText(frame, rate, true), rate, true), frame);
        // The first frame after a day begins again at zero.
        EXPECT_EQ(frameToTimecodeText(day, rate, true), "00:00:00;00");
    }
}

TEST(Timecode, RefusesWhatNamesNoFrame)
{
    for (const char* text : {"", "24:00:00:00", "00:60:00:00", "00:00:60:00", "00:00:00:30", "0a:00:00:00",
             "00-00:00:00", "00:00:00:0", "00:00:00:010", "00:00:00:100", "00:01:00:01"})
        EXPECT_FALSE(timecodeTextToFrame(text, 30, true)) << text;
    // At 60 frames the numbers 0 to 3 are skipped here, so 3 names no frame.
    EXPECT_FALSE(timecodeTextToFrame("00:01:00;03", 60, true));
    EXPECT_FALSE(timecodeTextToFrame("00:00:00:00", 0, false));
    // Points and semicolons separate fields as well as colons do. The semicolon doesn't turn on
    // drop-frame counting, the argument decides that.
    EXPECT_EQ(timecodeTextToFrame("01.00;00.00", 24, false), 86400);
}

TEST(Timecode, GivesATextWithoutARate)
{
    EXPECT_EQ(frameToTimecodeText(0, 0, false), "00:00:00:00");
}

// Each hexadecimal digit holds one decimal digit, with the hours in the highest byte. The top bit
// marks drop-frame: 0x80010002 is 00:01:00;02, which is frame 1800 at rate 30. At 24 nothing is
// skipped, so it is 1440 + 2.
TEST(Timecode, ReadsThePackedForm)
{
    EXPECT_EQ(timecodeToFrame(0x01000000, 24), 86400u);
    EXPECT_EQ(timecodeToFrame(0x23595929, 30), 2591999u);
    EXPECT_EQ(timecodeToFrame(0x80010002, 30), 1800u);
    EXPECT_EQ(timecodeToFrame(0x80010004, 60), 3600u);
    EXPECT_EQ(timecodeToFrame(0x80010002, 24), 1442u);
}

} // namespace
} // namespace zelk::test
