/*
 * Checks how speech grammars in ABNF and XML, and partly JSGF, are read, written, linked, stored
 * and compiled. The fixture gives a test its own empty GrammarSet; loadAbnf and loadXml read a
 * text into it, and rules are then compared through their debug text. These helpers do not follow
 * references, so a text may name documents that do not exist; tests that need the referred
 * documents call the loaders directly with true. Fixed tables pin single constructs and messages,
 * while random rules and damaged texts try mixtures of them. A load that fails must leave the set
 * as it was.
 */
#include "Expect.h"
#include "RandomRules.h"
#include "Trees.h"
#include "base/CharSetProvider.h"
#include "base/MemoryInputStream.h"
#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "client/link/ScriptedServer.h"
#include "grammar/AbnfReader.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/RuleGrammarJsgf.h"
#include "grammar/RuleGrammarXml.h"
#include "grammar/W3cGrammar.h"

using namespace QEL;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Hands over plain bytes, so decoding is left to the reader under test.
Ref<IInputStream> streamOf(const std::string& text) {
    return new MemoryInputStream(
        Array<char>(ArrayRange<char>{text.data(), text.data() + text.size()}));
}

String debugText(const Ref<IRule>& rule) { return RuleGrammar::toStringDebug(rule.get()); }

class W3cGrammarTest : public testing::Test {
protected:
    // With a null encoding the reader depends on the header of the text to name one. The default
    // of UTF-8 lets the tables leave the header out. The same URI may be loaded again and again
    // into one set, which the tables do.
    Ref<RuleGrammarAbnf> loadAbnf(const std::string& text, const char* encoding = "UTF-8",
                                  const char* uri = "file:/g/a.abnf") {
        return RuleGrammarAbnf::loadAbnf(streamOf(text).get(), uri, encoding, false, set.get());
    }
    // The null String gives no encoding from outside, so the XML declaration or the XML default
    // decides.
    Ref<RuleGrammarXml> loadXml(const std::string& text, const char* uri = "file:/g/a.grxml") {
        return RuleGrammarXml::loadXml(streamOf(text).get(), uri, String(), false, set.get());
    }
    /// Returns the tree of an expansion in ABNF.
    std::string abnf(const std::string& expansion) {
        // The expansion is put in unchanged, so a row may hold comments and line ends, but must
        // not close the rule itself.
        return debugText(loadAbnf("$r = " + expansion + ";")->getRule("r")).utf8();
    }
    std::string xml(const std::string& content) {
        // The version attribute is needed here, because a grammar element without one is refused.
        return debugText(loadXml("<grammar version=\"1.0\"><rule id=\"r\">" + content +
                                 "</rule></grammar>")
                             ->getRule("r"))
            .utf8();
    }

    // Google Test makes a new fixture object for each test, so no grammar passes from one test to
    // the next.
    Ref<GrammarSet> set{new GrammarSet};
};

}  // namespace

// A tag belongs to the item just before it, and to <NULL> when there is none. A group with one
// item leaves no node of its own. An apostrophe inside a word, as in what's, does not open a
// quoted token. An outside reference joins the URI and the rule with a dot; without a rule the
// name ends in that dot, which means the root rule.
TEST_F(W3cGrammarTest, readsAbnfExpansions) {
    // A missing weight counts as 1, so "/2/ x | y" gives 2 and 1. Weights that are all 1 are not
    // kept, nor is the weight of a single alternative. Repeats from 0 to 1, from 0 and from 1 have
    // kinds of their own without numbers, and others keep their bounds. A fraction is cut off, so
    // 2.9 becomes 2. Languages after ! and repeat probabilities are read and then dropped.
    const struct {
        const char* text;
        const char* tree;
    } cases[] = {
        {"", "RuleSequence()"},
        {"x y | z",
         "RuleAlternatives([RuleSequence([RuleToken(\"x\"), RuleToken(\"y\")]), "
         "RuleToken(\"z\")])"},
        {"/2/ x | y",
         "RuleAlternatives([RuleToken(\"x\"), RuleToken(\"y\")], [2.000000, 1.000000])"},
        {"/1/ x | y", "RuleAlternatives([RuleToken(\"x\"), RuleToken(\"y\")])"},
        {"/5/ x", "RuleToken(\"x\")"},
        {"()", "<NULL>"},
        {"[]", "RuleCount(RuleSequence(), COUNT_OPTIONAL)"},
        {"\"new york\" '7'", "RuleSequence([RuleToken(\"\"new york\"\"), RuleToken(\"7\")])"},
        {"what's x | don't 'y'",
         "RuleAlternatives([RuleSequence([RuleToken(\"what's\"), RuleToken(\"x\")]), "
         "RuleSequence([RuleToken(\"don't\"), RuleToken(\"y\")])])"},
        {"x {t} y", "RuleSequence([RuleTag(RuleToken(\"x\"), \"t\"), RuleToken(\"y\")])"},
        {"{t} y", "RuleSequence([RuleTag(<NULL>, \"t\"), RuleToken(\"y\")])"},
        {"x (y {t})", "RuleSequence([RuleToken(\"x\"), RuleTag(RuleToken(\"y\"), \"t\")])"},
        {"x<0-> {t}", "RuleTag(RuleCount(RuleToken(\"x\"), ZERO_OR_MORE), \"t\")"},
        {"(a b)!en-US <1->",
         "RuleCount(RuleSequence([RuleToken(\"a\"), RuleToken(\"b\")]), ONCE_OR_MORE)"},
        {"x<3>", "RuleCount(RuleToken(\"x\"), M_TIMES,3)"},
        {"x<3->", "RuleCount(RuleToken(\"x\"), AT_LEAST_M_TIMES,3)"},
        {"x<2 - 5 /0.5/ >", "RuleCount(RuleToken(\"x\"), BETWEEN_M_AND_N_TIMES,2, 5)"},
        {"x<2.9>", "RuleCount(RuleToken(\"x\"), M_TIMES,2)"},
        {"x<0-1>", "RuleCount(RuleToken(\"x\"), COUNT_OPTIONAL)"},
        {"x<-2>", "RuleToken(\"x\")"},
        {"$a $NULL $<g.gram> $<g.gram#b>~<application/srgs>",
         "RuleSequence([<a>, <NULL>, <g.gram.>, <g.gram.b>])"},
        {"/* a\n */ x // y\n z", "RuleSequence([RuleToken(\"x\"), RuleToken(\"z\")])"},
    };
    for (const auto& c : cases) EXPECT_EQ(abnf(c.text), c.tree) << c.text;
    // The same line end has to close the header and to end the // comment. If a lone \r did not
    // count, the comment would swallow z and the semicolon.
    for (const std::string end : {"\n", "\r\n", "\r", "\n\n", " \n"}) {
        const auto grammar = loadAbnf("#ABNF 1.0;" + end + "$r = x // y" + end + "z;");
        EXPECT_EQ(debugText(grammar->getRule("r")),
                  "RuleSequence([RuleToken(\"x\"), RuleToken(\"z\")])");
    }
}

