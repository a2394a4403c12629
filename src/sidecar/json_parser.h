// Checks the tokens of one JSON document against the grammar and hands on those that carry something.

#pragma once

#include "sidecar/json_lexer.h"

#include <string>

namespace zelk {

class JsonParser {
public:
    explicit JsonParser(JsonLexer& lexer) : lexer(lexer) {}

    // The next key or value, or the start or end of an object or array; true and false are passed over. A document
    // that breaks off just ends.
    JsonToken next();

    // Has the next value passed over if it is a string.
    void skipNextString() { skipRequest = true; }

private:
    enum class Expected { Value, ValueOrEnd, Key, KeyOrEnd, Colon, CommaOrEnd };

    JsonLexer& lexer;
    Expected expected = Expected::Value;
    bool skipRequest = false;
    std::string openLevels; // the closing character of each
};

} // namespace zelk
