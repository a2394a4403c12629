// The grammar of JSON.

#include "sidecar/json_parser.h"

#include <utility>

namespace zelk {

JsonToken JsonParser::next()
{
    for (;;) {
        const bool isValue = expected_ == Expected::Value || expected_ == Expected::ValueOrEnd;
        const JsonToken token = lexer_.next(isValue && std::exchange(skipRequest_, false));
        if (token == JsonToken::End || token == JsonToken::Error) return token;

        const bool mayClose =
            expected_ == Expected::ValueOrEnd || expected_ == Expected::KeyOrEnd || expected_ == Expected::CommaOrEnd;
        if (mayClose && !openLevels_.empty() && token == JsonToken(openLevels_.back())) {
            openLevels_.pop_back();
            expected_ = Expected::CommaOrEnd;
            return token;
        }

        switch (expected_) {
        case Expected::Value:
        case Expected::ValueOrEnd:
            expected_ = Expected::CommaOrEnd;
            if (token == JsonToken::StartMap) {
                openLevels_ += '}';
                expected_ = Expected::KeyOrEnd;
            } else if (token == JsonToken::StartArray) {
                openLevels_ += ']';
                expected_ = Expected::ValueOrEnd;
            } else if (token > JsonToken::SkippedString) { // some other punctuation mark
                return JsonToken::Error;
            }
            if (token != JsonToken::Boolean) return token;
            break;
        case Expected::Key:
        case Expected::KeyOrEnd:
            if (token != JsonToken::String) return JsonToken::Error;
            expected_ = Expected::Colon;
            return JsonToken::Key;
        case Expected::Colon:
            if (token != JsonToken::Colon) return JsonToken::Error;
            expected_ = Expected::Value;
            break;
        case Expected::CommaOrEnd:
            if (token != JsonToken::Comma || openLevels_.empty()) return JsonToken::Error;
            expected_ = openLevels_.back() == '}' ? Expected::Key : Expected::Value;
            break;
        }
    }
}

} // namespace zelk