// The line in a message is where the reader stopped, so an open comment or a weight list is
// reported at its end, not at its start.
TEST_F(W3cGrammarTest, namesTheLineOfAnAbnfMistake) {
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"", "IOException: Empty grammar"},
        {"\xEF\xBB\xBF", "IOException: Empty grammar"},
        {"#ABNF 2.0;\n", "GrammarException: Syntax error line 1: Invalid ABNF header"},
        {"#ABNF 1.0 UTF-8\n$a = x;\n",
         "GrammarException: Syntax error line 1: ';' expected at the end of the ABNF header"},
        {"#ABNF 1.0; $a = x;",
         "GrammarException: Syntax error line 1: ABNF header must be terminated by a new line"},
        {"#ABNF 1.0;", "GrammarException: Syntax error line 1: ABNF header must be terminated by"},
        {"#ABNF 1.0;\n \nroot $;", "GrammarException: Syntax error line 3: Invalid root rule"},
        {"language en",
         "GrammarException: Syntax error line 1: language <lang> must be terminated"},
        {"meta 'a\n", "GrammarException: Syntax error line 1: missing ''' character"},
        {"meta 'a' as 'b';", "GrammarException: Syntax error line 1: Expecting 'is', got 'as'"},
        {"meta 'a' is 'b' c;", "GrammarException: Syntax error line 1"},
        {"\n$a x;", "GrammarException: Syntax error line 2: '=' expected after rule name a"},
        {"$a = x", "IOException: End of file reached line 1"},
        {"$a = x 7;", "GrammarException: Syntax error line 1: ';' expected at the end of the rule"},
        {"$a = x; language en;", "GrammarException: Syntax error line 1: Invalid rule definition"},
        {"$a = $;", "IOException: Syntax error line 1: Rule reference expected"},
        {"$a = $<b#NULL>;", "IOException: Syntax error line 1: can't externally refence NULL"},
        {"$a = $<b;",
         "GrammarException: Syntax error line 1: '>' expected at the end of an external"},
        {"$a = $<b>~c;", "GrammarException: Syntax error line 1: media type must be like ~<type>"},
        {"$a = x {t;", "GrammarException: Syntax error line 1: '}' expected at the end of a tag"},
        {"$a = [x;", "GrammarException: Syntax error line 1: ']' expected"},
        {"$a = (x;", "GrammarException: Syntax error line 1: ')' expected"},
        {"$a = 'x;", "GrammarException: Syntax error line 1: ' expected at the end of a signle"},
        {"$a = x<y>;", "GrammarException: Syntax error line 1: repeat must be a number"},
        {"$a = x<65536->;", "GrammarException: Syntax error line 1: repeat must be a number"},
        {"$a = x<1-65536>;", "GrammarException: Syntax error line 1: repeat must be a number"},
        {"$a = x<5-2>;", "GrammarException: Syntax error line 1: repeat must be a number"},
        {"$a = x<1 /2/>;",
         "GrammarException: Syntax error line 1: probabilities must be a between"},
        {"$a = x<1;", "GrammarException: Syntax error line 1: '>' expected after probalility"},
        {"$a = /x/ y;", "GrammarException: Syntax error line 1: probabilities must be number"},
        {"$a = /1 y;", "GrammarException: Syntax error line 1: '/' expected after weight"},
        {"$a = /12345678901234567/ y;",
         "GrammarException: Syntax error line 1: number can't be more than 16 characters"},
        {"$a = /0/ x |\n /0/ y;",
         "IllegalArgumentException: Syntax error line 2: All weights zero."},
        {"$a = x /*\n ;", "IOException: End of file reached line 2"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(thrown([&] { loadAbnf(c.text); }), testing::StartsWith(c.error)) << c.text;
        // The set is shared by the rows, so a rule or grammar left behind by a failed load would
        // show here.
        EXPECT_TRUE(set->listGrammars().empty());
    }
    // With neither an argument nor a header there is nothing to decode the text with.
    EXPECT_THAT(thrown([&] { loadAbnf("$a = x;", nullptr); }),
                HasSubstr("Specify the text encoding while creating the ABNF reader"));
    // The header is read before an encoding is needed, so its own mistake is reported, not the
    // missing encoding.
    EXPECT_THAT(thrown([&] { loadAbnf("#ABNF 2.0;\n$a = x;", nullptr); }),
                HasSubstr("Invalid ABNF header"));
    // Groups are read by recursion. The depth limit must throw long before 100000 open brackets
    // could use up the stack.
    const std::string deep = "$a = " + std::string(100000, '(') + "x;";
    EXPECT_THAT(thrown([&] { loadAbnf(deep); }), HasSubstr("rule nested too deeply"));
}

