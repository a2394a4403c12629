// Cuts JSON text into tokens. It accepts comments, and can skip a string without keeping it in memory.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <streambuf>
#include <string>
#include <string_view>

namespace zelk {

enum class JsonToken : char {
    End, // also when the text breaks off inside a token, or right after a number
    Error,
    Null,
    Boolean,
    Number,
    String,
    Key, // a string that names a member; only the parser tells it from others
    SkippedString,
    StartMap = '{',
    EndMap = '}',
    StartArray = '[',
    EndArray = ']',
    Colon = ':',
    Comma = ','
};

// These tokens have the value of their character.
constexpr bool isPunctuation(JsonToken token)
{
    return std::string_view("{}[]:,").find(char(token)) != std::string_view::npos;
}

// A backslash and one of these letters stand for the character at the same place in the second text.
constexpr std::string_view jsonEscapeLetters = "bfnrt", jsonEscapedCharacters = "\b\f\n\r\t";

class JsonLexer {
public:
    static constexpr size_t longestToken = 65536;

    explicit JsonLexer(std::streambuf& input) : input(input) {}

    // With skipString, a string is skipped; it may contain anything but a quote. Throws std::bad_alloc when a token is
    // too long, and lets exceptions of the input through.
    JsonToken next(bool skipString = false);

    const std::string& text() const { return tokenText; } // of the last number, or the last string decoded
    uint64_t bytesConsumed() const { return chunkOffset + position; }
    uint64_t skippedOffset() const { return skippedStart; } // of the last string that was skipped, or 0
    uint64_t line() const { return lineNumber; }            // on which the last token ends

private:
    static constexpr int endOfText = -1;

    int peek();
    int take();
    void keep();
    bool skipSpace();
    bool skipComment();
    void skipToQuote();
    JsonToken readToken();
    JsonToken readLiteral(std::string_view literal, JsonToken token);
    JsonToken readNumber();
    bool readDigits();
    JsonToken readString();
    bool readEscape();

    std::streambuf& input;
    std::array<char, 65536> chunk;
    size_t chunkSize = 0;
    size_t position = 0; // in the chunk
    uint64_t chunkOffset = 0;
    uint64_t skippedStart = 0;
    uint64_t lineNumber = 1;
    bool atEnd = false;
    std::string tokenText;
};

} // namespace zelk
