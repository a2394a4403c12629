#include "sidecar/json_parser.h"

#include <utility>

namespace zelk {

JsonToken JsonParser::next()
{
    for (;;) {
        const bool isValue = expected == Expected::Value || expected == Expected::ValueOrEnd;
        const JsonToken token = lexer.next(isValue && std::exchange(skipRequest, false));
        if (token == JsonToken::End || token == JsonToken::Error) return token;

        const bool mayClose =
            expected == Expected::ValueOrEnd || expected == Expected::KeyOrEnd || expected == Expected::CommaOrEnd;
        if (mayClose && !openLevels.empty() && token == JsonToken(openLevels.back())) {
            openLevels.pop_back();
            expected = Expected::CommaOrEnd;
            return token;
        }

        switch (expected) {
        case Expected::Value:
        case Expected::ValueOrEnd:
            expected = Expected::CommaOrEnd;
            if (token == JsonToken::StartMap) {
                openLevels += '}';
                expected = Expected::KeyOrEnd;
            } else if (token == JsonToken::StartArray) {
                openLevels += ']';
                expected = Expected::ValueOrEnd;
            } else if (isPunctuation(token)) {
                return JsonToken::Error;
            }
            if (token != JsonToken::Boolean) return token;
            break;
        case Expected::Key:
        case Expected::KeyOrEnd:
            if (token != JsonToken::String) return JsonToken::Error;
            expected = Expected::Colon;
            return JsonToken::Key;
        case Expected::Colon:
            if (token != JsonToken::Colon) return JsonToken::Error;
            expected = Expected::Value;
            break;
        case Expected::CommaOrEnd:
            if (token != JsonToken::Comma || openLevels.empty()) return JsonToken::Error;
            expected = openLevels.back() == '}' ? Expected::Key : Expected::Value;
            break;
        }
    }
}

} // namespace zelk