// The three formats go into one set, and their references stay unloaded. The checks pick facts
// that depend on several statements being understood, not the full trees.
TEST_F(W3cGrammarTest, readsPublishedExamples) {
    // The encoding passed at the end is null, so the reader must take UTF-8 from the header.
    const Ref<RuleGrammarAbnf> abnf = loadAbnf(
        "#ABNF 1.0 UTF-8;\n"
        "\n"
        "// Default grammar language is US English\n"
        "language en-US;\n"
        "\n"
        "// Single language attachment to tokens\n"
        "// Note that \"fr-CA\" (Canadian French) is applied to only\n"
        "//  the word \"oui\" because of precedence rules\n"
        "mode voice;\n"
        "root $city_state;\n"
        "tag-format <semantics/1.0-literals>;\n"
        "base <file:/base/file-path>;\n"
        "lexicon <http://www.example.com/lexicon.file>;\n"
        "meta \"Creator\" is \"Stephanie Williams\";\n"
        "http-equiv \"Expires\" is \"0\";\n"
        "\n"
        "public $city = (Boston | \"New York\" | Madrid);\n"
        "$state = (Florida | North Dakota | Texas);\n"
        "/**\n * References to local rules\n * Artificial example allows \"Boston, Texas!\"\n */\n"
        "public $city_state = $city $state;\n"
        "$command = $action $object;\n"
        "$action = /10/ open {TAG-CONTENT-1} | /2/ close {TAG-CONTENT-2} | /1/ delete | move;\n"
        "$object = [the | a] (window | file | menu);\n"
        "$polite = [please | kindly | oh mighty computer] very <0-1 /0.6/>;\n"
        "public $flight = I want to fly to $<http://www.example.com/places.gram#city>;\n",
        nullptr);
    EXPECT_EQ(abnf->getGrammarLang(), "en-US");
    EXPECT_EQ(abnf->getRootRuleName(), "city_state");
    EXPECT_EQ(abnf->listRuleNames().size(), 8);
    // The base statement replaces the URI that the text was loaded from.
    EXPECT_EQ(abnf->getBaseURI()->toString(), "file:/base/file-path");
    // The list names documents, so the rule after # is left out.
    EXPECT_THAT(texts(abnf->listGrammarReferences()),
                ElementsAre("http://www.example.com/places.gram"));

    const Ref<RuleGrammarXml> xml = loadXml(
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<!DOCTYPE grammar PUBLIC \"-//W3C//DTD GRAMMAR 1.0//EN\"\n"
        "                  \"http://www.w3.org/TR/speech-grammar/grammar.dtd\">\n"
        "<!-- the default grammar language is US English -->\n"
        "<grammar xmlns=\"http://www.w3.org/2001/06/grammar\"\n"
        "         xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"\n"
        "         xsi:schemaLocation=\"http://www.w3.org/2001/06/grammar\n"
        "                             http://www.w3.org/TR/speech-grammar/grammar.xsd\"\n"
        "         xml:lang=\"en-US\" version=\"1.0\" root=\"main\">\n"
        "<rule id=\"main\" scope=\"public\">\n"
        "  <example> please move the window </example>\n"
        "  <ruleref uri=\"http://grammar.example.com/politeness.grxml#startPolite\"/>\n"
        "  <ruleref uri=\"#command\"/>\n"
        "</rule>\n"
        "<rule id=\"command\"><ruleref uri=\"#action\"/> <ruleref uri=\"#object\"/></rule>\n"
        "<rule id=\"action\">\n"
        "   <one-of>\n"
        "      <item weight=\"10\"> open   <tag>TAG-CONTENT-1</tag> </item>\n"
        "      <item weight=\"2\">  close  <tag>TAG-CONTENT-2</tag> </item>\n"
        "   </one-of>\n"
        "</rule>\n"
        "<rule id=\"object\">\n"
        "  <item repeat=\"0-1\"> <one-of> <item>the</item> <item>a</item> </one-of> </item>\n"
        "  <one-of> <item> window </item> <item> file </item> </one-of>\n"
        "</rule>\n"
        "</grammar>\n");
    EXPECT_EQ(xml->getGrammarLang(), "en-US");
    // An item stays a RuleSequence even around one child, unlike a group in ABNF. The tag wraps
    // the token in front of it, not the item.
    EXPECT_EQ(debugText(xml->getRule("action")),
              "RuleAlternatives([RuleSequence([RuleTag(RuleToken(\"open\"), \"TAG-CONTENT-1\")]), "
              "RuleSequence([RuleTag(RuleToken(\"close\"), \"TAG-CONTENT-2\")])])");
    // A reference that starts with # stays a plain local name.
    EXPECT_EQ(
        debugText(xml->getRule("main")),
        "RuleSequence([<http::grammar.example.com/politeness.grxml.startPolite>, <command>])");

    // The imports name grammars that are not in the set; that does not matter while references are
    // not loaded. StringReader hands over characters, so the encoding in the header has nothing to
    // decode here.
    const Ref<RuleGrammarJsgf> jsgf = RuleGrammarJsgf::loadJsgf(
        StringReader::construct("#JSGF V1.0 ISO8859-1 en;\n"
                                "\n"
                                "grammar com.acme.commands;\n"
                                "import <com.acme.politeness.startPolite>;\n"
                                "import <com.acme.politeness.endPolite>;\n"
                                "\n"
                                "/**\n"
                                "  * Basic command.\n"
                                "  * @example please move the window\n"
                                "  * @example open a file\n"
                                "  */\n"
                                "\n"
                                "public <basicCmd> = <startPolite> <command> <endPolite>;\n"
                                "\n"
                                "<command> = <action> <object>;\n"
                                "<action> = /10/ open |/2/ close |/1/ delete |/1/ move;\n"
                                "<object> = [the | a] (window | file | menu);\n")
            .get(),
        false, set.get());
    // The writer puts its own spacing around a group, and so the result differs from the source
    // text in blanks.
    EXPECT_EQ(RuleGrammarJsgf::toString(jsgf->getRule("object").get()),
              "[the | a] ( window | file | menu )");
}

