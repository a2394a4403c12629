// Writes a sidecar's document: the clip's values first, then for each frame key an object of its values by timecode.

#include "sidecar/sidecar_writer.h"

#include "metadata/timecode.h"
#include "sidecar/json_lexer.h"
#include "sidecar/lut_text.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <utility>

namespace zelk {
namespace {

// Builds the whole document in one string. writeSidecar takes the values in the order of the
// cache, starts each member with a helper and lets formatValue, writeLutData or appendTimeline
// append the value to the same string. Separators depend on what has been written so far: an empty
// string means that no member has begun, so the next one opens the object. The LUT's table is
// checked against the size in the cache before it is written.
constexpr int decimals = 6;

// Stored texts contain no quotes and no backslashes, so these need no escape.
void appendText(std::string& text, std::string_view value)
{
    text += '"';
    for (char c : value) {
        // The letter at i escapes the character at i, so the two tables must keep the same order.
        // The cast further down makes bytes from 0x80 on positive, so UTF-8 passes unchanged,
        // while a byte of 1 becomes a "u" escape with the digits 0001.
        if (const size_t i = jsonEscapedCharacters.find(c); i != value.npos) {
            text += {'\\', jsonEscapeLetters[i]};
        } else if (uint8_t(c) < ' ') {
            std::array<char, 8> escape;
            std::snprintf(escape.data(), escape.size(), "\\u%04x", unsigned(c));
            text += escape.data();
        } else {
            text += c;
        }
    }
    text += '"';
}

void formatValue(std::string& text, ZelkMetadataType type, const MetadataEntry& entry)
{
    using enum ZelkMetadataType;
    // Only timelines bring null entries here, since writeSidecar leaves out the null values of the
    // clip.
    if (entry.isNull) {
        text += "null";
        return;
    }
    switch (type) {
    case U16:
        text += std::to_string(entry.as<uint16_t>());
        break;
    case S16:
        text += std::to_string(entry.as<int16_t>());
        break;
    case U32:
        text += std::to_string(entry.as<uint32_t>());
        break;
    case Float:
        appendNumber(text, entry.as<float>(), decimals);
        break;
    case FloatPair: {
        const auto pair = entry.as<std::array<float, 2>>();
        text += '[';
        appendNumber(text, pair[0], decimals);
        text += ", ";
        appendNumber(text, pair[1], decimals);
        text += ']';
        break;
    }
    default:
        appendText(text, entry.data);
    }
}

void writeLutData(std::string& text, const ZelkSidecarCache& cache, const std::string& triplets)
{
    const MetadataEntry* entry = cache.findClipValue(ZelkMetadataKey::Post3DLutSidecarSize);
    // 64 bits keep the cube of the size from overflowing. A size of 2 needs 8 triplets, which are
    // 96 bytes; with another number of triplets, the string stays empty.
    const uint64_t size = entry ? entry->as<uint16_t>() : 0;
    if (size == 0) {
        text += "null";
        return;
    }
    text += '"';
    std::array<float, 3> triplet;
    if (triplets.size() / sizeof triplet == size * size * size) {
        const char* separator = "";
        visitLutLines(size, [&](uint64_t position) {
            std::memcpy(triplet.data(), &triplets[position * sizeof triplet], sizeof triplet);
            // The line breaks stand unescaped in the string, one triplet to a line, because the
            // reader takes the table back line by line.
            text += std::exchange(separator, "\n\t\t\t\t\t\t\t\t");
            appendTriplet(text, triplet.data(), decimals);
        });
    }
    text += '"';
}

// Leaves out a value that repeats the one before it.
void appendTimeline(
    std::string& text, ZelkMetadataType type, const ZelkSidecarTimeline& timeline, const ZelkSidecarClip& clip)
{
    const MetadataEntry* last = nullptr;
    for (const auto& [frame, entry] : timeline) {
        // With 5 at frame 0, 5 at 10 and 6 at 20, frame 10 is left out, since a value applies
        // until the next one. last stays at the entry written last; while it is null, the object
        // has not been opened, so the timeline must have an entry.
        if (last && *last == entry) continue;
        text += last ? ",\n\t\t\"" : "{\n\t\t\"";
        text += frameToTimecodeText(clip.startFrame + frame, clip.timecodeRate, clip.dropFrame) + "\": ";
        formatValue(text, type, entry);
        last = &entry;
    }
    text += "\n\t}";
}

} // namespace

std::string writeSidecar(const ZelkSidecarCache& cache, const ZelkSidecarClip& clip)
{
    std::string text;
    const auto beginMember = [&](const char* name) {
        text += text.empty() ? "{\n\t\"" : ",\n\t\"";
        text += name;
        text += "\": ";
    };
    for (const auto& [key, entry] : cache.clipValues()) {
        if (entry.isNull) continue;
        const ZelkMetadataKeyInfo& info = clipMetadataKeyInfo(key);
        beginMember(info.name);
        if (info.valueType == ZelkMetadataType::Blob)
            writeLutData(text, cache, entry.data);
        else
            formatValue(text, info.valueType, entry);
    }
    // Without a rate, there are no timecodes to write.
    if (clip.timecodeRate != 0) {
        for (const auto& [key, timeline] : cache.perFrameTimelines()) {
            const ZelkMetadataPerFrameKeyInfo& info = frameMetadataKeyInfo(key);
            beginMember(info.name);
            appendTimeline(text, info.valueType, timeline, clip);
        }
    }
    return (text.empty() ? "{" : text) + "\n}";
}

} // namespace zelk
