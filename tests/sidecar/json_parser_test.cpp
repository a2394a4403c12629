/*
 * Turns JSON texts into short traces of tokens and compares these with the expected ones. The
 * parser draws on a lexer, which reads from a string buffer; the parser returns the kind of a
 * token, while its text, line or offset is taken from the lexer. A trace ends at the first End or
 * Error, and an error adds its line, counted from 1. The tests cover valid and cut-off texts,
 * errors, the ends of blocks and the limit of length.
 */
#include "sidecar/json_parser.h"

#include <gtest/gtest.h>
#include <new>
#include <sstream>
#include <utility>

namespace zelk::test {
namespace {

// Returns a word for each token. After a key that begins with "skip", it has the parser skip the next string.
std::string events(const std::string& text)
{
    std::stringbuf input(text);
    JsonLexer lexer(input);
    JsonParser parser(lexer);
    std::string trace;
    for (;;) {
        const JsonToken token = parser.next();
        switch (token) {
        case JsonToken::End:
            return trace + "end";
        case JsonToken::Error:
            return trace + "error" + std::to_string(lexer.line());
        case JsonToken::Null:
            trace += "null ";
            break;
        case JsonToken::Number:
            trace += lexer.text() + ' ';
            break;
        case JsonToken::String:
            trace += '\'' + lexer.text() + "' ";
            break;
        case JsonToken::SkippedString:
            // The lexer gives just the place of a skipped string. It is the first character after
            // the quote, so three characters from there identify it.
            trace += "skipped" + text.substr(lexer.skippedOffset(), 3) + ' ';
            break;
        case JsonToken::Key:
            trace += lexer.text() + "= ";
            if (lexer.text().starts_with("skip")) parser.skipNextString();
            break;
        default:
            // The remaining tokens have the character itself as their value, such as '{'.
            trace += {char(token), ' '};
        }
    }
}

TEST(JsonParser, ReportsWhatADocumentHolds)
{
    // Commas, colons, comments, true and false give no token, and numbers keep their spelling, so
    // 3E-2 stays 3E-2. Two escapes that form a surrogate pair become one character. Of lone
    // halves, the first kind becomes '?' and the second is kept as three bytes. A bare 12 gives no
    // number, as more digits could follow.
    for (const auto& [text, expected] : std::initializer_list<std::pair<std::string, const char*>>{
             {"", "end"},
             {"{}", "{ } end"},
             {"[[],{\"a\":[1]}] \n", "[ [ ] { a= [ 1 ] } ] end"},
             {"[true,false,null,\"\"]", "[ null '' ] end"},
             {"[0,-1.5,2e3,3E-2,4.0e+1] ", "[ 0 -1.5 2e3 3E-2 4.0e+1 ] end"},
             {" \t\v\f\r\n/* a*/ /***/{//x }\n}/", "{ } end"},
             {"\"\\\"\\\\\\/\\b\\f\\n\\r\\t\\u00e9\\ud83d\\ude00\"", "'\"\\/\b\f\n\r\t\u00e9\U0001F600' end"},
             {"\"\\ud800x\\udc00\\u20ac\"", "'?x\xED\xB0\x80\u20ac' end"},
             {"\"\u00e9\U0001F600\"", "'\u00e9\U0001F600' end"},
             // The end of the text is no error, wherever it comes.
             {"12", "end"},
             {"[12", "[ end"},
             {"{\"a\":tr", "{ a= end"},
             {"[\"ab", "[ end"},
             {"[\"\\u00", "[ end"},
             {"[1]/*", "[ 1 ] end"},
             // A skipped string may contain anything. Only the value after the request is skipped.
             {"{\"skip\":\"1 2\n\t\\\",\"b\":\"c\"}", "{ skip= skipped1 2 b= 'c' } end"},
             {"{\"skip\":null,\"b\":\"c\"}", "{ skip= null b= 'c' } end"},
             {"{\"skip\":\"1 2", "{ skip= skipped1 2 end"},
         })
        EXPECT_EQ(events(text), expected) << text;
}

TEST(JsonParser, StopsAtTheLineOfAnError)
{
    // Tokens before the error still appear: [01] gives the number 0 and fails at the 1. A line
    // break that is itself the error counts to the line it ends, as in [nul. The text with a zero
    // byte needs its length of 6, as it would otherwise end at that byte.
    for (const auto& [text, expected] : std::initializer_list<std::pair<std::string, const char*>>{
             {"\n\n}", "error3"},
             {"[1,]", "[ 1 error1"},
             {"{\"a\":1,}", "{ a= 1 error1"},
             {"{1:2}", "{ error1"},
             {"{\"a\" 1}", "{ a= error1"},
             {"{\"a\":1 \"b\":2}", "{ a= 1 error1"},
             {"[1 2]", "[ 1 error1"},
             {"[1}", "[ 1 error1"},
             {"[01]", "[ 0 error1"},
             {"{} {}", "{ } error1"},
             {"[TRUE]", "[ error1"},
             {"[nul\n]", "[ error1"},
             {"[\n1.\n]", "[ error2"},
             {"[-\n]", "[ error1"},
             {"[1e+]", "[ error1"},
             {"[+1]", "[ error1"},
             {"/x", "error1"},
             {"\x80", "error1"},
             {"[\"a\nb\"]", "[ error1"},
             {"[\"\\x\"]", "[ error1"},
             {std::string("[\"\\\0\"]", 6), "[ error1"},
             {"[\"\\u12g4\"]", "[ error1"},
             {"[\"\x80\"]", "[ error1"},
             {"[\"\xC3(\"]", "[ error1"},
             {"[\"\xFF\"]", "[ error1"},
         })
        EXPECT_EQ(events(text), expected) << text;
}

// The text is read in blocks of 64 KiB. A document must give the same tokens wherever a block ends.
TEST(JsonParser, ReadsAcrossBlocks)
{
    const std::string document =
        "{\"key\\n\": [-12.5e1, \"t\\u00e9\u00e9xt\", null], /* c */ \"skip\": \"0 1\n\", \"end\": true}";
    const std::string expected = events(document);
    // Puts the end of the first block after as many characters of the document as before says,
    // from 0 to all of them. The offset of the skipped string must count the spaces, too, or its
    // three characters would differ.
    for (size_t before = 0; before <= document.size(); ++before)
        ASSERT_EQ(events(std::string(65536 - before, ' ') + document), expected) << before;
}

TEST(JsonParser, LimitsTheLengthOfATokenOnly)
{
    const std::string text(JsonLexer::longestToken, '1');
    // The ten characters are "[ '" before the text and "' ] end" after it.
    EXPECT_EQ(events("[\"" + text + "\"]").size(), text.size() + 10);
    EXPECT_THROW(events("[\"" + text + "1\"]"), std::bad_alloc);
    EXPECT_THROW(events('[' + text + "1]"), std::bad_alloc);
    // Comments and skipped strings may be twice as long as the limit for a token.
    EXPECT_EQ(events("/*" + text + text + "*/{\"skip\":\"" + text + text + "\"}"), "{ skip= skipped111 } end");

    // Each bracket gives two characters and the end three. A parser that called itself for each
    // level would need a million nested calls here.
    const std::string nested(1'000'000, '[');
    EXPECT_EQ(events(nested).size(), 2 * nested.size() + 3);
}

} // namespace
} // namespace zelk::test