// A rule with one child becomes that child, but an item keeps a sequence around its content.
// Several words in one piece of text form a sequence too, and therefore "a b" in an item gives two
// sequences, one inside the other.
TEST_F(W3cGrammarTest, readsXmlContent) {
    // An example is skipped and does not count as something a tag could belong to. A second tag
    // wraps the first. An empty item and a repeat of 0 both become <NULL>. Blanks around the
    // numbers of a repeat are allowed. The text of a token element is trimmed, then quoted if a
    // blank remains inside. Relative URIs are resolved against the document: b.grxml in
    // file:/g/a.grxml becomes file:/g/b.grxml.
    const struct {
        const char* text;
        const char* tree;
    } cases[] = {
        {"", "RuleSequence()"},
        {"a", "RuleToken(\"a\")"},
        {"<item repeat=\"2\">a b</item>",
         "RuleCount(RuleSequence([RuleSequence([RuleToken(\"a\"), RuleToken(\"b\")])]), "
         "M_TIMES,2)"},
        {"<item>\"new york\"</item>", "RuleSequence([RuleToken(\"\"new york\"\")])"},
        {"\"a\" b \"c\"", R"(RuleToken(""a\" b \"c""))"},
        {"<one-of>yes no</one-of>",
         "RuleAlternatives([RuleSequence([RuleToken(\"yes\"), RuleToken(\"no\")])])"},
        {"please <ruleref uri=\"#x\"/> now",
         "RuleSequence([RuleToken(\"please\"), <x>, RuleToken(\"now\")])"},
        {"a<tag>t1</tag><tag>t2</tag>", "RuleTag(RuleTag(RuleToken(\"a\"), \"t1\"), \"t2\")"},
        {"<example>x</example><tag>t</tag> a",
         "RuleSequence([RuleTag(<NULL>, \"t\"), RuleToken(\"a\")])"},
        {"<item/>", "<NULL>"},
        {"<item repeat=\"0\">a</item>", "<NULL>"},
        {"<item repeat=\"0-1\">a</item>",
         "RuleCount(RuleSequence([RuleToken(\"a\")]), COUNT_OPTIONAL)"},
        {"<item repeat=\"0-\">a</item>",
         "RuleCount(RuleSequence([RuleToken(\"a\")]), ZERO_OR_MORE)"},
        {"<item repeat=\"1-\">a</item>",
         "RuleCount(RuleSequence([RuleToken(\"a\")]), ONCE_OR_MORE)"},
        {"<item repeat=\" 3 - \">a</item>",
         "RuleCount(RuleSequence([RuleToken(\"a\")]), AT_LEAST_M_TIMES,3)"},
        {"<item repeat=\"2-5\">a</item>",
         "RuleCount(RuleSequence([RuleToken(\"a\")]), BETWEEN_M_AND_N_TIMES,2, 5)"},
        {"<token> new york </token><ruleref special=\"GARBAGE\"/>",
         "RuleSequence([RuleToken(\"\"new york\"\"), <GARBAGE>])"},
        {"<ruleref uri=\"b.grxml\"/><ruleref uri=\"b.grxml#r\"/>",
         "RuleSequence([<file:/g/b.grxml.>, <file:/g/b.grxml.r>])"},
    };
    for (const auto& c : cases) EXPECT_EQ(xml(c.text), c.tree) << c.text;

    // These tags belong to the whole grammar, not to a rule.
    std::string tags;
    // Inside a rule each tag would wrap the one before, and 1000 levels are more than the reader
    // allows. Outside a rule they must not pile up or end up in the rule that follows.
    for (int i = 0; i < 1000; ++i) tags += "<tag>t</tag>";
    const auto grammar =
        loadXml("<grammar version=\"1.0\">" + tags + "<rule id=\"r\">a</rule></grammar>",
                "file:/g/tags.grxml");
    EXPECT_EQ(debugText(grammar->getRule("r")), "RuleToken(\"a\")");
}

// The rows are whole documents, so an element such as <rule/> can stand alone and is checked
// without a grammar around it.
TEST_F(W3cGrammarTest, refusesWrongXmlContent) {
    // The large repeats are there for number overflow: 4294967297 is 2^32 + 1 and would wrap to 1
    // in 32 bits, so that "4294967297-" would pass as "1-". In the same way 1-4294967298 would
    // pass as 1-2.
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {"<grammar/>", "Syntax error in XML grammar: missing version attribute in grammar element"},
        {"<grammar version=\"1.1\"/>", "Only XML grammars version 1.0 are currently supported"},
        {"<grammar version=\"1.0\" root=\"VOID\"/>", "Illegal root rule: VOID"},
        {"<rule/>", "Missing rule id attribute"},
        {"<rule id=\"NULL\"/>", "NULL is a reserved rule name"},
        {"<rule id=\"a:b.c\"/>", "Rule id attribute can't contains the character '.'"},
        {"<rule id=\"a\" scope=\"x\"/>",
         "Rule scope attribute may only be either public or private"},
        {"<ruleref special=\"x\"/>", "Special rules must be either NULL, VOID or GARBAGE"},
        {"<ruleref/>", "Rule ref does not define an URI"},
        {"<ruleref uri=\"#\"/>", "Rule ref does not define an URI"},
        {"<metadata/>", "Unkown tag 'metadata'"},
        {"<token> </token>", "Empty rule token"},
        {"<item repeat=\"x\"/>", "Item repeat attribute is not a number 'x'"},
        {"<item repeat=\"-1\"/>", "Item repeat attribute is not a number '-1'"},
        {"<item repeat=\"65536\"/>", "Item repeat attribute is not a number '65536'"},
        {"<item repeat=\"4294967297-\"/>", "Item repeat attribute is not a number '4294967297-'"},
        {"<item repeat=\"1-4294967298\"/>", "Item repeat attribute is not a number '1-4294967298'"},
        {"<item repeat=\"5-2\"/>",
         "Item maximum iteration number must be greater than its maximum iteration number"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(thrown([&] { loadXml(c.text); }), std::string("GrammarException: ") + c.error);
    }
    std::string deep = "a";
    // Each round adds a count and a sequence, so the tree grows by more than one level per item.
    for (int i = 0; i < 300; ++i) deep = "<item repeat=\"2-\">" + deep + "</item>";
    EXPECT_THAT(thrown([&] { xml(deep); }), HasSubstr("nested too deeply"));
    // Looks back at all the loads above: none of them may have left a grammar in the set.
    EXPECT_TRUE(set->listGrammars().empty());
}

