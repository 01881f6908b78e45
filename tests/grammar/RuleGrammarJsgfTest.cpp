/*
 * Loads JSGF grammars into a GrammarSet and checks how they resolve references, write themselves
 * as text, come from files and are stored. Loading replaces a grammar of the same name, and
 * committing afterwards enables one grammar and shows whether its references can be resolved. Many
 * tests alternate these two steps to see that a commit follows each change of the set. The tests
 * with files first write them to a temporary directory and set it as the grammar path, because
 * imports are searched there.
 */
#include "Expect.h"
#include "Trees.h"
#include "base/CharSetProvider.h"
#include "base/Log.h"
#include "base/StreamBytes.h"
#include "base/TempDir.h"
#include "grammar/RuleGrammarJsgf.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

class RuleGrammarJsgfTest : public testing::Test {
protected:
    // Without loadImports, a missing import or an unknown reference is no error at this point and
    // shows up at the commit at the earliest. Tests can therefore load grammars in any order.
    Ref<RuleGrammarJsgf> load(const char* text, bool loadImports = false) {
        return RuleGrammarJsgf::loadJsgf(StringReader::construct(text).get(), loadImports,
                                         set.get());
    }
    /// Enables all rules of a grammar and compiles the set. Returns what that throws.
    std::string committing(const char* name = "a") {
        // The grammar is looked up anew each time, because a later load may have put another
        // object under its name.
        return thrown([&] {
            set->getGrammar(name)->setEnabled(true);
            set->commit();
        });
    }

    // GoogleTest makes a new fixture for each test, so every test starts with an empty set.
    Ref<GrammarSet> set{new GrammarSet};
};

}  // namespace

// A missing import must not hide what the other imports offer. The commit before the removal
// proves that both references were good at first.
TEST_F(RuleGrammarJsgfTest, resolvesWhatIsThereWhileAnotherGrammarIsMissing) {
    load("grammar numbers; public <digit> = one | two;");
    load("grammar days; public <weekday> = monday;");
    const Ref<RuleGrammarJsgf> common = load(
        "grammar common; import <numbers.*>; import <days.*>; public <day> = <weekday>;"
        "public <count> = <digit>;");
    EXPECT_EQ(committing("common"), "nothing");
    set->removeGrammar("numbers");
    const Ref<RuleName> weekday(new RuleName("weekday"));
    const Ref<RuleName> digit(new RuleName("digit"));
    const Ref<IRuleName> found = common->resolve(weekday.get(), set.get());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->getRuleName(), "days.weekday");
    // A reference that cannot be found gives null here and no exception, although its grammar is
    // gone.
    EXPECT_FALSE(common->resolve(digit.get(), set.get()));
    // The result names the imported grammars that are missing, so an empty one means that all are
    // there.
    EXPECT_THAT(common->resolveImports(set.get()), ElementsAre("numbers"));
}

// The grammar called missing never appears, yet the second commit succeeds, so only the lack of
// b.r causes the first failure. Loading b again must make the new rule visible to the reference in
// a.
TEST_F(RuleGrammarJsgfTest, findsRulesThatComeWhileAnotherGrammarIsMissing) {
    load("grammar a; import <missing.*>; public <r> = <b.r>;");
    load("grammar b; public <s> = x;");
    EXPECT_EQ(committing(), "GrammarException: Unresolvable reference: b.r");
    load("grammar b; public <r> = x;");
    EXPECT_EQ(committing(), "nothing");
}

