// Reads a sidecar's document: finds the key of each member, converts and checks its value, and skips what it doesn't
// know. For each open level of the document, a function decides what may come next.

#include "sidecar/sidecar_reader.h"

#include "metadata/timecode.h"
#include "sidecar/json_parser.h"
#include "sidecar/lut_text.h"

#include <charconv>
#include <cmath>
#include <fast_float/fast_float.h>
#include <ios>
#include <new>
#include <utility>
#include <vector>

namespace zelk {
namespace {

using enum ZelkMetadataType;

// Adds the number's bytes to a value, unless it is out of range. A fraction or exponent of an integer is dropped.
template <class Number>
bool addNumber(std::string& data, std::string_view text)
{
    const char* const end = text.data() + text.size();
    Number number{};
    if constexpr (std::is_floating_point_v<Number>) {
        fast_float::from_chars(text.data(), end, number);
        // The text is a zero when no digit from 1 to 9 stands before the exponent: "0e5" has its
        // first one at 2, behind the "e" at 1, and in "0.0" both searches give npos. Without this,
        // isnormal would refuse a written zero. "1e-50" also becomes 0 in a float but is refused,
        // and so is "1e99", which becomes infinite.
        const bool isZero = text.find_first_of("123456789") >= text.find_first_of("eE");
        if (!std::isnormal(number) && !isZero) return false;
    } else {
        int64_t wide = 0;
        // from_chars stops at the first character that can't belong to an integer, so "1.9" and
        // "1e3" both give 1. Reading into 64 bits first lets in_range see what doesn't fit: for a
        // uint16_t, "-1" and "65536" are refused instead of wrapping.
        if (std::from_chars(text.data(), end, wide).ec != std::errc() || !std::in_range<Number>(wide)) return false;
        number = Number(wide);
    }
    // Appending, not assigning, lets readPair call this twice for one entry, which then holds two
    // numbers of four bytes.
    data.append(reinterpret_cast<const char*>(&number), sizeof number);
    return true;
}

using NumberReader = bool (*)(std::string& data, std::string_view text);

// Returns null for types that aren't a single number.
NumberReader numberReader(ZelkMetadataType type)
{
    switch (type) {
    case U16:
        return addNumber<uint16_t>;
    case U32:
        return addNumber<uint32_t>;
    case S16:
        return addNumber<int16_t>;
    case Float:
        return addNumber<float>;
    default:
        return nullptr;
    }
}

// Returns null for types that aren't a pair. The integers of a pair are read as signed ones.
NumberReader elementReader(ZelkMetadataType type)
{
    return type == U32Pair ? addNumber<int32_t> : type == FloatPair ? addNumber<float> : nullptr;
}

bool isScalar(JsonToken token)
{
    return token == JsonToken::Null || token == JsonToken::Number || token == JsonToken::String ||
           token == JsonToken::SkippedString;
}

// Walks through the tokens with a stack of member functions, one for each open level. parse gives
// a token to the function on top, which may put another on top, replace itself or leave the stack.
// clipKey, frameKey and frame tell where the next value belongs, so they must be set before
// readValue is opened.
class ZelkSidecarReader {
public:
    ZelkSidecarReader(std::streambuf& input, std::string_view path, const ZelkSidecarClip& clip,
        ZelkSidecarErrorDelegate* errorDelegate, ZelkSidecarCache& cache)
        : input(input), path(path), clip(clip), errorDelegate(errorDelegate), cache(cache)
    {
    }

    ZelkSidecarReadStatus parse();

private:
    // Returns false to stop reading.
    using Level = bool (ZelkSidecarReader::*)(JsonToken);

    bool readDocument(JsonToken token);
    bool readMember(JsonToken token);
    bool readValue(JsonToken token);
    bool readPair(JsonToken token);
    bool readTimeline(JsonToken token);
    bool readTimelineMember(JsonToken token);
    bool skipValue(JsonToken token);
    bool skipMember(JsonToken token);
    bool skipMemberValue(JsonToken token);
    bool skipElement(JsonToken token);

    bool open(Level level);
    bool become(Level level);
    bool close();
    void readLut();
    ZelkMetadataType valueType() const { return clipKey ? clipKey->valueType : frameKey->valueType; }
    bool store(MetadataEntry entry, std::string_view warning);

    bool warn(std::string_view message);
    bool fail(std::string_view message);
    bool refuse(JsonToken token);

    std::streambuf& input;
    JsonLexer lexer{input};
    JsonParser parser{lexer};
    std::string_view path;
    const ZelkSidecarClip& clip;
    ZelkSidecarErrorDelegate* errorDelegate;
    ZelkSidecarCache& cache;