// The texts are already in the form the writers use, down to line ends and decimals, so reading
// and writing must give back the same characters.
TEST_F(W3cGrammarTest, writesWhatItReads) {
    // The quoting follows what the reader needs: "7" would not be read as a token without quotes,
    // and a token that is itself a double quote is put in single ones. Groups around a repeated or
    // tagged item keep the order of nesting, as in ((a){t})<1->, where the tag is inside the
    // repeat.
    const char* text =
        "language en;\n"
        "tag-format x;\n"
        "root $a;\n"
        "public $a = b \"new york\" \"7\" '\"' $<file:/g/c.abnf#d> $<file:/g/c.abnf> $GARBAGE;\n"
        "$b = (/2.000000/ a | /1.000000/ (b){t});\n"
        "$c = (a b)<0-> ((a){t})<1-> (a<2>)<3-> [a]<2-4> $NULL<0>;\n"
        "$d = $NULL;\n"
        "$e = $VOID;\n";
    const Ref<RuleGrammarAbnf> abnf = loadAbnf(text);
    EXPECT_EQ(abnf->toString(), text);

    const char* head =
        "<!DOCTYPE grammar PUBLIC \"-//W3C//DTD GRAMMAR 1.0//EN\" "
        "\"http://www.w3.org/TR/speech-grammar/grammar.dtd\">\n"
        "<grammar xmlns=\"http://www.w3.org/2001/06/grammar\" "
        "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
        "xsi:schemaLocation=\"http://www.w3.org/2001/06/grammar "
        "http://www.w3.org/TR/speech-grammar/grammar.xsd\" xml:lang=\"en\"";
    // Characters with a meaning in XML must be escaped in tokens and tags, or the output could not
    // be read again. The nested item in rule b is needed because the outer one marks the
    // alternative and the inner one carries the repeat.
    const std::string xmlText =
        std::string(head) +
        " version=\"1.0\" root=\"a\">\n"
        "<rule id=\"a\" scope=\"public\"><token>b &amp; &lt;c&gt;</token><tag>&quot;</tag>"
        "<ruleref uri=\"file:/g/c.grxml#d\"/><ruleref special=\"NULL\"/></rule>\n"
        "<rule id=\"b\">\n<one-of>\n<item><token>a</token></item>\n<item><item repeat=\"2-\">"
        "<token>b</token></item></item>\n</one-of>\n</rule>\n"
        "</grammar>\n";
    EXPECT_EQ(loadXml(xmlText)->toString(), xmlText.c_str());
    // Here the alternatives are written from a tree built by hand, without a grammar around them.
    EXPECT_EQ(RuleGrammarXml::toString(alt({token("a"), token("b")}, {0.5f, 1}).get()),
              "\n<one-of>\n<item weigth=\"0.500000\"><token>a</token></item>\n"
              "<item weigth=\"1.000000\"><token>b</token></item>\n</one-of>\n");
}

// A local document leads to a.grxml on the server, which leads to b.abnf beside it. The relative
// URI must therefore be resolved against the server address, not against the local file.
TEST_F(W3cGrammarTest, readsTheGrammarsOfServers) {
    ORV::ScriptedServer server([](ORV::ScriptedServer::Connection& c) {
        std::string request;
        // Takes one byte at a time up to the blank line that ends an HTTP request header. An empty
        // result ends the loop too, so a client that hangs up early does not keep the server
        // waiting.
        for (std::string byte; !(byte = c.receive(1)).empty();) {
            if ((request += byte).ends_with("\r\n\r\n")) break;
        }
        // The path in the request decides which of the two documents is sent. The answer has no
        // length field, so in HTTP/1.0 the end of the connection ends the document.
        const bool isAbnf = request.find(".abnf") != request.npos;
        c.send(std::string("HTTP/1.0 200 OK\r\n\r\n") +
               (isAbnf ? "#ABNF 1.0 UTF-8;\npublic $r = x;"
                       : "<grammar version=\"1.0\"><rule id=\"r\" scope=\"public\">"
                         "<ruleref uri=\"b.abnf#r\" type=\"application/srgs\"/></rule></grammar>"));
    });
    const std::string address = "http://" + server.name() + "/a.grxml#r";
    const std::string xml =
        "<grammar version=\"1.0\"><rule id=\"r\" scope=\"public\"><ruleref uri=\"" + address +
        "\"/></rule></grammar>";
    RuleGrammarXml::loadXml(streamOf(xml).get(), "file:/g/a.grxml", String(), true, set.get());
    // The media type is needed because a reference from ABNF without one is read as ABNF.
    const std::string abnf = "public $r = $<" + address + ">~<application/srgs+xml>;";
    RuleGrammarAbnf::loadAbnf(streamOf(abnf).get(), "file:/g/a.abnf", "UTF-8", true, set.get());
    // Two local documents and two from the server: the second load must use the server documents
    // already in the set, not add them again.
    EXPECT_EQ(set->listGrammars().size(), 4);
    for (const char* grammar : {"file:/g/a.grxml", "file:/g/a.abnf"}) {
        // Enables one local rule at a time, so that commit has to resolve the way through the
        // server for both formats on their own.
        set->enableOnly(grammar, "r");
        EXPECT_EQ(thrown([&] { set->commit(); }), "nothing") << grammar;
    }
}

