/*
 * Feeds small JSGF texts to a JsgfReader and compares what it returns or throws with tables of
 * expected results. A grammar is read from one reader in a fixed order: header, name, then one
 * statement for each readRule, after which the getters describe that statement. rulesOf drives
 * this loop over a whole body, while tree parses a lone expansion without a statement around it.
 * Errors are compared as text, with the string "nothing" standing for no exception.
 */
#include "Expect.h"
#include "grammar/JsgfReader.h"
#include "grammar/RuleGrammarJsgf.h"

using namespace QEL;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The text passes as a C string, so a NUL byte in a test case would end it early.
Ref<JsgfReader> readerOf(const std::string& text) {
    return new JsgfReader(StringReader::construct(text.c_str()).get(), 1);
}

/// Returns the rules of a grammar's body, one in each line.
std::string rulesOf(const std::string& text) {
    const Ref<JsgfReader> reader = readerOf(text);
    std::string rules;
    // isPublic and getRule tell about the statement read last, so both are asked before the next
    // readRule. A null name means that the text is at its end.
    for (String name; !(name = reader->readRule()).isNull();) {
        // An import comes back under the name kImport with the imported name as its rule. The flag
        // is masked for it, so that the expected text does not depend on what isPublic says after
        // an import.
        const bool isPublic = reader->isPublic() && !(name == JsgfReader::kImport);
        rules += std::string(isPublic ? "public " : "") + name.utf8() + ": " +
                 RuleGrammar::toStringDebug(reader->getRule().get()).utf8() + "\n";
    }
    return rules;
}

std::string tree(const std::string& expansion) {
    return RuleGrammar::toStringDebug(RuleGrammarJsgf::ruleForJsgf(expansion.c_str()).get()).utf8();
}

}  // namespace

// The header is optional: a text that starts with the name gives an empty list. The keywords need
// no blank around them, as "# JSGF" and "grammarx" show, the latter naming the grammar x.
TEST(JsgfReader, readsHeaderAndName) {
    const struct {
        const char* text;
        std::vector<std::string> header;
        const char* name;
    } cases[] = {
        {"#JSGF V1.0;\r\ngrammar a.b.c ;", {"V1.0"}, "a.b.c"},
        {" # JSGF V1.0 UTF-8 en;/* c */ // d\ngrammarx;", {"V1.0", "UTF-8", "en"}, "x"},
        {"/** About it. */ grammar a_$1;", {}, "a_$1"},
    };
    for (const auto& c : cases) {
        const Ref<JsgfReader> reader = readerOf(c.text);
        EXPECT_EQ(texts(reader->readHeader()), c.header) << c.text;
        EXPECT_EQ(reader->readGrammarName(), c.name);
    }
    const struct {
        const char* text;
        const char* error;
    } bad[] = {
        {"#;grammar a;", "GrammarException: SyntaxError: No #JSGF header (missing JSGF keyword)"},
        {"#JSGF;", "GrammarException: SyntaxError: Missing JSGF version number"},
        {"#JSGF 1 2 3 4;", "GrammarException: SyntaxError: unexpected header-element 4"},
        {"#JSGF V1.0", "GrammarException: SyntaxError: Missing ; after:JSGF V1.0"},
        {"", "GrammarException: SyntaxError: Unexpected EOF, missing 'grammar <grammarName>'"},
        {"gram;", "GrammarException: SyntaxError: Missing 'grammar <grammarName>' as first"},
        {"/ grammar a;", "GrammarException: SyntaxError: Missing 'grammar <grammarName>' as first"},
        {"grammar a-b;", "Exception: illegal char 45 in grammar name"},
        {"grammar ;", "Exception: Illegal null or empty grammar name."},
    };
    // Both calls share one lambda, so the message is checked whichever of them throws. Only its
    // start is compared, which leaves out any position that follows. The 45 in one message is the
    // character code of '-'.
    for (const auto& c : bad) {
        EXPECT_THAT(thrown([&] {
                        const Ref<JsgfReader> reader = readerOf(c.text);
                        reader->readHeader();
                        reader->readGrammarName();
                    }),
                    testing::StartsWith(c.error));
    }
}