TEST_F(RuleGrammarJsgfTest, followsRulesThatMoveBetweenGrammars) {
    load("grammar rooms; public <room> = hall; public <digit> = one;");
    load("grammar digits; public <other> = two;");
    load("grammar a; import <rooms.*>; import <digits.*>; public <r> = <room> <digit>;");
    // Tells which grammar <digit> leads to when seen from a. Call it only after a good commit,
    // since the result of resolve is used without a check for null.
    const auto digitsGrammar = [this] {
        const Ref<RuleName> digit(new RuleName("digit"));
        return set->getGrammar("a")->resolve(digit.get(), set.get())->getGrammarName();
    };
    EXPECT_EQ(committing(), "nothing");
    EXPECT_EQ(digitsGrammar(), "rooms");
    // The new rooms has lost <digit>, and digits offers only <other> so far, so the result found
    // before must not be used any more.
    load("grammar rooms; public <room> = hall;");
    EXPECT_EQ(committing(), "GrammarException: Unresolved reference: digit");
    load("grammar digits; public <digit> = one;");
    EXPECT_EQ(committing(), "nothing");
    EXPECT_EQ(digitsGrammar(), "digits");
    // As long as both grammars have the rule, the reference is ambiguous.
    set->getGrammar("rooms")->setRule("digit", Ref(new RuleToken("two")).get(), true);
    EXPECT_EQ(committing(), "GrammarException: Ambiguous reference/rule name 'digit' in Grammar a");
    // Changes made through setRule and deleteRule must reach the next commit just as a load does.
    set->getGrammar("digits")->deleteRule("digit");
    EXPECT_EQ(committing(), "nothing");
    EXPECT_EQ(digitsGrammar(), "rooms");
}

// <g.r> fits both p.g.r and q.g.r. While h is missing, resolveImports only returns its name and
// does not report the ambiguity. With h there, the references are checked and the same call
// throws.
TEST_F(RuleGrammarJsgfTest, checksNoReferencesWhileAnImportIsMissing) {
    load("grammar p.g; public <r> = one;");
    load("grammar q.g; public <r> = two;");
    const Ref<RuleGrammarJsgf> a =
        load("grammar a; import <p.g.r>; import <q.g.r>; import <h.*>; public <x> = <g.r>;");
    EXPECT_THAT(a->resolveImports(set.get()), ElementsAre("h"));
    load("grammar h; public <r> = three;");
    EXPECT_EQ(thrown([&] { a->resolveImports(set.get()); }),
              "GrammarException: Ambiguous reference/rule name 'g.r' in Grammar a");
}

TEST_F(RuleGrammarJsgfTest, writesWhatItReads) {
    const Ref<RuleGrammarJsgf> grammar = load(
        "/** All of it. */ grammar com.acme.travel;"
        "/** Places. */ import <com.acme.places.*>;"
        "/** Top. */ public <main> = /1/ go ( a | b ) <places.city>+ | /3/ [please] {t\\}};"
        "<other> = \"new york\" (x | y | (z)) <NULL>;");
    // The text is normalized: weights get six decimals, the brackets around the lone z go, and the
    // tagged [please] gets brackets of its own. The closing brace in the tag keeps its backslash,
    // without which the tag would end early.
    const std::string expected =
        "/**\n * All of it.\n */\n"
        "grammar com.acme.travel;\n"
        "/**\n * Places.\n */\n"
        "import <com.acme.places.*>\n"
        "\n"
        "/**\n * Top.\n */\n"
        "public <main> = /1.000000/ go ( a | b ) <places.city>+ | /3.000000/ ([please]) {t\\}};\n"
        "<other> = \"new york\" ( x | y | z ) <NULL>;\n";
    EXPECT_EQ(grammar->toString(), expected.c_str());
    // Reading the output again must give the same text, so the reader has to accept import lines
    // without a semicolon. The load puts a new grammar into the set, but the variable keeps the
    // first one alive for the checks below.
    EXPECT_EQ(load(expected.c_str())->toString(), expected.c_str());
    // The formatted text puts each top-level alternative on a line of its own. Alternatives inside
    // brackets, and rules such as <other> that have none at the top, stay on one line.
    EXPECT_EQ(grammar->toFormatedString(),
              ("/**\n * All of it.\n */\ngrammar com.acme.travel;\n/**\n * Places.\n */\n"
               "import <com.acme.places.*>\n\n/**\n * Top.\n */\n"
               "public <main> = \n"
               "              /1.000000/ go ( a | b ) <places.city>+\n"
               "            | /3.000000/ ([please]) {t\\}};\n"
               "<other> = \"new york\" ( x | y | z ) <NULL>;\n"));
    // The cast picks the overload for the interface, whose text has neither comments nor imports.
    EXPECT_EQ(RuleGrammarJsgf::toString(static_cast<const IRuleGrammar*>(grammar.get())),
              "grammar com.acme.travel;\n"
              "public <main> = /1.000000/ go ( a | b ) <places.city>+ | /3.000000/ ([please]) "
              "{t\\}};\n<other> = \"new york\" ( x | y | z ) <NULL>;\n");
}

