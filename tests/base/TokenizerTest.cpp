#include <gtest/gtest.h>

#include <string>

#include "base/Exception.h"
#include "base/Tokenizer.h"

namespace QEL {
namespace {

/// Returns the tokens with their types, as in "word|10|-1".
template <class Next>
std::string tokensOf(const char* text, bool eol, Next next) {
    StringTokenizer tokens(text);
    tokens.setEolIsSignificant(eol);
    std::string all;
    for (;;) {
        const int type = next(tokens);
        if (type == Tokenizer::kWord) {
            all += std::string("[") + tokens.getLexeme().utf8() + "]";
        } else {
            all += std::to_string(type);
        }
        if (type == Tokenizer::kEndOfInput) return all;
    }
}

TEST(Tokenizer, readsTokens) {
    const struct {
        const char* text;
        bool eol;
        const char* tokens;
    } cases[] = {
        {"set {a b {c}} \"x y\"\n", true, "[set][a b {c}][x y]10-1"},
        {"x \"\"", true, "[x][]-1"},
        {"'it\"s'", true, "[its]-1"},
        {"/ note\nx", true, "[ note]10[x]-1"},
        {"a/b", true, "[a][b]-1"},
        {"a\r\nb", false, "[a][b]-1"},
        {"a\r\nb", true, "[a]10[b]-1"},
        {"\"abc", true, "[abc]-1"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(tokensOf(c.text, c.eol, [](Tokenizer& t) { return t.nextToken(); }), c.tokens)
            << c.text;
    }
    StringTokenizer unmatched("ab}");
    EXPECT_THROW(unmatched.nextToken(), Exception);
}

TEST(Tokenizer, readsLexemesWithTheirQuotes) {
    const auto next = [](Tokenizer& t) { return t.nextLexeme(); };
    EXPECT_EQ(tokensOf("a \"b c\" d", true, next), "[a][\"b c\"][d]-1");
    EXPECT_EQ(tokensOf("a\\ b", true, next), "[a\\ b]-1");
    EXPECT_EQ(tokensOf("\"a\\\"b\"", true, next), "[\"a\\\"b\"]-1");
    EXPECT_THROW(tokensOf("a/b", true, next), Exception);
    Array<String> lexemes;
    StringTokenizer("a b").constructLexemeArray(lexemes);
    EXPECT_EQ(lexemes, (Array<String>{"a", "b", ""}));
}

TEST(Tokenizer, splitsLists) {
    EXPECT_EQ(Tokenizer::constructStringArray("  a \t b  "), (Array<String>{"a", "b"}));
    EXPECT_EQ(Tokenizer::constructStringArray("a,,b,", ','), (Array<String>{"a", "b"}));
    EXPECT_EQ(Tokenizer::constructStringArray("").size(), 0);
    EXPECT_THROW(Tokenizer::constructStringArray(String()), Exception);
}

TEST(SyntaxTable, knowsBlanks) {
    SyntaxTable table;
    EXPECT_TRUE(table.isBlank("\n \t"));
    EXPECT_STREQ(table.trim("\n x \n").utf8(), "x");
    EXPECT_TRUE(SyntaxTable::isANSIPunct(' '));
    EXPECT_FALSE(SyntaxTable::isANSIDoubleDigit('E'));
}

}  // namespace
}  // namespace QEL