// Shows the shapes that callers can rely on. A weight on a lone expansion is dropped, and a group
// of one word stays a sequence while a group of one reference becomes the reference itself.
// Operators bind from left to right, so x*+ {t} is a tag around + around *. Backslashes inside
// tags are kept, and an unquoted word with special characters comes back quoted and escaped.
TEST(JsgfReader, buildsTrees) {
    const struct {
        const char* text;
        const char* tree;
    } cases[] = {
        {"", ""},
        {"yes", "RuleToken(\"yes\")"},
        {"new york", "RuleSequence([RuleToken(\"new\"), RuleToken(\"york\")])"},
        {"\"new \\\"york\"", "RuleToken(\"\"new \\\"york\"\")"},
        {"/2/ yes", "RuleToken(\"yes\")"},
        {"/2/ yes | /+5e-1/ no",
         "RuleAlternatives([RuleToken(\"yes\"), RuleToken(\"no\")], [2.000000, 0.500000])"},
        {"(hello)", "RuleSequence([RuleToken(\"hello\")])"},
        {"(<b>)", "<b>"},
        {"[x y]", "RuleCount(RuleSequence([RuleToken(\"x\"), RuleToken(\"y\")]), COUNT_OPTIONAL)"},
        {"x*+ {t}",
         "RuleTag(RuleCount(RuleCount(RuleToken(\"x\"), ZERO_OR_MORE), ONCE_OR_MORE), \"t\")"},
        {"x{a\\}b}{}", "RuleTag(RuleTag(RuleToken(\"x\"), \"a\\}b\"), \"\")"},
        {"x /* c */ y // d\n z",
         "RuleSequence([RuleToken(\"x\"), RuleToken(\"y\"), RuleToken(\"z\")])"},
        {"it's/a\\b\"c", "RuleToken(\"\"it's/a\\\\b\\\"c\"\")"},
        {"<NULL> | <a.b>", "RuleAlternatives([<NULL>, <a.b>])"},
        {"a | (b | [c]) d",
         "RuleAlternatives([RuleToken(\"a\"), RuleSequence([RuleAlternatives([RuleToken(\"b\"), "
         "RuleCount(RuleToken(\"c\"), COUNT_OPTIONAL)]), RuleToken(\"d\")])])"},
        // Inside groups, a comment ends the token before it.
        {"(yes//c\nno)", "RuleSequence([RuleToken(\"yes\"), RuleToken(\"no\")])"},
        {"(yes/* c */no {)//})",
         "RuleSequence([RuleToken(\"yes\"), RuleTag(RuleToken(\"no\"), "
         "\")//\")])"},
        {"(\"a ) b\")", "RuleSequence([RuleToken(\"\"a ) b\"\")])"},
        {"(a;)", "RuleSequence([RuleToken(\"a\")])"},
        {"\xE3\x81\x82\xE3\x80\x80\xC3\xA4",
         "RuleSequence([RuleToken(\"\xE3\x81\x82\"), RuleToken(\"\xC3\xA4\")])"},
    };
    // The last case separates its words with the bytes E3 80 80, the UTF-8 form of the ideographic
    // space U+3000, so more than ASCII blanks must end a word.
    for (const auto& c : cases) {
        EXPECT_EQ(tree(c.text), c.tree) << c.text;
    }
}

// Empty statements between semicolons are skipped, blanks inside an import's angle brackets are
// dropped, and the last statement may end with the text instead of a semicolon.
TEST(JsgfReader, readsStatements) {
    EXPECT_EQ(rulesOf("public<a>=x;;import <g.*>import < p.g.r >;<b> = <a>"),
              "public a: RuleToken(\"x\")\n"
              "JSGF_IMPORT: <g.*>\n"
              "JSGF_IMPORT: <p.g.r>\n"
              "b: <a>\n");
    // A tag needs something before it within the same alternative of the same group. The <b> and
    // [...] outside the bracket do not count for {t}.
    const Ref<JsgfReader> reader = readerOf("<a> = <b> [<c> <b>] ({t} | <d>)+;");
    EXPECT_THAT(thrown([&] { reader->readRule(); }), HasSubstr("tag without associated rule."));
    const Ref<JsgfReader> good = readerOf("<a> = <b> [<c> <b>] (<d>)+;");
    good->readRule();
    // References come in the order of their first use, from inside brackets too, and without
    // duplicates: <b> occurs twice but is listed once.
    EXPECT_THAT(texts(good->getRuleReferences()), ElementsAre("b", "c", "d"));
}