// Repetitions with bounds are written out, since JSGF has only *, + and [ ]. With bounds 2 and 4,
// a becomes a(a)[a][a]: two that are needed and two that may be left out. No round at all becomes
// <NULL>, an empty sequence likewise, and empty alternatives become <VOID>.
TEST_F(RuleGrammarJsgfTest, writesTrees) {
    const Ref<IRule> ab = seq({token("a"), token("b")});
    const struct {
        Ref<IRule> rule;
        const char* text;
    } cases[] = {
        {seq({ab, token("c")}), "( a b ) c"},
        {alt({token("a"), alt({token("b"), ab})}), "a | ( b | a b )"},
        {seq({}), "<NULL>"},
        {alt({}), "<VOID>"},
        {count(ab, 3), "(a b)+"},
        {count(token("a"), 5, 3), "a(a)(a)"},
        {count(token("a"), 5, 0), "<NULL>"},
        {count(token("a"), 6, 2), "a*(a)(a)"},
        {count(token("a"), 7, 2, 4), "a(a)[a][a]"},
        {count(token("a"), 7, 0, 2), "[a][a]"},
        {parse(token("a")), "(<\?\?\?> = a)"},
        {parse(token("a"), "g.r"), "(<g.r> = a)"},
    };
    for (const auto& c : cases) EXPECT_EQ(RuleGrammarJsgf::toString(c.rule.get()), c.text);
    EXPECT_EQ(thrown([&] { load("grammar a; <r> = x;")->toMsSapiString(0); }),
              "Exception: toMsSapiString xxx ");
}

// A rule answers to its simple name, to the last part of the grammar name with it, to the full
// name and to the name in angle brackets.
TEST_F(RuleGrammarJsgfTest, findsItsRulesByQualifiedNames) {
    const Ref<RuleGrammarJsgf> grammar = load("grammar pkg.travel; public <city> = rome;");
    for (const char* name : {"city", "travel.city", "pkg.travel.city", "<city>"}) {
        EXPECT_TRUE(grammar->getRule(name)) << name;
        EXPECT_TRUE(grammar->isRulePublic(name)) << name;
        EXPECT_EQ(grammar->simplifyRuleName(name), "city");
    }
    // A name from another grammar finds nothing, even though its last part matches, and
    // simplifyRuleName returns it unchanged.
    EXPECT_FALSE(grammar->getRule("other.city"));
    EXPECT_EQ(grammar->simplifyRuleName("other.city"), "other.city");
    // Set under one form of the name and asked under another, so both must lead to the same rule.
    grammar->setEnabled("travel.city", true);
    EXPECT_TRUE(grammar->isEnabled("city"));
}

