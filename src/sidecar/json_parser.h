// Checks the tokens of a JSON document against the grammar, and leaves out colons and commas.

#pragma once

#include "sidecar/json_lexer.h"

#include <string>

namespace zelk {

class JsonParser {
public:
    explicit JsonParser(JsonLexer& lexer) : lexer(lexer) {}

    // Returns the next key or value, or the start or end of an object or array. Skips true and false. When a document
    // breaks off, it returns End, not Error.
    JsonToken next();

    // Skips the next value if it is a string.
    void skipNextString() { skipRequest = true; }

private:
    enum class Expected { Value, ValueOrEnd, Key, KeyOrEnd, Colon, CommaOrEnd };

    JsonLexer& lexer;
    Expected expected = Expected::Value;
    bool skipRequest = false;
    std::string openLevels; // the closing character of each
};

} // namespace zelk
