/*
 * Checks how result tokens are stored, filtered and turned into text. Tokens come from one helper
 * and pass through a stream and back, through the filters for partial results, or through
 * rendering and joining. Rendering depends on neighbours: a token's case rule acts on the token
 * behind it, and its spacing flags act together with those of the tokens around it.
 */
#include <gtest/gtest.h>

#include "base/StreamBytes.h"
#include "recognition/RedovaVe.h"
#include "recognition/ResultFilter.h"
#include "recognition/ResultToken.h"
#include "util/Properties.h"

namespace QEL {
namespace {

Ref<ResultToken> token(const char* text, bool isGrammarToken = true, int nextTokenCase = 10,
                       int spacingFlags = 0, Properties* properties = nullptr) {
    return ResultToken::construct(0, 480, 0.7f, text, text, text, isGrammarToken, nextTokenCase,
                                  spacingFlags, true, properties);
}

TEST(ResultToken, comesBackFromItsStoredForm) {
    RedovaVe::initMinimal();
    const Ref<Properties> properties(new Properties);
    properties->setProperty("n", 5);
    // Tokens must come back both without properties and with some.
    for (Properties* p : {static_cast<Properties*>(nullptr), properties.get()}) {
        const Ref<ResultToken> stored = token("a<b", true, 12, 5, p);
        const std::string bytes = written([&](ObjectOutputStream* out) { stored->write(out); });
        const Ref<ResultToken> back = ResultToken::readAndConstruct(streamOver(bytes).get());
        // The confidence 0.7 comes out as 179/256 = 0.69921875, so it must not be compared with
        // the original value.
        EXPECT_STREQ(back->toXmlString().utf8(),
                     "<ResultToken startTime=\"0\" endTime=\"480\" internal=\"a&lt;b\" "
                     "written=\"a&lt;b\" spoken=\"a&lt;b\" isGrammarToken=\"T\" "
                     "conf=\"0.699219\" />");
        EXPECT_EQ(back->getNextTokenCase(), 12);
        EXPECT_EQ(back->getSpacingFlags(), 5);
    }
}

TEST(ResultFilter, dropsFillersAndCountsWhatIsFinal) {
    const auto sequence = PartialResultTokenSequence::construct(
        {token("a"), token("/sil/", false), token("b")}, 2, true);
    ResultFilterAll().filterPartial(sequence.get());
    EXPECT_EQ(sequence->getTokens().size(), 3);
    // Two of the three tokens were final, "a" and the filler. Dropping the filler must lower that
    // count as well, from 2 to 1, or "b" would pass for final.
    ResultFilter().filterPartial(sequence.get());
    EXPECT_EQ(sequence->getTokens().size(), 2);
    EXPECT_EQ(sequence->getFinalizedTokenN(), 1);
    EXPECT_TRUE(sequence->isPartial());
}

TEST(ResultFilter, canBeStoredInAProperty) {
    const PropertyRefObject property("filter", Ref<RefObject>(new ResultFilter).get());
    const std::string bytes = written([&](ObjectOutputStream* out) { property.write(out); });
    // Only the last four bytes are compared, so the bytes before them may change without breaking
    // this test.
    EXPECT_EQ(bytes.substr(bytes.size() - 4), fromHex("00 00 00 01"));
}

TEST(ResultFilter, rendersCaseAndSpaces) {
    const struct {
        ResultFilter::Tokens tokens;
        int caseRule, flags;
        const char* text;
    } cases[] = {
        {{token("hello"), token("world")}, 11, 2, "Hello world"},
        {{token("hello"), token("world")}, 10, 0, " hello world"},
        {{token("a", true, 12), token("bc", true, 13), token("DE")}, 11, 2, "A BC de"},
        {{token("1", true, 10, 4), token("2", true, 10, 4), token("x")}, 10, 2, "12 x"},
        {{token("x"), token("1", true, 10, 4), token(".", true, 10, 1)}, 10, 2, "x 1."},
        {{token("(", true, 10, 2), token("x")}, 10, 2, "(x"},
    };
    // The rule and flags of a case stand for what came before the first token. Rule 11 makes
    // "hello" begin with a capital, 12 on "a" turns "bc" into "BC", and 13 on "bc" turns "DE" into
    // "de". Flag 2 leaves out the space behind a token, 1 the space before it, and 4 the space
    // between two tokens that both have it.
    for (const auto& c : cases) {
        const ResultFilter::Tokens rendered =
            ResultFilter::renderTokens(c.tokens, c.caseRule, c.flags);
        EXPECT_STREQ(ResultFilter::concatTokens(rendered).utf8(), c.text);
    }
}

}  // namespace
}  // namespace QEL