// An import with * brings in public rules only, so <street> looks unknown, whereas its full name
// is found and refused as not public. A full name needs no import. If two imports offer the same
// simple name, only a qualified reference tells them apart.
TEST_F(RuleGrammarJsgfTest, resolvesImports) {
    load("grammar p.places; public <city> = rome; <street> = main; public <x> = x;");
    load("grammar towns; public <city> = oslo;");
    const struct {
        const char* what;
        const char* text;
        const char* result;
    } cases[] = {
        {"all rules", "import <p.places.*>; <r> = <city> <places.city> <p.places.city>;",
         "nothing"},
        {"by name", "<r> = <p.places.city> <a.s> <s>; <s> = x;", "nothing"},
        {"not public", "import <p.places.*>; <r> = <street>;",
         "GrammarException: Unresolved reference: street"},
        {"not public, by name", "<r> = <p.places.street>;",
         "GrammarException: Can't resolve import :p.places.street, error: rule not public."},
        {"not there", "<r> = <p.places.lake>;",
         "GrammarException: Can't resolve import :p.places.lake, error: no local rule 'lake' in "
         "grammar 'p.places'"},
        {"two of a name", "import <p.places.*>; import <towns.*>; <r> = <city>;",
         "GrammarException: Ambiguous reference/rule name 'city' in Grammar a"},
        {"two of a name, but qualified",
         "import <p.places.*>; import <towns.*>; <r> = <towns.city>;", "nothing"},
    };
    for (const auto& c : cases) {
        // Each case replaces the grammar a of the case before. The public rule <top> is added
        // because the texts define <r> without making it public.
        load((std::string("grammar a;") + c.text + "public <top> = <r>;").c_str());
        EXPECT_EQ(committing(), c.result) << c.what;
    }
}

TEST_F(RuleGrammarJsgfTest, followsImportsThatComeAndGo) {
    const char* b = "grammar b; public <r> = x;";
    load("grammar a; import <b.*>; public <r> = <b.r>;");
    // From the second round on, b has been there and was removed, so a result kept from the round
    // before would turn the expected error into a success.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(committing(), "GrammarException: Unresolvable reference: b.r");
        load(b);
        // Imports that the loader fetches itself are not top-level, as loadsFilesWithTheirImports
        // shows. Clearing the flag puts b in the same position.
        set->setTopLevel("b", false);
        EXPECT_EQ(committing(), "nothing");
        set->removeGrammar("b");
    }
}

TEST_F(RuleGrammarJsgfTest, resolvesThousandsOfReferencesOnce) {
    // If all rules were searched for each reference, this would take a minute.
    constexpr int kRuleN = 10000;
    std::string rules = "grammar b;";
    // <r0> stands here already and is added once more by the loop, which spares a special case for
    // the first separator.
    std::string references = "grammar a; import <b.*>; public <x> = <r0>";
    for (int i = 0; i < kRuleN; ++i) {
        const std::string name = "<r" + std::to_string(i) + ">";
        rules += "public " + name + " = w" + std::to_string(i) + ";";
        references += " | " + name;
    }
    load(rules.c_str());
    load((references + ";").c_str());
    // Each rule has a word of its own, w0 to w9999, so 10000 different words are expected. The
    // second mention of <r0> adds none.
    EXPECT_EQ(set->first(Ref<RuleName>(new RuleName("a.x")).get()).size(), kRuleN);
}

// Only a is enabled, so the unknown reference in faulty must not stop the commit. The faulty
// grammar stays in the set all the same, while the removed one is gone.
TEST_F(RuleGrammarJsgfTest, spoilsNoOtherGrammarWhileItIsFaultyAndDisabled) {
    load("grammar a; public <r> = <b.r>;");
    load("grammar b; public <r> = x;");
    set->setTopLevel("b", false);
    load("grammar faulty; public <r> = <misspelt>;");
    load("grammar gone;");
    set->removeGrammar("gone");
    EXPECT_EQ(committing(), "nothing");
    EXPECT_THAT(texts(set->listGrammars()), ElementsAre("a", "b", "faulty"));
}