// The main document is Latin-1, and its encoding must not pass on to the documents it refers to.
// They hold the same word in different bytes and must all give the same token.
TEST_F(W3cGrammarTest, readsReferredDocumentsInTheirOwnEncodings) {
    const TempDir dir;
    const std::string rule = "<rule id=\"r\" scope=\"public\">caf";
    const std::string end = "</rule></grammar>";
    // Without a declaration XML is UTF-8, where the last letter takes the two bytes C3 A9; in
    // ISO-8859-1 it is the single byte E9.
    dir.write("plain.grxml", "<grammar version=\"1.0\">" + rule + "\xC3\xA9" + end);
    dir.write("latin.grxml",
              "<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?>"
              "<grammar version=\"1.0\">" +
                  rule + "\xE9" + end);
    dir.write("latin.abnf", "#ABNF 1.0 ISO-8859-1;\npublic $r = caf\xE9;");
    // The header says ISO-8859-1 but the letter is stored as UTF-8, and the expected token is
    // still the same.
    dir.write("utf8.abnf", "#ABNF 1.0 ISO-8859-1;\npublic $r = caf\xC3\xA9;");
    // FE FF is the byte order mark of big-endian UTF-16, so the high byte comes first.
    std::string utf16 = "\xFE\xFF";
    // Each character here is below 256, so a 0 byte in front of it makes the UTF-16 unit; E9
    // becomes 00 E9.
    for (const char c : std::string("#ABNF 1.0 UTF-16;\npublic $r = caf\xE9;")) {
        (utf16 += '\0') += c;
    }
    dir.write("utf16.abnf", utf16);
    const std::string xml = "~<application/srgs+xml>";
    // The header has no blank between the version and the encoding and must be understood all the
    // same. The single byte E9 in the rule shows that the main text itself is decoded as Latin-1.
    const std::string main = "#ABNF 1.0ISO-8859-1;\npublic $r = \xE9 $<plain.grxml#r>" + xml +
                             " $<latin.grxml#r>" + xml +
                             " $<latin.abnf#r> $<utf8.abnf#r> $<utf16.abnf#r>;";
    const std::string address = "file:" + dir.path() + "/";
    RuleGrammarAbnf::loadAbnf(streamOf(main).get(), (address + "main.abnf").c_str(), String(), true,
                              set.get());
    for (const char* name :
         {"plain.grxml", "latin.grxml", "latin.abnf", "utf8.abnf", "utf16.abnf"}) {
        const Ref<IRuleGrammar> grammar = set->getGrammar((address + name).c_str());
        // Stops here when a document was not loaded, because the next line would use a null
        // grammar.
        ASSERT_TRUE(grammar) << name;
        EXPECT_THAT(debugText(grammar->getRule("r")).utf8(), HasSubstr("(\"caf\xC3\xA9\")"))
            << name;
    }
}

// Writes a random rule in the three formats, reads it back and compares what the two trees say.
// The trees themselves may differ, since XML items, for instance, add sequences. Seeds are fixed,
// so a failure comes back on the next run.
TEST_F(W3cGrammarTest, keepsWhatRulesSayInEveryForm) {
    for (unsigned seed = 1; seed <= 200; ++seed) {
        const NamedRules rules = Generator(seed).rules();
        const Language language = say(rules[0].second.get(), rules);
        const IRule* rule = rules[0].second.get();
        // Puts the copy in the place of the first rule and leaves the others alone, so that
        // references among the rules lead to the same places as before.
        const auto reread = [&](const Ref<IRule>& copy) {
            NamedRules others = rules;
            others[0].second = copy;
            return say(copy.get(), others);
        };
        const String jsgf = RuleGrammarJsgf::toString(rule);
        EXPECT_EQ(reread(RuleGrammarJsgf::ruleForJsgf(jsgf)), language) << jsgf.utf8();
        // toString of a rule gives just the expansion, so the rule around it is added here before
        // reading.
        const std::string abnf =
            std::string("$r = ") + RuleGrammarAbnf::toString(rule).utf8() + ";";
        EXPECT_EQ(reread(loadAbnf(abnf)->getRule("r")), language) << abnf;
        const std::string xml =
            std::string("<rule id=\"r\">") + RuleGrammarXml::toString(rule).utf8() + "</rule>";
        EXPECT_EQ(reread(loadXml(xml)->getRule("r")), language) << xml;
    }
}

// Changes valid texts at random and sends them through loading, linking, compiling and writing.
// There is no expected result; a text may be accepted or refused with an Exception.
TEST_F(W3cGrammarTest, survivesDamagedTexts) {
    const std::string jsgf =
        "#JSGF V1.0;\ngrammar g; import <h.*>; /** @word a b c */ public <r> = /2/ a \"b c\" [d] "
        "{t} | /1/ (e f)* <r2> // x\n; <r2> = (g | <NULL>)+ /* y */ h;";
    const std::string abnf =
        "#ABNF 1.0 UTF-8;\nlanguage en; root $r; meta 'a' is 'b'; public $r = /2/ a 'b c' [d] {t} "
        "| "
        "(e f)<2-4 /0.5/> $r2 $<h.abnf#x>~<application/srgs>; $r2 = g<0-> /* y */ h;";
    const std::string xml =
        "<grammar version=\"1.0\" root=\"r\"><rule id=\"r\" scope=\"public\">a <one-of><item "
        "repeat=\"2-\">b c</item><item><token>d</token><tag>t</tag></item></one-of><ruleref "
        "uri=\"#r2\"/></rule><rule id=\"r2\">e</rule></grammar>";
    // The seed is fixed, so that another run of the same program meets the same texts.
    std::mt19937 random(1);
    // Makes one to three changes, and each inserts, overwrites or removes up to 11 characters. The
    // inserted pieces come from the text itself, which keeps the result close enough to a grammar
    // to get past the first checks. Three changes remove at most 33 characters, so the text never
    // becomes empty and the divisions by its size stay valid.
    const auto damage = [&](std::string text) {
        for (unsigned n = 1 + random() % 3; n > 0; --n) {
            const std::size_t at = random() % text.size();
            const std::size_t from = random() % text.size();
            const std::string piece = text.substr(from, random() % 12);
            if (random() % 2) {
                text.insert(at, piece);
            } else {
                text.replace(at, random() % 12, random() % 2 ? piece : "");
            }
        }
        return text;
    };
    for (int i = 0; i < 3000; ++i) {
        // A new set for each round keeps grammars of earlier rounds from changing the result. The
        // three formats of one round share it.
        set = new GrammarSet;
        // Goes on after loading, because a text may be read without complaint and still cause
        // trouble in a later step. An Exception ends the attempt quietly, but a crash or an
        // exception of another type is not held back.
        const auto attempt = [&](auto load) {
            try {
                const Ref<IRuleGrammar> grammar = load();
                grammar->setEnabled(true);
                set->commit();
                const Ref<VocabBase> vocab = VocabBase::construct(true);
                const Ref<CFGTokenVocab> tokens = set->getTokenVocab();
                // The compiler looks words up in the vocabulary, so the words of the enabled rules
                // are put in before it is created.
                tokens->texts.forEach([&](unsigned int t) { vocab->put(tokens->texts.keyAt(t)); });
                FsmGrammarSet(set.get(), vocab.get(), 0).arcs(0);
                grammar->toString();
            } catch (const Exception&) {
            }
        };
        attempt([&]() -> Ref<IRuleGrammar> {
            const std::string text = damage(jsgf);
            return RuleGrammarJsgf::loadJsgf(StringReader::construct(text.c_str()).get(), false,
                                             set.get());
        });
        attempt([&]() -> Ref<IRuleGrammar> { return loadAbnf(damage(abnf)); });
        attempt([&]() -> Ref<IRuleGrammar> { return loadXml(damage(xml)); });
    }
}

