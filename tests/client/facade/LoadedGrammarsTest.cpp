#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "base/ResourceLocator.h"
#include "base/TempDir.h"
#include "client/facade/Host.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// In these grammars, a part or all of the phrases can never be recognised.
TEST(LoadedGrammarsTest, SaysWhatAGrammarLacks) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    const QEL::TempDir directory;
    const std::string file = directory.write("f.jsgf", "#JSGF V1.0; grammar f; public <r> = two;");
    const std::string latin = directory.write(
        "latin.jsgf",
        "#JSGF V1.0; grammar latin; // caf\xE9\npublic <r> = one;\npublic <s> = two;");
    const std::string cafe = directory.write(
        "cafe.jsgf", "#JSGF V1.0 ISO-8859-1; grammar cafe; public <r> = one {K\xFC\x63he};");
    const std::string java = directory.write(
        "java.jsgf", "#JSGF V1.0 ISO8859_1; grammar java; public <r> = one {K\xFC\x63he};");
    const std::string other = directory.write(
        "other.jsgf", "#JSGF V1.0 ISO-8859-2; grammar other; public <r> = one {K\xFC\x63he};");
    const std::string commented =
        directory.write("v.jsgf", "// Mine\n#JSGF V1.0;\ngrammar v; public <r> = one;");
    const std::string spaced = directory.write("v.abnf", "\n#ABNF 1.0;\nroot $a; $a = one;");
    const std::string unclosed =
        directory.write("w.jsgf", "\n#JSGF V1.0;\ngrammar w;\npublic <r> = (one;\n<s> = two;\n");
    const std::string referredAbnf =
        directory.write("r.abnf", "#ABNF 1.0 windows-1252;\npublic $r = one;");
    const std::string misread =
        directory.write("m.abnf", "#ABNF 1.0 windows-1252;\npublic $r = one; // caf\xE9 au lait\n");
    const std::string referredXml =
        directory.write("r.grxml",
                        "<?xml version='1.0' encoding='ISO-8859-15'?>"
                        "<grammar version='1.0' root='r'><rule id='r'>one</rule></grammar>");
    std::string utf16 = "\xFF\xFE";
    for (const char c : std::string("#ABNF 1.0 UTF-16;\nroot $a; $a = one;")) (utf16 += c) += '\0';
    utf16 = directory.write("utf16.abnf", utf16);
    const struct {
        std::string grammars;
        int answer;
        const char* warning;
    } cases[] = {
        {latin, 1, "WARNING: grammar is not in UTF-8 and may lack rules: "},
        {"#JSGF V1.0; grammar a; public <r> = one | zyzzyva;\1", 1,
         "WARNING: can't hear words without pronunciation: zyzzyva [write \"five\", not "},
        {"#JSGF V1.0; grammar a; public <r> = one | go\xC2\xA0left;\1", 1,
         "without pronunciation: \"go\xC2\xA0left\" [write \"five\", not \"Five\", \"5\" or "
         "\"five!\", each word by itself "},
        {"#JSGF V1.0; grammar b; public <r> = one | two;", 1, "WARNING: cut grammar text at '|'"},
        {"#JSGF V1.0; grammar c; <r> = one;", 0, "WARNING: grammar has no public rule: #JSGF"},
        {"#JSGF V1.0; grammar d; public <r> = ((", 0, "WARNING: no grammar is active"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa W AA\n //addWord wo", 1,
         "WARNING: only the first sound counts without quotes: //addWord wa wa W AA\n"
         "WARNING: ignored word whose line doesn't begin with //addWord: //addWord wo\n"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n// addWord wa wa \"W AA\"", 1,
         "WARNING: ignored word whose line doesn't begin with //addWord: // addWord wa wa "},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa wa wa \"W AA\"", 1,
         "WARNING: words with blanks need quotes, too: //addWord wa wa wa wa "},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord wa wa \"W AA\" // what", 1,
         "WARNING: ignored what follows the sounds: //addWord wa wa \"W AA\" // what\n"},
        {"#JSGF V1.0; grammar e; public <r> = one;\n//addWord a a \"AX\" // what", 1,
         "WARNING: ignored what follows the sounds: //addWord a a \"AX\" // what\n"},
        {"#JSGF V1.0; grammar e; public <r> = one; //addWord wu wu\n// //addWord wi", 1,
         "WARNING: ignored word whose line doesn't begin with //addWord: //addWord wu wu\n"
         "INFO: added 0 words"},
        {"#JSGF V1.0; grammar l; public <r> = one;\n//addWord wa wa \"W AX AA\"", 1,
         "WARNING: unknown sounds: AX [there are: /sil/ AA AE AH AO AW AY B "},
        {"#JSGF V1.0; grammar l; public <r> = one;\n//addWord wa \"W AA\"", 1,
         "WARNING: no sounds follow the spoken form [there are: "},
        // These errors are noticed far behind the place where something is missing.
        {"#JSGF V1.0;\n grammar m;\n public <r> = (one;\n<s> = two;\n", 0,
         "    In line 5: ]\nWARNING: look for the mistake from line 3 on: public <r> = (one;\n"},
        {"#JSGF V1.0;\ngrammar n;\n\n// How many?\npublic\n<r> = one\n<s> = two;\n", 0,
         "    In line 7: <s> =]\nWARNING: look for the mistake from line 5 on: public\n"},
        {"#JSGF V1.0;\ngrammar o\npublic <r> = one;", 0,
         "WARNING: look for the mistake from line 2 on: grammar o\n"},
        {"#JSGF V1.0\ngrammar p;\npublic <r> = one;", 0,
         "WARNING: look for the mistake from line 1 on: #JSGF V1.0\n"},
        {"#JSGF V1.0;\ngrammar q;\npublic <r> = one {1 <s>;\n<s> = two {2};\n<t> = <s>;", 0,
         "[Unresolved reference: s]\n"
         "WARNING: look for the mistake from line 3 on: public <r> = one {1 <s>;\n"},
        {"#JSGF V1.0; grammar q; public <r> = one {1 two {2};", 1,
         "WARNING: a tag goes on until the next '}' [is one missing?]: {1 two {2\n"},
        {"#JSGF V1.0; grammar h; public <r> = one; public <r> = two;", 1,
         "WARNING: only the last definition counts of rule: r\n"},
        {"#ABNF 1.0;\nroot $a; $a = one; $a = two;", 1,
         "WARNING: only the last definition counts of rule: a\n"},
        {"#JSGF V1.0; grammar i; public <r> = one;\1#JSGF V1.0; grammar i; public <r> = two;", 1,
         "WARNING: replaced grammar by the next one of the same name: "
         "#JSGF V1.0; grammar i; public <r> = one;\n"},
        {"\xEF\xBB\xBF\n#JSGF V1.0; grammar j; public <r> = one;", 1, "INFO: loaded grammar: "},
        {"#ABNF 1.0;\nroot $x; public $r = one;", 0,
         "[No such root rule: x]\nWARNING: no grammar is"},
        {"#ABNF 1.0;\nroot $r; public $r = one $x;", 0, "[Unresolvable reference: x]\n"},
        {"#ABNF 1.0;\nroot $r; $r = $x;\1#JSGF V1.0; grammar k; public <r> = one;", 1,
         "WARNING: disabled broken grammar: #ABNF"},
        {"#JSGF V1.0; grammar r; public <r> = one <r>;", 1,
         "WARNING: can't hear rules that have no words or never end: r.r\n"},
        {"#JSGF V1.0; grammar s; import <t.u>; public <r> = <u>;", 0,
         "WARNING: name what it imports before it, or have it as a \".gram\" file in a "},
        {"#JSGF V1.0; grammar s; public <r> = <k.s>;", 0,
         "no local rule 's' in grammar 'k']\nWARNING: no grammar is active"},
        {"#JSGF V1.0; grammar u; public <r> = one {K\xFC\x63he};", 1,
         "WARNING: grammars are not in UTF-8 and may lack words: #JSGF V1.0; grammar u; "},
        {cafe, 1, "INFO: loaded grammar: "},
        {java, 1, "INFO: loaded grammar: "},
        {other, 0,
         "WARNING: a grammar has to be in UTF-8, or declare its encoding [all but ISO-8859-1 "
         "need a table, see orvInitialize]\n"},
        {"#ABNF 1.0;\nroot $a; $a = $<file:" + referredAbnf + "#r>;", 1, "INFO: loaded grammar: "},
        {"#ABNF 1.0;\nroot $a; $a = $<file:" + referredXml + ">~<application/srgs+xml>;", 1,
         "INFO: loaded grammar: "},
        {"#ABNF 1.0;\nroot $a; $a = $<file:" + misread + "#r>;", 1,
         "WARNING: grammar is not in UTF-8 and may lack rules: file:"},
        {utf16, 1, "INFO: loaded grammar: "},
        {commented, 0, "WARNING: nothing may stand before the line: #JSGF V1.0;\n"},
        {spaced, 0, "WARNING: nothing may stand before the line: #ABNF 1.0;\n"},
        {unclosed, 0, "WARNING: look for the mistake from line 4 on: public <r> = (one;\n"},
        {"#ABNF 1.0 ISO-8859-1;\nroot $a; $a = one;", 1, "INFO: loaded grammar: #ABNF 1.0 ISO"},
        {"-", 0, "WARNING: this recognizer takes no dictation: load en-dictation.tn.gz\n"},
        {" " + file, 0, "WARNING: blanks beside '|' belong to the name: \" /"},
        {file, 1, "INFO: loaded grammar: "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(orvSetGrammars(host.handle, c.grammars.c_str()), c.answer) << c.grammars;
        EXPECT_THAT(host.log(), HasSubstr(c.warning));
    }
    std::filesystem::last_write_time(file, std::filesystem::file_time_type{});
    EXPECT_EQ(orvSetGrammars(host.handle, file.c_str()), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: kept grammar as it was loaded [the file has"));

    // The broken grammar was never in use, so the new one simply replaces it.
    const std::string mended =
        directory.write("m.jsgf", "#JSGF V1.0; grammar m; public <r> = <r>;");
    EXPECT_EQ(orvSetGrammars(host.handle, mended.c_str()), 0);
    directory.write("m.jsgf", "#JSGF V1.0; grammar m; public <r> = one;");
    EXPECT_EQ(orvSetGrammars(host.handle, mended.c_str()), 1);

    // Searching the whole dictionary for each of these words would take minutes.
    std::string wrong = "#JSGF V1.0; grammar w; public <r> = one;\n";
    for (int i = 0; i < 20000; ++i) wrong += "//addWord wa wa \"W Q\"\n";
    EXPECT_EQ(orvSetGrammars(host.handle, wrong.c_str()), 1);
}

TEST(LoadedGrammarsTest, KnowsTheWordsOfWhatAGrammarRefersTo) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    const QEL::TempDir directory;
    directory.write("b.abnf", "#ABNF 1.0;\n//addWord wawa wawa \"W AA\"\npublic $b = wawa;");
    directory.write("c.gram",
                    "#JSGF V1.0; grammar c;\n//addWord wowo wowo \"W OW\"\npublic <c> = wowo;");
    QEL::ResourceLocator::setEnv("CLASSPATH", directory.path().c_str());
    const std::string abnf =
        directory.write("a.abnf", "#ABNF 1.0;\nroot $a; $a = one $<b.abnf#b>;");
    const std::string jsgf =
        directory.write("a.jsgf", "#JSGF V1.0; grammar a; import <c.c>; public <a> = one <c>;");
    EXPECT_EQ(orvSetGrammars(host.handle, (abnf + "|" + jsgf).c_str()), 1);
    EXPECT_THAT(host.log(), Not(HasSubstr("WARNING")));
}

TEST(LoadedGrammarsTest, SaysHowGrammarsAndRulesAreCalled) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    const QEL::TempDir directory;
    const std::string file =
        directory.write("g.abnf", "#ABNF 1.0;\nroot $r; $r = $digit; $digit = one;");
    // Hosts put '/' behind directories that already end with one.
    ASSERT_EQ(orvSetGrammars(host.handle, (directory.path() + "//g.abnf").c_str()), 1);
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(file.c_str(), "*", false), 0);
    EXPECT_THAT(host.log(), HasSubstr("[unknown grammar name]\nWARNING: listRuleGrammars tells"));
    const std::string name = "file:" + file;
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(name.c_str(), "digit", false), 0);
    EXPECT_THAT(host.log(), HasSubstr("[unknown rule name]\nWARNING: it isn't public, or another"));
    EXPECT_EQ(host.facade().setRuleGrammarEnabled(name.c_str(), "r", false), 1);
}

}  // namespace