TEST_F(RuleGrammarJsgfTest, leavesTheSetAsItWasAfterAFailure) {
    const Ref<RuleGrammarJsgf> old = load("grammar a; public <r> = x;");
    EXPECT_EQ(committing(), "nothing");
    // The failures are an unknown reference, a syntax error, a missing import and a faulty grammar
    // with a new name. Loading with imports makes the first of them throw during the load and not
    // only at the commit.
    for (const char* text : {"grammar a; public <r> = <misspelt>;", "grammar a; <r> = (x;",
                             "grammar a; import <nowhere.*>; <r> = y;", "grammar c; <r> = <s>;"}) {
        EXPECT_NE(thrown([&] { load(text, true); }), "nothing") << text;
        // This compares the object, not its content: the set must still hold the very grammar from
        // before. For the last text, the list of names also shows that c has not been left behind.
        EXPECT_EQ(set->getGrammar("a"), old);
        EXPECT_TRUE(set->isTopLevel("a"));
        EXPECT_THAT(texts(set->listGrammars()), ElementsAre("a"));
        EXPECT_EQ(committing(), "nothing");
    }
    EXPECT_EQ(thrown([&] { RuleGrammarJsgf::construct("a", nullptr); }),
              "IllegalArgumentException: A grammar needs a grammar set.");
}

TEST_F(RuleGrammarJsgfTest, loadsFilesWithTheirImports) {
    const TempDir dir;
    // The grammar a has no import for c, so the full name in <c.t> alone must cause c to be
    // loaded. The reference in b leads back to a, so loading must cope with a cycle.
    dir.write("a.gram", "#JSGF V1.0;\ngrammar a; import <b.*>; public <r> = <s> <c.t>;");
    dir.write("b.gram", "#JSGF V1.0 UTF-8 en;\ngrammar b; public <s> = \xC3\xBC <a.r>;");
    dir.write("c.gram", "#JSGF V2.0;\ngrammar c; public <t> = x;");
    dir.write("d.gram", "#JSGF V1.0;\ngrammar other; public <t> = x;");
    dir.write("e.gram", "grammar e; public <t> = x;");
    // There is no plain f.gram beside it, so loading f has to turn to this file, which is empty
    // and cannot be loaded.
    dir.write("f.gram.tn", "");
    // The path is a list separated by colons. Its first directory does not exist, so the search
    // has to go on to the second.
    set->setGrammarPath(("/nowhere:" + dir.path()).c_str());
    const auto loading = [&](const char* name) {
        return thrown([&] { RuleGrammarJsgf::loadJsgf(name, true, set.get()); });
    };
    EXPECT_EQ(loading("a"), "nothing");
    EXPECT_THAT(texts(set->listGrammars()), ElementsAre("a", "b", "c"));
    // Only the grammar that was asked for is top-level, not those that came with it. Asking for b
    // by name later adds it, although it is already in the set.
    EXPECT_THAT(texts(set->listTopLevelGrammars()), ElementsAre("a"));
    EXPECT_EQ(loading("b"), "nothing");
    EXPECT_THAT(texts(set->listTopLevelGrammars()), ElementsAre("a", "b"));
    EXPECT_EQ(committing(), "nothing");

    EXPECT_THAT(loading("none"),
                testing::StartsWith("IOException: Cannot locate grammar 'none' in"));
    EXPECT_EQ(loading("e"), "Exception: First character of header should be a '#'");
    EXPECT_THAT(loading("f"),
                testing::StartsWith("IOException: Cannot load compiled grammar file '"));
    // The file d.gram holds a grammar with another name. This must fail, since the references to d
    // would otherwise find nothing under that name.
    EXPECT_EQ(thrown([&] { load("grammar x; import <d.*>; <r> = x;", true); }),
              "GrammarException: Expected grammar name d, got other");
    const std::string damaged = dir.write("g.gram", "#JSGF V1.0;\ngrammar g; public <t> = (x;");
    EXPECT_THAT(thrown([&] { load("grammar x; import <g.*>; <r> = x;", true); }),
                testing::AllOf(testing::StartsWith("GrammarException: SyntaxError: "),
                               testing::EndsWith("In file " + damaged)));
    // The same fault that a direct load of e reports as a plain Exception becomes a
    // GrammarException with the path of the file when it comes through an import, so that the user
    // learns which file is meant.
    EXPECT_EQ(thrown([&] { load("grammar x; import <e.*>; <r> = x;", true); }),
              "GrammarException: First character of header should be a '#'    In file " +
                  dir.path() + "/e.gram");
    // The three bytes in front are the UTF-8 byte order mark, which must be skipped before the '#'
    // is expected.
    dir.write("h.gram", "\xEF\xBB\xBF#JSGF V1.0;\ngrammar h; public <t> = x;");
    EXPECT_EQ(loading("h"), "nothing");
}