    std::vector<Level> levels{&ZelkSidecarReader::readDocument};
    const ZelkMetadataKeyInfo* clipKey = nullptr; // of the current member; null when that has a frame key
    const ZelkMetadataPerFrameKeyInfo* frameKey = nullptr;
    uint64_t frame = 0;
    // Becomes null when one of its numbers is out of range, while pairCount goes on counting the
    // elements.
    MetadataEntry pair;
    int pairCount = 0;
};

ZelkSidecarReadStatus ZelkSidecarReader::parse()
{
    const std::string_view lutKey = clipMetadataKeyInfo(ZelkMetadataKey::Post3DLutSidecarData).name;
    try {
        for (;;) {
            const JsonToken token = parser.next();
            if (token == JsonToken::End) {
                // An input without a single byte isn't an empty document; it fails here without a
                // report.
                if (lexer.bytesConsumed() == 0) return ZelkSidecarReadStatus::ParseFailure;
                readLut();
                return ZelkSidecarReadStatus::Success;
            }
            // This comes before the level sees the key, so that the lexer passes over the LUT's
            // table instead of collecting it as a text. readLut goes back to it once the whole
            // document has been read.
            if (token == JsonToken::Key && lexer.text().starts_with(lutKey)) {
                parser.skipNextString();
                open(&ZelkSidecarReader::skipValue);
            } else if (token == JsonToken::Error || !(this->*levels.back())(token)) {
                // Also follows a more exact error from the level itself: a refused token is
                // reported twice, first with its text and then with this message. A duplicate key
                // gets just this one.
                fail("PARSE FAILURE");
                break;
            }
        }
    } catch (const std::bad_alloc&) {
        fail("ALLOCATION FAILURE");
        // ReadFailure, not ParseFailure, because save may replace a broken document but must keep
        // a file whose values we couldn't read.
        return ZelkSidecarReadStatus::ReadFailure;
    }
    return ZelkSidecarReadStatus::ParseFailure;
}

bool ZelkSidecarReader::readDocument(JsonToken token)
{
    return token == JsonToken::StartMap ? become(&ZelkSidecarReader::readMember) : refuse(token);
}

bool ZelkSidecarReader::readMember(JsonToken token)
{
    if (token == JsonToken::EndMap) return close();

    const std::string& written = lexer.text();
    std::string name = written;
    // "Analog Gain" becomes "analog_gain". Such a name is still used, but with a warning. A name
    // that remains unknown gets a warning too, and its value is skipped.
    for (char& c : name) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        if (c == ' ') c = '_';
    }
    clipKey = findClipMetadataKey(name);
    frameKey = findFrameMetadataKey(name);
    if (name != written || (!clipKey && !frameKey)) warn(written);

