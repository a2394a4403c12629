#include "sidecar/json_lexer.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>
#include <new>

namespace zelk {
namespace {

void appendUtf8(std::string& text, char32_t character)
{
    const int continuations = character < 0x80 ? 0 : character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    constexpr unsigned char leads[] = {0, 0xC0, 0xE0, 0xF0};
    text += char(leads[continuations] | character >> 6 * continuations);
    for (int i = continuations - 1; i >= 0; --i) text += char(0x80 | (character >> 6 * i & 0x3F));
}

// The escape sequences must be valid.
std::string decodeEscapes(std::string_view raw)
{
    const auto codeUnit = [&](size_t start) {
        uint16_t unit = 0;
        std::from_chars(raw.data() + start, raw.data() + start + 4, unit, 16);
        return char32_t(unit);
    };

    std::string text;
    for (size_t i = 0; i < raw.size();) {
        if (raw[i] != '\\') {
            text += raw[i++];
        } else if (raw[i + 1] != 'u') {
            const size_t letter = jsonEscapeLetters.find(raw[i + 1]);
            text += letter == raw.npos ? raw[i + 1] : jsonEscapedCharacters[letter];
            i += 2;
        } else {
            char32_t character = codeUnit(i + 2);
            i += 6;
            if (character >= 0xD800 && character < 0xDC00) { // the first half of a pair
                if (raw.substr(i, 2) == "\\u") {
                    character = 0x10000 + ((character & 0x3FF) << 10) + (codeUnit(i + 2) & 0x3FF);
                    i += 6;
                } else {
                    character = '?';
                }
            }
            appendUtf8(text, character);
        }
    }
    return text;
}

} // namespace

int JsonLexer::peek()
{
    if (position == chunkSize) {
        chunkOffset += chunkSize;
        chunkSize = size_t(input.sgetn(chunk.data(), chunk.size()));
        position = 0;
    }
    atEnd = chunkSize == 0;
    return atEnd ? endOfText : static_cast<unsigned char>(chunk[position]);
}

int JsonLexer::take()
{
    const int byte = peek();
    if (byte != endOfText) ++position;
    if (byte == '\n') ++lineNumber;
    return byte;
}

void JsonLexer::keep()
{
    tokenText += char(take());
    if (tokenText.size() > longestToken) throw std::bad_alloc();
}

JsonToken JsonLexer::next(bool skipString)
{
    tokenText.clear();
    const bool isValid = skipSpace();
    if (isValid && skipString && peek() == '"') {
        take();
        skippedStart = bytesConsumed();
        skipToQuote();
        return JsonToken::SkippedString;
    }
    const JsonToken token = isValid ? readToken() : JsonToken::Error;
    return atEnd ? JsonToken::End : token;
}

bool JsonLexer::skipSpace()
{
    for (;;) {
        const int byte = peek();
        if (byte == '/') {
            if (!skipComment()) return false;
        } else if (byte == ' ' || (byte >= '\t' && byte <= '\r')) {
            take();
        } else {
            return true;
        }
    }
}

bool JsonLexer::skipComment()
{
    take();
    int byte = take();
    if (byte == '/') {
        while (byte != '\n' && byte != endOfText) byte = take();
        return true;
    }
    if (byte != '*') return false;
    for (int previous = 0; byte != endOfText; previous = byte) {
        byte = take();
        if (previous == '*' && byte == '/') break;
    }
    return true;
}

void JsonLexer::skipToQuote()
{
    while (peek() != endOfText) {
        const std::string_view rest(chunk.data() + position, chunkSize - position);
        const size_t length = std::min(rest.find('"'), rest.size());
        lineNumber += uint64_t(std::count(rest.begin(), rest.begin() + length, '\n'));
        position += length;
        if (length < rest.size()) {
            take();
            return;
        }
    }
}

JsonToken JsonLexer::readToken()
{
    switch (const int byte = peek()) {
    case 'n':
        return readLiteral("null", JsonToken::Null);
    case 't':
        return readLiteral("true", JsonToken::Boolean);
    case 'f':
        return readLiteral("false", JsonToken::Boolean);
    case '"':
        return readString();
    case '{':
    case '}':
    case '[':
    case ']':
    case ':':
    case ',':
        take();
        return JsonToken(byte);
    default:
        return readNumber();
    }
}

JsonToken JsonLexer::readLiteral(std::string_view literal, JsonToken token)
{
    for (char expected : literal) {
        if (peek() != expected) return JsonToken::Error;
        take();
    }
    return token;
}

JsonToken JsonLexer::readNumber()
{
    if (peek() == '-') keep();
    if (peek() == '0') {
        keep();
    } else if (!readDigits()) {
        return JsonToken::Error;
    }
    if (peek() == '.') {
        keep();
        if (!readDigits()) return JsonToken::Error;
    }
    if (peek() == 'e' || peek() == 'E') {
        keep();
        if (peek() == '+' || peek() == '-') keep();
        if (!readDigits()) return JsonToken::Error;
    }
    return JsonToken::Number;
}

bool JsonLexer::readDigits()
{
    if (!std::isdigit(peek())) return false;
    while (std::isdigit(peek())) keep();
    return true;
}

JsonToken JsonLexer::readString()
{
    bool hasEscapes = false;
    take();
    while (peek() != '"') {
        const int byte = peek();
        if (byte < ' ') return JsonToken::Error; // as is endOfText
        keep();
        if (byte == '\\') {
            hasEscapes = true;
            if (!readEscape()) return JsonToken::Error;
        } else if (byte >= 0x80) {
            const int length = std::countl_one(static_cast<unsigned char>(byte));
            if (length < 2 || length > 4) return JsonToken::Error;
            for (int i = 1; i < length; ++i) {
                if ((peek() & 0xC0) != 0x80) return JsonToken::Error;
                keep();
            }
        }
    }
    take();
    if (hasEscapes) tokenText = decodeEscapes(tokenText);
    return JsonToken::String;
}

bool JsonLexer::readEscape()
{
    const int letter = peek();
    if (std::string_view("\"\\/bfnrtu").find(char(letter)) == std::string_view::npos) return false;
    keep();
    for (int i = 0; i < 4 && letter == 'u'; ++i) {
        if (!std::isxdigit(peek())) return false;
        keep();
    }
    return true;
}

} // namespace zelk