TEST(JsgfReader, namesTheLineAndTheReason) {
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"<a> = x | ;", "empty last (e.g. xxx | yyy | )    In line 1: <a> = x | ;"},
        {"\n\r\n<a> = | x;", "empty alternative (e.g. xx | | yy)    In line 3: <a> = |"},
        {"<a> = x | | y;", "empty alternative"},
        {"<a> = x);", "Unbalanced bracket: )"},
        {"<a> = (\nx\n(y z\n) = 2);",
         "Illegal use of '=' in rule expansion, missing ';'?    In "
         "line 4: ) ="},
        {"<a> = (/*\n\n*/\n x > );", "Unbalanced bracket: >    In line 4:  x >"},
        {"<a> = (x;\n<b> = y);", "Missing ) after:x;"},
        {"<a> = ();", "empty brackets ()"},
        {"<a> = [ ];", "empty brackets []"},
        {"<a> = * x;", "unary operator * without associated rule."},
        {"<a> = x | + y;", "unary operator + without associated rule."},
        {"<a> = x | {t} y;", "tag without associated rule."},
        {"<a> = /x/ y;", "Bad weight (not a number): x"},
        {"<a> = /1e39/ y;", "Bad weight (not a number): 1e39"},
        {"<a> = /1e999/ y;", "Bad weight (not a number): 1e999"},
        {"<a> = /-1/ y;", "Bad weight (value < 0.0): -1"},
        {"<a> = /2/ yes | no;", "Mixed alternatives with and without spefified weight."},
        {"<a> = /0/ yes | /0/ no;", "All weights zero."},
        {"<a> = x /*", "Unexpected EOF in comment (check for missing */)"},
        {"<a> = x /", "Missing / after:"},
        {"<a> = (x\r\ny\r", "Missing ) after:x\ny\n    In line 3: "},
        {"<a> = \"x", "Missing \" after:x"},
        {"<a> = ;", "Empty rule expansion rule a"},
        {"<b> = x; <a>", "Empty rule expansion rule a"},
        {"<a> <b> = x;", "Multiple rulenames without '='"},
        {"= x;", "Missing rule name"},
        {"<b..c> = x;", "Illegal rule name:b..c"},
        {"<NULL> = x;", "Illegal definition of reserved rulename:NULL"},
        {"import <g>;", "Illegal import statement (missing rulename or '*' ?):g"},
        {"<a> = <b.c>; import", "Illegal import statement"},
        {"import = x;", "Unexpected '=' after import statement."},
        {"import x;", "Illegal import statement. Missing '<' name '>' in import name?"},
        {"private <a> = x;", "Grammar body should be: import <ruleName>; || [public]"},
        {"x", "Unexpected character 'x' in grammar body."},
    };
    // The whole body is read, since some cases have a good statement before the bad one. Cases
    // that give no line leave it unchecked, because only the start is compared.
    for (const auto& c : cases) {
        EXPECT_THAT(thrown([&] { rulesOf(c.text); }),
                    testing::StartsWith(std::string("GrammarException: SyntaxError: ") + c.error))
            << c.text;
    }
}

TEST(JsgfReader, collectsDocComments) {
    const Ref<JsgfReader> reader = readerOf(
        "/** Says hi.\n *\n   ** a * b **\n * @word colour color\tk ah l er\n */ <a> = x;"
        "/** one */ <b> /***/ = y;"
        "<c> = x /** @word hi @word ho ho*/;");
    reader->readRule();
    // The asterisks that lead a line are stripped, but the one between a and b stays, as does the
    // tab.
    EXPECT_EQ(reader->getDocComment(), "Says hi.\n\na * b \n@word colour color\tk ah l er");
    reader->readRule();
    EXPECT_TRUE(reader->getDocComment().isNull());
    reader->readRule();
    // Unlike the doc comment, words add up over all statements: the first entry stems from the
    // comment on <a>. Its tab has become a blank here, and one comment may hold several @word
    // entries.
    EXPECT_THAT(texts(reader->getWords()), ElementsAre("colour color k ah l er", "hi ", "ho ho"));
}

// All steps share one reader, so each starts where the one before stopped, and changing their
// order changes every later result.
TEST(JsgfReader, readsCharacterByCharacter) {
    const Ref<JsgfReader> reader = readerOf("a\r\n\n  import x\\;y;(b (\")\") /*)*/ c) d) e");
    EXPECT_EQ(reader->nextChar(), 'a');
    EXPECT_EQ(reader->nextChar(), '\n');
    EXPECT_EQ(thrown([&] { reader->throwException("no"); }),
              "GrammarException: SyntaxError: no    In line 2: ");
    reader->skipWhitespace();
    // A failed gobble does not give back the letters that matched. The "im" of import is gone and
    // only the differing 'p' is still there, so the next call returns "port".
    EXPECT_FALSE(reader->gobble("imitate"));
    EXPECT_EQ(reader->expectChar(' ', false), "port");
    // A backslash takes the meaning from the end character and is dropped itself. The end
    // character is consumed but not returned, which is why '(' comes next.
    EXPECT_EQ(reader->expectChar(';', false), "x;y");
    EXPECT_EQ(reader->nextChar(), '(');
    reader->unread('(');
    // The count starts as if one bracket were already open, so the '(' put back here is a nested
    // one and the text ends before the ')' after d. Brackets in quotes or comments do not count,
    // and the comment turns into one blank, which makes three with its neighbours.
    EXPECT_EQ(reader->balanceBracket('(', ')'), "(b (\")\")   c) d");
}

// Without a limit, input like this could exhaust the stack of recursive code. Groups, operators
// and tags each add depth and must all be counted. For square brackets, 499 levels pass and 600
// fail.
TEST(JsgfReader, refusesWhatIsNestedTooDeeply) {
    const auto repeat = [](const char* text, int n) {
        std::string result;
        for (int i = 0; i < n; ++i) result += text;
        return result;
    };
    EXPECT_EQ(thrown([&] { tree(repeat("[", 499) + "x" + repeat("]", 499)); }), "nothing");
    for (const std::string& text :
         {repeat("(", 100000) + "x" + repeat(")", 100000), "x" + repeat("+", 100000),
          "x" + repeat("{t}", 100000), repeat("[", 600) + "x" + repeat("]", 600)}) {
        EXPECT_THAT(thrown([&] { tree(text); }), HasSubstr("rule nested too deeply"));
    }
}
