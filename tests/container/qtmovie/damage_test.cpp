// Each row of the table below breaks a movie in one place and says how much of it can still be read. The last test
// breaks movies at random: they must not crash the reader.

#include "clip_maker.h"
#include "container/qtmovie/bytes.h"
#include "container/qtmovie/qt_movie_reader.h"
#include "fuzz.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>
#include <map>
#include <stdexcept>

namespace CVNQTMovie {
namespace {

// The summary that examine() makes of a movie. For example, "v!stmm8" says that five tracks were
// found, that reading the video track failed, and that eight metadata items were listed. "refused"
// in place of the letters says that open() threw.
struct Outcome {
    std::string tracks; // a letter for each, with "!" when not all of it can be read, and the number of metadata items
    std::string reason; // of the first failure
};

// Reads everything that a track shows, or throws.
void readTrack(QTMovieReader& reader, uint32_t index, uint64_t fileSize)
{
    // Damaged tables can claim billions of samples, so the walk is bounded. Reaching the bound is
    // not a failure.
    constexpr int mostLookups = 200;
    const ReaderTrack& track = reader.tracks()[index];
    uint64_t time = 0;
    for (int i = 0; i < mostLookups; ++i) {
        const SampleRun found = reader.lookupSamples(index, time, 1000);
        EXPECT_LE(found.byteCount, fileSize) << "callers make buffers of this size";
        Bytes buffer(found.byteCount);
        if (found.count != 0) reader.readSampleData(index, found.firstSample, found.count, buffer);
        // Each look-up starts where the last run ended. A run that does not reach beyond time
        // would make the loop ask for the same place again.
        if (found.time + found.duration <= time) break; // the end
        time = found.time + found.duration;
    }
    // The largest time there is: adding even 1 to it wraps to 0. The look-up may find nothing, but
    // if it throws std::invalid_argument the track is marked "!".
    reader.lookupSamples(index, ~uint64_t(0), 1);
    // getMediaSamples reads whole blocks, so the bytes wanted can grow by up to a block at each
    // end.
    Bytes blocks(fileSize + 2 * reader.blockSize());
    if (track.type == TrackType::TimedMetadata) reader.getMediaSamples(index, 1, track.sampleCount, blocks);
    EXPECT_LE(reader.largestSampleSize(index), fileSize);
}

// A failure in one track is noted and the next track is still tried, so a row of the table can
// show that damage stays where it was done.
Outcome examine(const std::string& path)
{
    QTMovieReader reader;
    try {
        reader.open(path.c_str());
    } catch (const std::invalid_argument& error) {
        return {"refused", error.what()};
    }
    const uint64_t fileSize = reader.file().size();
    Outcome outcome;
    for (uint32_t i = 0; i < reader.tracks().size(); ++i) {
        // The type's number picks the letter: v for 0, s for 1, t for 2, m for 3. The string must
        // follow the order of TrackType, or the outcomes in the table no longer match.
        outcome.tracks += "vstm"[size_t(reader.tracks()[i].type)];
        uint8_t extension[16];
        // The result does not matter here. The call stands outside the try block, so an exception
        // would leave examine() instead of adding "!".
        reader.findSampleDescriptionExtension(i, code("bfdn"), extension);
        try {
            readTrack(reader, i, fileSize);
        } catch (const std::invalid_argument& error) {
            outcome.tracks += '!';
            if (outcome.reason.empty()) outcome.reason = error.what();
        }
    }
    size_t items = 0;
    // Also outside a try block: once a movie has opened, listing its items is expected to end
    // without an exception, however the lists are damaged.
    for (MovieMetadataIterator item = reader.movieMetadata(); !item.atEnd(); item.next()) {
        char name[128];
        item.readKeyName(name);
        EXPECT_LE(item.valueOffset() + item.valueSize(), fileSize);
        ++items;
    }
    outcome.tracks += std::to_string(items);
    return outcome;
}

// These are compared with the whole text of the exception, so a change of wording in the reader
// needs the same change here.
constexpr const char* notInRange = "Invalid entry, sample not in range";
constexpr const char* unreadable = "Failed reading sample data, corrupt file?";
constexpr const char* noChunk = "Invalid chunk index";
constexpr const char* noSize = "unknown sample size, unsupported";
constexpr const char* noMovieHeader = "No mvhd atom found, corrupt file?";
constexpr const char* badMovieHeader = "Failed reading mvhd atom, corrupt file?";
constexpr const char* noKeys = "Missing 'keys' child atom, file corrupt?";
constexpr const char* noItems = "Missing 'ilst' child atom, file corrupt?";
constexpr const char* cutShort = "Failed reading atom header, corrupt file?";
constexpr const char* incomplete = "Incomplete atom, corrupt file?";
constexpr const char* twoHeaders = "Only support one mvhd atom, corrupt file?";

constexpr uint32_t cutHere = 0xC07C07; // as a value: the file is cut off here

// Writes a value of 32 bits over a place in an atom. The name of a sample table begins with its track.
struct Damage {
    // Either a path such as "moov/trak:1", where the number counts from 0 among atoms of one name,
    // or a track and a table such as "video stsz", which wholePath() expands.
    std::string atom;
    size_t offset; // from the atom's first byte
    uint32_t value;
    std::string outcome; // as examine() returns it
    // Left empty, it demands that nothing failed.
    std::string reason = "";
};

// The intact movie gives "vstmm8". A missing letter means that open() passed the track over, a "!"
// that the track was listed but could not be read, and "0" that the movie opened without tracks or
// items. For example, the video track has 7 - 2 = 5 samples. A size count of 6 at "video stsz" 16
// asks for more entries than the atom holds, so the track is dropped, while a count of 0 keeps the
// track but leaves its samples out of range.
const Damage damages[] = {
    // The top level. An atom begins with its size and type.
    {"wide", 0, 0, "0"},
    {"wide", 0, 1, "0"},
    {"wide", 0, 0xFFFFFFFF, "0"},
    {"mdat", 0, 0, "0"},
    {"mdat", 0, 7, "0"},
    {"moov", 0, 0, "0"},
    {"moov", 0, 1, "refused", noMovieHeader},
    {"moov", 0, 8, "refused", noMovieHeader},
    {"moov", 0, 100, "0"},
    {"moov", 0, 0xFFFFFFFF, "refused", cutShort},
    {"moov", 4, code("free"), "0"},
    {"moov", 0, cutHere, "0"},
    {"moov", 4, cutHere, "refused", cutShort},
    {"moov", 8, cutHere, "refused", cutShort},
    {"moov", 60, cutHere, "refused", badMovieHeader},
    // The movie, with its time scale at 20
    {"moov/mvhd", 0, 0, "refused", noMovieHeader},
    {"moov/mvhd", 0, 8, "0"},
    {"moov/mvhd", 4, code("free"), "refused", noMovieHeader},
    {"moov/mvhd", 20, 0, "refused", badMovieHeader},
    {"moov/mvhd", 20, 0xFFFFFFFF, "vstmm8"},
    {"moov/trak", 4, code("mvhd"), "refused", twoHeaders},
    {"moov/trak", 0, 0, "0"},
    {"moov/trak", 0, 8, "stmm8"},
    {"moov/trak", 0, 0xFFFFFFFF, "v0"},
    {"moov/trak:1", 4, code("meta"), "refused", noKeys},
    {"moov/trak:1", 40, cutHere, "refused", cutShort},
    {"moov/trak:3", 40, cutHere, "refused", cutShort},
    // Metadata: the key count at 12, then the first key; the first item at 8, with its key
    {"moov/meta", 0, 8, "refused", noKeys},
    {"moov/meta/keys", 4, code("free"), "refused", noKeys},
    {"moov/meta/ilst", 4, code("free"), "refused", noItems},
    {"moov/meta/keys", 0, 0, "refused", noKeys},
    {"moov/meta/keys", 0, 12, "refused", incomplete},
    {"moov/meta/keys", 0, 0xFFFFFFFF, "refused", noItems},
    {"moov/meta/keys", 12, 0, "vstmm0"},
    {"moov/meta/keys", 12, 3, "vstmm3"},
    {"moov/meta/keys", 12, 0xFFFFFFFF, "vstmm8"},
    {"moov/meta/keys", 16, 7, "vstmm0"},
    {"moov/meta/keys", 16, 0xFFFFFFFF, "vstmm0"},
    {"moov/meta/ilst", 0, 8, "vstmm0"},
    {"moov/meta/ilst", 0, 0xFFFFFFFF, "vstmm8"},
    {"moov/meta/ilst", 8, 0, "vstmm0"},
    {"moov/meta/ilst", 8, 0xFFFFFFFF, "vstmm0"},
    {"moov/meta/ilst", 12, 0, "vstmm7"},
    {"moov/meta/ilst", 12, 0xFFFFFFFF, "vstmm7"},
    {"moov/meta/ilst", 30, cutHere, "vstmm0"},
    {"moov/meta/keys", 30, cutHere, "refused", cutShort},
    // A track: its duration at 28; the edit count at 12, then two edits; the time scale at 20; the handler at 16
    {"moov/trak/tkhd", 0, 91, "stmm8"},
    {"moov/trak/tkhd", 4, code("free"), "stmm8"},
    {"moov/trak/tkhd", 28, 0, "vstmm8"},
    {"moov/trak/tkhd", 28, 0xFFFFFFFF, "stmm8"},
    {"moov/trak:2/tkhd", 84, 0xFFFFFFFF, "vsmm8"},
    {"moov/trak/tref", 0, 16, "stmm8"},
    {"moov/trak/edts/elst", 12, 0, "vstmm8"},
    {"moov/trak/edts/elst", 12, 3, "stmm8"},
    {"moov/trak/edts/elst", 12, 0xFFFFFFFF, "stmm8"},
    {"moov/trak/edts/elst", 16, 0, "vstmm8"},
    {"moov/trak/edts/elst", 16, 0xFFFFFFFF, "vstmm8"},
    {"moov/trak/edts/elst", 32, 0x7FFFFFFF, "vstmm8"},
    {"moov/trak/edts/elst", 36, 0, "v!stmm8", notInRange},
    {"moov/trak/edts/elst", 36, 0xFFFF0000, "vstmm8"},
    {"moov/trak/mdia", 4, code("free"), "stmm8"},
    {"moov/trak/mdia/mdhd", 0, 31, "stmm8"},
    {"moov/trak/mdia/mdhd", 20, 0, "stmm8"},
    {"moov/trak/mdia/mdhd", 20, 1, "vstmm8"},
    {"moov/trak/mdia/mdhd", 20, 0xFFFFFFFF, "stmm8"},
    {"moov/trak/mdia/hdlr", 4, code("free"), "stmm8"},
    {"moov/trak/mdia/hdlr", 0, 20, "stmm8"},
    {"moov/trak/mdia/hdlr", 16, code("text"), "stmm8"},
    {"moov/trak/mdia/hdlr", 16, code("soun"), "sstmm8"},
    {"moov/trak/mdia/hdlr", 16, code("tmcd"), "tstmm8"},
    {"moov/trak/mdia/hdlr", 16, code("meta"), "mstmm8"},
    {"moov/trak:3/mdia/hdlr", 16, code("vide"), "vstvm8"},
    // Sample descriptions: the entry count at 12, then the entry
    {"video stsd", 0, 20, "stmm8"},
    {"video stsd", 4, code("free"), "stmm8"},
    {"video stsd", 12, 0, "stmm8"},
    {"video stsd", 12, 2, "stmm8"},
    {"video stsd", 16, 85, "vstmm8"},
    {"video stsd", 16, 0xFFFFFFFF, "vstmm8"},
    {"video stsd", 102, 0, "vstmm8"},
    {"sound stsd", 32, 0x30000, "vtmm8"},
    {"sound stsd", 32, 0, "vstmm8"},
    {"sound stsd", 32, 0x20000, "vs!tmm8", unreadable},
    {"sound stsd", 60, 0, "vs!tmm8", noSize},
    {"timecode stsd", 0, 49, "vsmm8"},
    {"motion stsd", 32, 0, "vstmm8"},
    {"motion stsd", 56, code("mdta"), "vstm8"},
    {"motion stsd", 48, 0xFFFFFFFF, "vstmm8"},
    {"motion stsd", 103, 2, "vstm8"},
    // Tables: the entry count at 12, then the first entry; sizes have the common size at 12 and their count at 16
    {"video stts", 4, code("free"), "stmm8"},
    {"video stts", 12, 0, "v!stmm8", notInRange},
    {"video stts", 12, 0xFFFFFFFF, "stmm8"},
    {"video stts", 16, 0, "v!stmm8", notInRange},
    {"video stts", 20, 0, "vstmm8"},
    {"video stts", 16, 0xFFFFFFFF, "vstmm8"},
    {"video stts", 20, 0xFFFFFFFF, "vstmm8"},
    {"video stsc", 4, code("free"), "v!stmm8", notInRange},
    {"video stsc", 12, 0, "v!stmm8", notInRange},
    {"video stsc", 12, 0xFFFFFFFF, "stmm8"},
    {"video stsc", 16, 0, "v!stmm8", noChunk},
    {"video stsc", 16, 3, "v!stmm8", notInRange},
    {"video stsc", 20, 0, "v!stmm8", notInRange},
    {"video stsc", 20, 0xFFFFFFFF, "vstmm8"},
    {"video stsc", 24, 2, "vstmm8"},
    {"video stsz", 4, code("free"), "stmm8"},
    {"video stsz", 12, 1, "vstmm8"},
    {"video stsz", 12, 0xFFFFFFF0, "v!stmm8", unreadable},
    {"video stsz", 16, 0, "v!stmm8", notInRange},
    {"video stsz", 16, 6, "stmm8"},
    {"video stsz", 16, 0xFFFFFFFF, "stmm8"},
    {"video stsz", 20, 0, "vstmm8"},
    {"video stsz", 20, 0xFFFFFFF0, "v!stmm8", unreadable},
    {"sound stsz", 16, 0xFFFFFFFE, "vstmm8"},
    {"motion stsz", 16, 0xFFFFFFFE, "vstmm8"},
    {"motion stsz", 12, 0xFFFFFFFE, "vstm!m8", unreadable},
    {"video co64", 4, code("stco"), "vstmm8"},
    {"video co64", 4, code("free"), "stmm8"},
    {"video co64", 12, 0, "v!stmm8", noChunk},
    {"video co64", 12, 0xFFFFFFFF, "stmm8"},
    {"video co64", 16, 0x7FFFFFFF, "v!stmm8", unreadable},
    {"video co64", 20, 0xFFFFFFFF, "v!stmm8", unreadable},
    {"video ctts", 12, 0, "v!stmm8", notInRange},
    {"video ctts", 12, 0xFFFFFFFF, "stmm8"},
    {"video ctts", 16, 0, "v!stmm8", notInRange},
    {"video ctts", 16, 0xFFFFFFFF, "vstmm8"},
    {"video ctts", 20, 0x7FFFFFFF, "vstmm8"},
    {"video stss", 12, 0, "vstmm8"},
    {"video stss", 12, 0xFFFFFFFF, "stmm8"},
    {"video stss", 16, 0, "v!stmm8", notInRange},
    {"video stss", 16, 0xFFFFFFFF, "vstmm8"},
};

// Turns "video stsz" into "moov/trak/mdia/minf/stbl/stsz". A name without a space is a path
// already. A track name that the map lacks makes at() throw std::out_of_range.
std::string wholePath(const std::string& atom)
{
    // The numbers hold for a clip with one sound track. A second one would move the timecode and
    // motion tracks one place on.
    const std::map<std::string, std::string> tracks{
        {"video", "trak"}, {"sound", "trak:1"}, {"timecode", "trak:2"}, {"motion", "trak:3"}};
    const size_t space = atom.find(' ');
    if (space == std::string::npos) return atom;
    return "moov/" + tracks.at(atom.substr(0, space)) + "/mdia/minf/stbl/" + atom.substr(space + 1);
}

class DamagedMovieTest : public testing::Test {
protected:
    // A small movie with every kind of table.
    static zelk::test::ClipSettings settings()
    {
        // Dropping frames 0 and 4 leaves 5 samples, which is why there are 5 composition offsets.
        // The sync samples are counted from 1 among those 5, so 4 is frame 5.
        return {.frames = 7,
            .frame = [](uint32_t number) { return zelk::test::placeholderFrame(64, 36, number, 64 + number); },
            .droppedFrames = {0, 4},
            .sound = {{.rate = 8000, .channels = 1}},
            .alignment = 64,
            .framesPerChunk = 2,
            .compositionOffsets = {0, 1, 0, 0, 0},
            .syncSamples = {1, 4}};
    }