    // A key whose value is in the cache already must not come again: the left side is then false,
    // which stops the reading, and the document counts as broken. A value that was skipped with a
    // warning was not stored, so it doesn't count as the first one.
    if (clipKey) return !cache.findClipValue(clipKey->key) && open(&ZelkSidecarReader::readValue);
    if (frameKey) return !cache.findPerFrameTimeline(frameKey->key) && open(&ZelkSidecarReader::readTimeline);
    return open(&ZelkSidecarReader::skipValue);
}

bool ZelkSidecarReader::readTimeline(JsonToken token)
{
    if (token == JsonToken::EndMap) return close(); // the value was a boolean, which the parser skips
    return token == JsonToken::StartMap ? become(&ZelkSidecarReader::readTimelineMember) : refuse(token);
}

bool ZelkSidecarReader::readTimelineMember(JsonToken token)
{
    if (token == JsonToken::EndMap) return close();

    const std::string& name = lexer.text();
    if (const auto timecode = timecodeTextToFrame(name, clip.timecodeRate, clip.dropFrame)) {
        // The timecode of a clip that runs past midnight starts again.
        const uint64_t day = framesPerDay(clip.timecodeRate, clip.dropFrame);
        // At 24 frames a second, without drop frames, a day has 2073600 frames. If the clip starts
        // at 2073576, the timecode 00:00:00:00 gives (0 + 2073600 - 2073576) % 2073600, which is
        // frame 24. Adding the day first keeps the unsigned difference from going below zero.
        const uint64_t start = clip.startFrame % day;
        frame = (*timecode + day - start) % day;
        // A timecode from the start onwards is taken even if it lies past the clip's last frame.
        // One before the start can only belong to the time after midnight, so the clip must be
        // long enough to reach it.
        if (*timecode >= start || frame < clip.frameCount) return open(&ZelkSidecarReader::readValue);
    }
    open(&ZelkSidecarReader::skipMemberValue);
    return warn(name);
}

bool ZelkSidecarReader::readValue(JsonToken token)
{
    if (token == JsonToken::StartArray) {
        pair = MetadataEntry(std::string());
        pairCount = 0;
        return become(&ZelkSidecarReader::readPair);
    }
    if (!isScalar(token)) return refuse(token);
    // Leaves the level before the value is judged, because whatever returns true below must have
    // the enclosing object's level on top for the next token.
    close();

    if (token == JsonToken::Null) return store({}, "null");
    const std::string& text = lexer.text();
    if (token == JsonToken::Number) {
        const auto read = numberReader(valueType());
        // A number for a key whose type isn't a single number ends the reading, while a number out
        // of range costs just this value.
        if (!read) return fail(text);
        MetadataEntry entry{std::string()};
        return read(entry.data, text) ? store(std::move(entry), text) : warn(text);
    }
    if (valueType() != String && valueType() != ShortString) return warn(text);
    if (!isValidSidecarText(valueType(), text)) {
        warn(text);
        return false;
    }
    return store(MetadataEntry(text), text);
}

bool ZelkSidecarReader::readPair(JsonToken token)
{
    constexpr std::string_view refused = "PARSE FAILURE";
    if (token == JsonToken::EndArray) {
        close();
        if (pair.isNull) return true; // its bad number has been reported
        return pairCount == 2 ? store(std::move(pair), refused) : warn(refused);
    }
    const auto read = elementReader(valueType());
    // The count rises before the number is read, so a third element is refused even after a bad
    // one. A pair that ends too early only loses its value.
    if (token != JsonToken::Number || !read || ++pairCount > 2) return refuse(token);
    if (read(pair.data, lexer.text())) return true;
    pair.isNull = true;
    return warn(lexer.text());
}

// A value that we skip may be a scalar, an array of scalars, or an object of both.
bool ZelkSidecarReader::skipValue(JsonToken token)
{
    if (token == JsonToken::EndMap) return close(); // after a boolean, as in readTimeline
    return token == JsonToken::StartMap ? become(&ZelkSidecarReader::skipMember) : skipMemberValue(token);
}

bool ZelkSidecarReader::skipMember(JsonToken token)
{
    return token == JsonToken::EndMap ? close() : open(&ZelkSidecarReader::skipMemberValue);
}

bool ZelkSidecarReader::skipMemberValue(JsonToken token)
{
    if (token == JsonToken::StartArray) return become(&ZelkSidecarReader::skipElement);
    return isScalar(token) ? close() : refuse(token);
}

bool ZelkSidecarReader::skipElement(JsonToken token)
{
    if (token == JsonToken::EndArray) return close();
    return isScalar(token) || refuse(token);
}

bool ZelkSidecarReader::open(Level level)
{
    levels.push_back(level);
    return true;
}

bool ZelkSidecarReader::become(Level level)
{
    levels.back() = level;
    return true;
}

bool ZelkSidecarReader::close()
{
    levels.pop_back();
    return true;
}

// Skips a value that its key refuses. A key that can't be changed stops the reading.
bool ZelkSidecarReader::store(MetadataEntry entry, std::string_view warning)
{
    const ZelkMetadataValidator isAcceptable = clipKey ? clipKey->validator : frameKey->validator;
    if (!isAcceptable(clip.calibration, entry)) return warn(warning);
    return clipKey ? cache.storeClipValue(clip.calibration, clipKey->key, std::move(entry))
                   : cache.storePerFrameValue(clip.calibration, frame, frameKey->key, std::move(entry));
}

bool ZelkSidecarReader::warn(std::string_view message)
{
    if (errorDelegate) errorDelegate->reportWarning(path, lexer.line(), message);
    return true;
}

bool ZelkSidecarReader::fail(std::string_view message)
{
    if (errorDelegate) errorDelegate->reportError(path, lexer.line(), message);
    return false;
}

bool ZelkSidecarReader::refuse(JsonToken token)
{
    if (isPunctuation(token)) return fail(std::string(1, char(token)));
    return fail(token == JsonToken::Null ? "null" : lexer.text());
}

// A LUT is useless without its numbers. When they are wrong, we drop all of the LUT but keep the other values.
void ZelkSidecarReader::readLut()
{
    using Key = ZelkMetadataKey;
    // Runs at the end of the document, so the size may stand before or behind the data.
    const MetadataEntry* size = cache.findClipValue(Key::Post3DLutSidecarSize);
    std::string triplets;
    // An offset of 0 means that no string was skipped; a real one lies behind the opening brace at
    // least.
    if (lexer.skippedOffset() != 0 && size) {
        input.pubseekpos(std::streamoff(lexer.skippedOffset()));
        triplets = readLutTripletLines(input, size->as<uint16_t>());
    }
    if (!triplets.empty()) {
        cache.storeClipValue(clip.calibration, Key::Post3DLutSidecarData, MetadataEntry(std::move(triplets)));
        return;
    }
    for (Key key :
        {Key::Post3DLutSidecarName, Key::Post3DLutSidecarTitle, Key::Post3DLutSidecarSize, Key::Post3DLutSidecarData})
        cache.removeClipValue(key);
}

} // namespace

ZelkSidecarReadStatus readSidecar(std::streambuf& input, std::string_view path, const ZelkSidecarClip& clip,
    ZelkSidecarErrorDelegate* errorDelegate, ZelkSidecarCache& cache)
{
    return ZelkSidecarReader(input, path, clip, errorDelegate, cache).parse();
}

} // namespace zelk