TEST_F(RuleGrammarJsgfTest, readsFilesInEveryEncodingThatNeedsNoTable) {
    const TempDir dir;
    set->setGrammarPath(dir.path().c_str());
    // Builds UTF-16 in little-endian order: the mark FF FE, then each character followed by a zero
    // byte. This works for E9 too, because the first 256 code points equal ISO-8859-1.
    std::string utf16 = "\xFF\xFE";
    for (const char c : std::string("#JSGF V1.0 UTF-16;\ngrammar a; public <r> = caf\xE9;")) {
        (utf16 += c) += '\0';
    }
    // The cases are std::string and not C strings, since the zero bytes in the UTF-16 text would
    // end a C string.
    for (const std::string& text : {
             std::string("#JSGF V1.0 ISO-8859-1 fr;\ngrammar a; public <r> = caf\xE9;"),
             std::string("# JSGF V2\nISO-8859-1;\ngrammar a; public <r> = caf\xE9;"),
             // Many people copy the header of a grammar, but save the file in another encoding.
             std::string("#JSGF V1.0 ISO-8859-1;\ngrammar a; public <r> = caf\xC3\xA9;"),
             std::string("#JSGF V1.0 en;\ngrammar a; public <r> = caf\xC3\xA9;"),
             std::string("#JSGF V1.0 windows-1252;\ngrammar a; public <r> = caf\xC3\xA9;"),
             std::string("\xEF\xBB\xBF#JSGF V1.0 latin1;\ngrammar a; public <r> = caf\xC3\xA9;"),
             utf16,
         }) {
        dir.write("a.gram", text);
        load("grammar b; import <a.r>; public <s> = <r>;", true);
        // Whatever the file's encoding, the é must arrive as the UTF-8 bytes C3 A9. Files whose
        // bytes are valid UTF-8 are read as such, even if the header names another encoding.
        EXPECT_EQ(set->getGrammar("a")->toString(), "grammar a;\npublic <r> = caf\xC3\xA9;\n")
            << text;
        // Takes a out of the set, so that the import in the next round has to read the rewritten
        // file.
        set->removeGrammar("a");
    }
}

// The directory of the tables can only be set once in a process, so no other test may set it.
TEST_F(RuleGrammarJsgfTest, readsFilesInTheCharacterSetOfTheirHeader) {
    const TempDir dir;
    // The first name is that of the table file, the others are names it can be asked for by. The
    // headers below write ISO8859-15 without the first hyphen, so the lookup must not insist on
    // the exact spelling.
    dir.write("convrtrs.txt", "latin ISO-8859-15 ISO-8859-1\n");
    std::string table = "<mb_cur_max> 1\nCHARMAP\n";
    // Maps each byte to the code point of the same value, so FC becomes U+00FC. A line has 17
    // characters, which fits into the buffer.
    for (int c = 0; c < 256; ++c) {
        char line[32];
        std::snprintf(line, sizeof line, "<U%04X> \\x%02X |0\n", c, c);
        table += line;
    }
    dir.write("latin.ucm", table);
    CharSetProvider::setDirectory(dir.path().c_str());
    set->setGrammarPath(dir.path().c_str());
    const struct {
        const char* text;
        const char* word;
    } cases[] = {
        {"#JSGF V1.0 ISO8859-15 de;\ngrammar a; public <r> = \xFC;", "\xC3\xBC"},
        // Many people copy the header of a grammar, but save the file in UTF-8.
        {"#JSGF V1.0 ISO-8859-1;\ngrammar a; public <r> = \xC3\xBC;", "\xC3\xBC"},
        // Not in UTF-8, which has no longer forms of ASCII.
        {"#JSGF V1.0 ISO8859-15;\ngrammar a; public <r> = \xC1\xAA;", "\xC3\x81\xC2\xAA"},
    };
    for (const auto& c : cases) {
        dir.write("a.gram", c.text);
        // In the last case, C1 could only start an overlong form, so the text is not UTF-8 and the
        // table applies. Each byte becomes a character of its own: C1 gives C3 81 and AA gives C2
        // AA.
        EXPECT_EQ(RuleGrammarJsgf::loadJsgf("a", false, set.get())->toString(),
                  String("grammar a;\npublic <r> = ") + c.word + ";\n");
    }
}