// Enabling a grammar as a whole means its root rule and nothing else: b, enabled before, is
// switched off again.
TEST_F(W3cGrammarTest, enablesTheRootRule) {
    const Ref<RuleGrammarAbnf> grammar = loadAbnf("root $a ; $a = x; public $b = y; $c = z;");
    grammar->setEnabled("b", true);
    // Read after b was enabled, so that just the calls below are measured.
    const unsigned int id = grammar->getContentId();
    grammar->setEnabled(true);
    EXPECT_TRUE(grammar->isEnabled("a"));
    EXPECT_FALSE(grammar->isEnabled("b"));
    grammar->setEnabled(true);
    // The first call changed the enabled rules and raised the id by one; the second changed
    // nothing and must not raise it, or users of the id would see a change that is none.
    EXPECT_EQ(grammar->getContentId(), id + 1);
    // An unknown root rule is accepted here and reported when the grammar is to be enabled or
    // disabled.
    grammar->setRootRuleName("none");
    EXPECT_EQ(thrown([&] { grammar->setEnabled(false); }), "Exception: No such root rule: none");
    EXPECT_FALSE(grammar->isRulePublic("none"));
    // Deleting a rule that does not exist must pass without an exception.
    grammar->deleteRule("none");
}

// $GARBAGE stands for any speech, so it has no list of words. The first words can be told, because
// x comes before it, but the last ones cannot, and the call must throw instead of returning an
// incomplete list.
TEST_F(W3cGrammarTest, doesNotAnalyseAnyWord) {
    loadAbnf("public $a = x $GARBAGE;");
    const Ref<RuleName> a(new RuleName("file:/g/a.abnf", "a"));
    EXPECT_THAT(texts(set->first(a.get())), ElementsAre("x"));
    EXPECT_EQ(thrown([&] { set->last(a.get()); }), "Exception: Unresolvable reference: GARBAGE");
}

// a.grxml refers to b.grxml and sub/c.abnf, b.grxml refers back to a.grxml, and c.abnf refers to
// the b.abnf in its own directory. Loading must end in spite of the circle and take relative names
// from the document that holds them.
TEST_F(W3cGrammarTest, loadsWhatDocumentsReferTo) {
    const TempDir dir;
    dir.write("a.grxml",
              "<grammar version=\"1.0\" root=\"a\"><rule id=\"a\"><ruleref uri=\"b.grxml\"/>"
              "<ruleref uri=\"sub/c.abnf#x\" type=\"application/srgs\"/></rule></grammar>");
    dir.write(
        "b.grxml",
        "<grammar version=\"1.0\" root=\"b\"><rule id=\"b\">b <ruleref uri=\"a.grxml#other\"/>"
        "</rule></grammar>");
    std::filesystem::create_directory(dir / "sub");
    // The rule name x.y has a dot in it and must be found in this document, not in a grammar named
    // x.
    dir.write("sub/c.abnf", "#ABNF 1.0;\npublic $x = c $x.y $<b.abnf#b>; $x.y = d;");
    dir.write("sub/b.abnf", "\xEF\xBB\xBF#ABNF 1.0 UTF-8;\npublic $b = sub;");
    // This one must stay unread: it would be loaded if names were resolved against the first
    // document instead of sub/c.abnf.
    dir.write("b.abnf", "#ABNF 1.0 UTF-8;\npublic $b = top;");
    const std::string base = "file:" + dir.path() + "/";
    const auto load = [&](const char* name) {
        return thrown([&] { RuleGrammarXml::loadXml((base + name).c_str(), true, set.get()); });
    };
    ASSERT_EQ(load("a.grxml"), "nothing");
    const Ref<IRuleGrammar> a = set->getGrammar((base + "a.grxml").c_str());
    // Four documents, with a.grxml present once although it is also referred to by b.grxml.
    EXPECT_THAT(texts(set->listGrammars()),
                testing::UnorderedElementsAre(base + "a.grxml", base + "b.grxml",
                                              base + "sub/c.abnf", base + "sub/b.abnf"));
    // It came in through a reference and was not asked for directly.
    EXPECT_FALSE(set->isTopLevel((base + "b.grxml").c_str()));

    // Uses full names now; the one that ends in a dot means the root rule of b.grxml.
    a->setRule(
        "a", seq({name((base + "b.grxml.").c_str()), name((base + "sub/c.abnf.x").c_str())}).get(),
        true);
    // The old rule b refers to a rule named other, which a.grxml does not have, so it is replaced
    // before commit resolves the references.
    set->getGrammar((base + "b.grxml").c_str())->setRule("b", token("b").get(), false);
    a->setEnabled(true);
    EXPECT_EQ(set->commit().size(), 4);
    // A copy of the set must bring along what is needed to resolve the same references.
    EXPECT_EQ(set->copy_()->commit().size(), 4);

    // The empty last argument leaves no time for loading, and the message has to name a document
    // that was still wanted.
    EXPECT_THAT(thrown([&] { W3cGrammar::loadReferences(a.get(), set.get(), {}); }),
                HasSubstr("No time left to load " + base));

    EXPECT_NE(load("missing.grxml"), "nothing");
    // This document is correct itself, but the one it refers to is missing, and that must fail the
    // whole load.
    dir.write("bad.grxml",
              "<grammar version=\"1.0\"><rule id=\"a\"><ruleref "
              "uri=\"missing.grxml\"/></rule></grammar>");
    EXPECT_NE(load("bad.grxml"), "nothing");

    // The message must name the document that has the mistake.
    dir.write("wrong.abnf", "#ABNF 1.0 UTF-8;\npublic $x = (x;");
    dir.write("wrong.grxml", "<grammar version=\"1.0\"><rule id=\"a\"></grammar>");
    for (const std::string name : {"wrong.abnf", "wrong.grxml"}) {
        // The type has to match the file, so that the mistake in the text is met by the right
        // reader.
        const char* const type = name == "wrong.abnf" ? "application/srgs" : "application/srgs+xml";
        dir.write("bad.grxml", "<grammar version=\"1.0\"><rule id=\"a\"><ruleref uri=\"" + name +
                                   "\" type=\"" + type + "\"/></rule></grammar>");
        EXPECT_THAT(load("bad.grxml"), testing::EndsWith("In " + base + name));
    }
    // Still the four from the first load: bad.grxml could be read each time, but must not stay in
    // the set when a document behind it fails.
    EXPECT_EQ(set->listGrammars().size(), 4);
}

