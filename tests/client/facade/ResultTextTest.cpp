/*
 * Checks the texts made from accepted, updated and rejected results by comparing them as strings.
 * A text starts with a letter for its kind; byte 1 separates its parts, "|" the words and ":" the
 * fields of a word. greeting() builds the result of two words that the tests vary, accepted()
 * formats it with the chosen options, and readable() makes the separators visible. Times come out
 * 1000 higher than in the context, because the tests pass 1000 as an offset.
 */
#include <gtest/gtest.h>

#include <string>

#include "client/facade/OrvDsrsRecognizerTools.h"
#include "client/facade/ResultContext.h"

namespace {

using Tools = ORV::OrvDsrsRecognizerTools;

/// Replaces the byte 1 by ";", so that people can read the text.
std::string readable(const QEL::StringBuffer& out) {
    std::string text = QEL::String(out).utf8();
    for (char& c : text) c = c == 1 ? ';' : c;
    return text;
}

// The confidences are sums of powers of two, so their six printed decimals are exact. That of the
// whole, 0.375, differs from those of the words, so a text shows which one was used.
QEL::Ref<ResultContext> greeting() {
    QEL::Ref<ResultContext> context(new ResultContext);
    context->tokens = {{"hello", "HELLO", 0.875f, 100, 400}, {"world", "WORLD", 0.75f, 400, 900}};
    context->confidence = 0.375f;
    context->tags = {"greeting", "all"};
    context->rule = "main";
    return context;
}

// Tests name just the options that differ from these defaults, and must name them in the order of
// the fields.
struct Options {
    bool alternatives = false;
    bool confidence = false;
    bool times = false;
    bool spokenForm = false;
    bool confidenceAsNumber = false;
    float level = 0.5f;
    const char* filler = "";
};

std::string accepted(const ResultContext& context, const Options& o, const Tools::Path& path = {}) {
    QEL::StringBuffer out;
    const bool isAccepted = Tools::makeAcceptedResultData(
        &context, &context, path, nullptr, nullptr, 1000, o.alternatives, o.confidence, o.times,
        o.spokenForm, o.confidenceAsNumber, o.level, o.filler, true, out);
    return isAccepted ? readable(out) : "refused";
}

TEST(ResultTextTest, AcceptedResults) {
    const auto context = greeting();
    // After the words come the spoken forms, the times of the whole and of each word, the tags and
    // the rule.
    const std::string rest = ";HELLO|WORLD;1100-1900|1100-1400|1400-1900;greeting|all;main;";
    EXPECT_EQ(accepted(*context, {}), "A hello|world" + rest);
    EXPECT_EQ(accepted(*context, {.confidence = true, .times = true}),
              "A hello:0.875000:1100:1400|world:0.750000:1400:1900" + rest);
    // Fields have fixed places: confidence, start, end, spoken form, then two numbers from the
    // path. Empty fields before a filled one keep their colons, hence four of them before HELLO.
    EXPECT_EQ(accepted(*context, {.spokenForm = true}), "A hello::::HELLO|world::::WORLD" + rest);
    // A path has one number more than there are words: 7, 8, 9 gives 7:8 to the first word and 8:9
    // to the second.
    EXPECT_EQ(accepted(*context, {}, {7, 8, 9}), "A hello:::::7:8|world:::::8:9" + rest);
    EXPECT_EQ(accepted(*context, {.confidenceAsNumber = true}),
              "A hello|world;0.375000;1100-1900;greeting|all;main;");
    // The best word decides, and equality is enough: 0.875 passes although the other word has 0.75
    // and the whole 0.375.
    EXPECT_EQ(accepted(*context, {.level = 0.875f}), "A hello|world" + rest);
    EXPECT_EQ(accepted(*context, {.level = 0.9f}), "refused");
}

TEST(ResultTextTest, AlternativesStandBehindTheirWord) {
    const auto context = greeting();
    const auto words = [&](const Options& o) {
        const std::string text = accepted(*context, o);
        return text.substr(0, text.find(';'));
    };
    context->slots = {{{"hello", "", 0.5f, 100, 400}, {"hallo", "", 0.125f, 110, 400}},
                      {{"word", "", 0.25f, 400, 900}, {"world", "", 0.5f, 400, 900}}};
    // The word of the best path comes first with its confidence from tokens, 0.875 and not the 0.5
    // of the graph, and isn't repeated behind itself.
    EXPECT_EQ(words({.alternatives = true, .confidence = true}),
              "A hello:0.875000 hallo:0.125000|world:0.750000 word:0.250000");

    // The first two places have words that the best path lacks, one of them beside silence. The
    // last place lacks a word that the best path has.
    context->slots = {{{"oh", "", 0.25f, 0, 90}},
                      {{nullptr, "", 0.5f, 0, 90}, {"ah", "", 0.25f, 0, 90}},
                      {{"word", "", 1.0f, 400, 900}}};
    EXPECT_EQ(words({.alternatives = true}), "A <-> oh|<-> ah|hello|world word");
    // An alternative is shown with no more confidence than its word: "word" has 1.0 in the graph
    // but gets the 0.75 of "world". The first <-> has no number, as its slot has no empty arc.
    EXPECT_EQ(words({.alternatives = true, .confidence = true}),
              "A <-> oh:0.250000|<->:0.500000 ah:0.250000|hello:0.875000|"
              "world:0.750000 word:0.750000");
    // With this filler, places led by silence vanish together with their alternatives.
    EXPECT_EQ(words({.alternatives = true, .filler = " "}), "A hello|world word");

    // An empty spoken form still has its field, as that of silence has.
    EXPECT_EQ(words({.alternatives = true, .times = true, .spokenForm = true}),
              "A <-> oh::1000:1090:|<->::1000:1090: ah::1000:1090:|"
              "hello::1100:1400:HELLO|world::1400:1900:WORLD word::1400:1900:");

    // There are ten alternatives at most, including the word itself.
    context->tokens.resize(1);
    context->slots = {{}};
    for (const char* w : {"a", "b", "c", "d", "e", "f", "g", "h", "i", "j", "k", "hello"}) {
        context->slots[0].push_back({w, "", 0.0f, 100, 400});
    }
    // Of the eleven others, a to k, nine fit behind "hello", so j and k are dropped. "hello" leads
    // although it is last in its slot.
    EXPECT_EQ(words({.alternatives = true}), "A hello a b c d e f g h i");
}

TEST(ResultTextTest, PunctuationAcceptsNothing) {
    const auto context = greeting();
    // The comma's 1.0 is above both levels, yet the best real word decides: its 0.875 fails 0.9
    // and passes 0.8.
    context->tokens.push_back({",", "", 1.0f, 900, 900, true});
    for (const bool alternatives : {false, true}) {
        EXPECT_EQ(accepted(*context, {.alternatives = alternatives, .level = 0.9f}), "refused");
        EXPECT_NE(accepted(*context, {.alternatives = alternatives, .level = 0.8f}), "refused");
    }
}

TEST(ResultTextTest, OtherResults) {
    const auto context = greeting();
    // One buffer serves all four calls, so each must replace the text of the call before.
    QEL::StringBuffer out;
    Tools::makeUpdatedResultData(context.get(), nullptr, 1000, 2, 0, 1, true, true, false, false,
                                 false, "", true, out);
    EXPECT_EQ(readable(out), "U \xE3\x80\x89hello:0.875000|world:0.750000");
    Tools::makeRejectedResultData(context.get(), 1000, 5, 6, 'o', false, out);
    EXPECT_EQ(readable(out), "R o");
    // With the flag set, a rejection looks like an accepted result without words, tags or rule,
    // and its letter moves to the last part.
    Tools::makeRejectedResultData(context.get(), 1000, 5, 6, 'o', true, out);
    EXPECT_EQ(readable(out), "A ;0.375000;1100-1900;;;o;");
    // Without a context the confidence is 0, and the times are the arguments 5 and 6 with no
    // offset added.
    Tools::makeRejectedResultData(nullptr, 1000, 5, 6, 'c', true, out);
    EXPECT_EQ(readable(out), "A ;0.000000;5-6;;;c;");
}

TEST(ResultTextTest, Tokens) {
    const auto normal = [](const char* token, const char* filler, bool cut) {
        return std::string(Tools::normalizeToken(token, filler, cut).utf8());
    };
    EXPECT_EQ(normal("word\\x", "", true), "word");
    EXPECT_EQ(normal("word\\x", "", false), "word\\x");
    // Nothing would remain before the backslash, so the token stays whole.
    EXPECT_EQ(normal("\\x", "", true), "\\x");
    // "|" and ":" would be read as separators, so their full-width forms replace them. The literal
    // is split because a "b" or "d" right after an escape would count as another hex digit.
    EXPECT_EQ(normal("a|b c:d", "", true),
              "a\xEF\xBD\x9C"
              "b_c\xEF\xBC\x9A"
              "d");
    EXPECT_EQ(normal(nullptr, "", true), "<->");
    EXPECT_EQ(normal("%wildcard", "", true), "%wildcard%");
    EXPECT_EQ(normal("%um%", " ", true), "<->");
    EXPECT_EQ(normal("%um%", "...", true), "...");
    // With nothing between the percent signs, the token isn't replaced by the filler.
    EXPECT_EQ(normal("%%", "...", true), "%%");
}

}  // namespace