    // Declared before path, whose initialiser uses it. GoogleTest makes a new fixture for each
    // test, so no test sees the movie of another.
    zelk::test::TemporaryFolder folder;
    std::string path = folder / "movie.zelk";
};

TEST_F(DamagedMovieTest, GivesWhatIsStillSound)
{
    zelk::test::writeClip(path, settings());
    const Bytes intact = zelk::test::readFile(path);
    EXPECT_EQ(examine(path).tracks, "vstmm8");
    for (const Damage& damage : damages) {
        // The value is printed in decimal, so a cut appears as 12614663.
        SCOPED_TRACE(damage.atom + " at " + std::to_string(damage.offset) + ": " + std::to_string(damage.value));
        // A fresh copy keeps the damage of one row out of the next, and findAtom has whole atoms
        // to walk through.
        Bytes file = intact;
        const size_t place = zelk::test::findAtom(file, wholePath(damage.atom)) + damage.offset;
        // Cutting at "moov" 4 leaves half of its header, and the movie is refused. Cutting at 0
        // removes the atom altogether, and the movie opens empty.
        if (damage.value == cutHere)
            file.resize(place);
        else
            zelk::test::put32(file, place, damage.value);
        zelk::test::writeFile(path, file);
        const Outcome outcome = examine(path);
        EXPECT_EQ(outcome.tracks, damage.outcome);
        EXPECT_EQ(outcome.reason, damage.reason);
    }
}

// A sparse file can contain gigabytes of zeros. Look-ups must refuse them, or they would take minutes.
TEST_F(DamagedMovieTest, TablesInHolesAreRefusedAtOnce)
{
    zelk::test::writeFile(path, {});
    std::filesystem::resize_file(path, uint64_t(4) << 30);
    zelk::File file;
    file.open(path.c_str());
    QTMovieReaderBuffer cache;
    cache.setUp(&file, 16);
    // With 12 bytes to an entry, 300 million entries take 3.6 GB and still lie within the 4 GiB
    // file, so the refusal must come from the zeros and not from the end of the file.
    for (const RunKind* kind : {&timeToSampleRuns, &sampleToChunkRuns, &compositionOffsetRuns, &editRuns})
        EXPECT_THROW(RunCursor(cache, 0, 300'000'000, *kind).totalTime(), std::invalid_argument);
    // A billion sizes of 4 bytes take 4.0 GB, again less than the 4,294,967,296 bytes of the file.
    EXPECT_THROW(SampleTable(cache, 0, 1'000'000'000).largest(), std::invalid_argument);
    EXPECT_THROW(SampleTable(cache, 0, 1'000'000'000).sum(1, 999'999'999), std::invalid_argument);
}

TEST_F(DamagedMovieTest, RandomDamageIsSurvived)
{
    zelk::test::writeClip(path, settings());
    const Bytes intact = zelk::test::readFile(path);
    zelk::test::fuzz(10'000, [&](std::mt19937&, uint32_t round) {
        // Each round damages the intact bytes, so damage does not add up. damageFile gets the
        // round number and not the generator.
        zelk::test::writeFile(path, zelk::test::damageFile(intact, round));
        try {
            // The outcome is dropped, but the EXPECT checks inside examine() and readTrack() still
            // count in each round.
            examine(path);
        } catch (const std::exception&) {
            // The file is damaged.
        }
    });
}

} // namespace
} // namespace CVNQTMovie