// References are found inside tags, repeats, groups and optional parts. Grammar c is used twice
// and listed once, at its first place; the local $d and the special $NULL belong to no other
// grammar.
TEST_F(W3cGrammarTest, listsTheGrammarsOfATree) {
    const Ref<RuleGrammarAbnf> grammar =
        loadAbnf("$a = (x | $<c#r><2->) {t} [$<b> $d $<c#s>] $NULL;");
    IndexMap<int, String, int> names;
    RuleGrammarAbnf::listReferences(grammar->getRule("a").get(), names);
    EXPECT_THAT(texts(names.getKeys()), ElementsAre("c", "b"));
    EXPECT_THAT(texts(grammar->listGrammarReferences()), ElementsAre("c", "b"));
}

// The grammars are restored into a second set, so nothing can come from the originals, and are
// then compared as text.
TEST_F(W3cGrammarTest, storesGrammars) {
    RuleGrammarAbnf::registerClassForDeserialization();
    RuleGrammarXml::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    const Ref<RuleGrammarAbnf> abnf = loadAbnf("language en; public $a = x<2> {t};");
    const Ref<RuleGrammarXml> xml = loadXml("<rule id=\"a\">x y</rule>");
    const auto bytesOf = [](const IRuleGrammar& grammar) {
        return written([&](ObjectOutputStream* out) { grammar.saveObject(out); });
    };
    const Ref<GrammarSet> other(new GrammarSet);
    EXPECT_EQ(RuleGrammarAbnf::loadObject(streamOver(bytesOf(*abnf)).get(), false, other.get())
                  ->toString(),
              abnf->toString());
    EXPECT_EQ(
        RuleGrammarXml::loadObject(streamOver(bytesOf(*xml)).get(), false, other.get())->toString(),
        xml->toString());
    // Stored bytes carry the class of the grammar, so an ABNF grammar is refused where an XML one
    // is wanted.
    EXPECT_THAT(thrown([&] {
                    RuleGrammarXml::loadObject(streamOver(bytesOf(*abnf)).get(), false,
                                               other.get());
                }),
                HasSubstr("could not cast class"));
}

// The stream can be read through once, so the reader has to keep its result and return the same
// grammar on a second call.
TEST_F(W3cGrammarTest, readsATextOnlyOnce) {
    const Ref<URL> url(new URL("file:/g/a.abnf"));
    const auto readerOf = [&](const char* text) {
        return AbnfReader::construct(url.get(), streamOf(text).get(), set.get(),
                                     Ref<CharSet>(CharSetProvider::getUtf8CharSet()).get());
    };
    const Ref<AbnfReader> reader = readerOf("$a = x;");
    EXPECT_EQ(reader->getRuleGrammar(), reader->getRuleGrammar());
    EXPECT_TRUE(set->isTopLevel("file:/g/a.abnf"));
    const Ref<AbnfReader> bad = readerOf("$a = x");
    EXPECT_NE(thrown([&] { bad->getRuleGrammar(); }), "nothing");
    // After a failure the stream is partly used up. The second call must throw again and not
    // return an empty or half-read grammar.
    EXPECT_NE(thrown([&] { bad->getRuleGrammar(); }), "nothing");
}

// No rule is too large alone, since 65535 is a legal bound, but the repeats of a text are added
// up. The rules r0 to r255 are 256 times 65535, or 16776960 repeats, and there the sum goes over
// the limit. The load must stop at that point, before the remaining rules take more memory.
TEST_F(W3cGrammarTest, refusesTextsWhoseRepeatsFillTheMemory) {
    std::string text;
    for (int i = 0; i < 300; ++i) text += "$r" + std::to_string(i) + " = x<65535>;";
    EXPECT_EQ(thrown([&] { loadAbnf(text); }),
              "GrammarException: Too many repeats up to rule r255");
    EXPECT_TRUE(set->listGrammars().empty());
}