// After @word come the internal form, the spoken form and then the pronunciation, which takes the
// rest of the line with its blanks. With a single word, the spoken form is null and not a copy of
// the internal one.
TEST_F(RuleGrammarJsgfTest, addsWordsFromComments) {
    const Ref<RuleGrammarJsgf> grammar =
        load("/**\n * @word colour color k ah l er\n * @word hi\n */ grammar a; public <r> = x;");
    const Array<Ref<IWord>> words = grammar->getAddedWords();
    // Ends the test if the number is wrong, since the lines below index the array.
    ASSERT_EQ(words.size(), 2);
    EXPECT_EQ(words[0]->getInternalForm(), "colour");
    EXPECT_EQ(words[0]->getSpokenForm(), "color");
    EXPECT_THAT(texts(words[0]->getPronunciations()), ElementsAre("k ah l er"));
    EXPECT_EQ(words[1]->getInternalForm(), "hi");
    EXPECT_TRUE(words[1]->getSpokenForm().isNull());
}

TEST_F(RuleGrammarJsgfTest, storesItselfWithItsImports) {
    RuleGrammarJsgf::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    WordInfo::registerClassForDeserialization();
    const Ref<RuleGrammarJsgf> grammar = load(
        "/** @word w */ grammar a; import <b.*>; import <c.r>; import <d.*>; public <r> = x {t};");
    // The name is a new object, so imports are compared by their content. Removing it a second
    // time must throw instead of doing nothing.
    grammar->removeImport(Ref<RuleName>(new RuleName("b.*")).get());
    EXPECT_EQ(thrown([&] { grammar->removeImport(Ref<RuleName>(new RuleName("b.*")).get()); }),
              "IllegalArgumentException: b.* not imported.");
    const std::string bytes = written([&](ObjectOutputStream* out) { grammar->saveObject(out); });
    // A set of its own shows that the copy comes from the bytes alone and that loadObject adds it
    // to the set it is given.
    const Ref<GrammarSet> other(new GrammarSet);
    const Ref<RuleGrammarJsgf> copy =
        RuleGrammarJsgf::loadObject(streamOver(bytes).get(), false, other.get());
    // The removed import must not come back, and the other two keep their order. Neither c nor d
    // exists, which is no error as imports are not loaded here.
    EXPECT_EQ(copy->toString(),
              "grammar a;\nimport <c.r>\nimport <d.*>\n\npublic <r> = (x) {t};\n");
    // The added word does not show in the text, so it is checked separately.
    EXPECT_EQ(copy->getAddedWords().size(), 1);
    EXPECT_TRUE(other->contains("a"));
    // Imports are loaded and the set is committed here, so that damage which passes the reading
    // also reaches the code that works with the rules.
    forEachDamage(bytes, [&](const std::string& damaged) {
        RuleGrammarJsgf::loadObject(streamOver(damaged).get(), true, other.get());
        other->commit();
    });
}
