// Cuts JSON text into tokens. Comments are allowed, and a string can be passed over without being kept.

#pragma once

#include <array>
#include <cstdint>
#include <streambuf>
#include <string>
#include <string_view>

namespace zelk {

enum class JsonToken : char {
    End, // also of a text that breaks off inside a token, or right after a number
    Error,
    Null,
    Boolean,
    Number,
    String,
    Key, // a string that names a member: only the parser can tell
    SkippedString,
    StartMap = '{',
    EndMap = '}',
    StartArray = '[',
    EndArray = ']',
    Colon = ':',
    Comma = ','
};

// The tokens that are their own character.
constexpr bool isPunctuation(JsonToken token)
{
    return std::string_view("{}[]:,").find(char(token)) != std::string_view::npos;
}

// What a backslash and a letter stand for.
constexpr std::string_view jsonEscapeLetters = "bfnrt", jsonEscapedCharacters = "\b\f\n\r\t";

class JsonLexer {
public:
    static constexpr size_t longestToken = 65536;

    explicit JsonLexer(std::streambuf& input) : input(input) {}

    // With skipString, a string is passed over and may hold anything but a quote. Throws std::bad_alloc at a token
    // that is too long; what the input throws passes through.
    JsonToken next(bool skipString = false);

    const std::string& text() const { return tokenText; } // of the last number, or the last string decoded
    uint64_t bytesConsumed() const { return chunkOffset + position; }
    uint64_t skippedOffset() const { return skippedStart; } // of the last string passed over, 0 when there was none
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
