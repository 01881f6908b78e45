#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "base/TempDir.h"
#include "client/facade/Host.h"
#include "client/facade/RuleGrammars.h"
#include "client/facade/ScriptedRecognizer.h"

namespace ORV {
namespace {

using When = RuleGrammars::When;

/// A context that refuses all grammars.
class RefusingContext : public ResultContext {
    void setActive(bool isActive) override {
        if (isActive) QEL_THROW(Exception, "refused");
    }
};

/// A context that refuses grammars which can't be compiled.
class CompilingContext : public ResultContext {
    void setActive(bool isActive) override {
        if (!isActive) return;
        ++compilationN;
        QEL::dynamicCast<QEL::GrammarSet>(grammars)->commit();
    }

public:
    int compilationN = 0;
};

class RuleGrammarsTest : public testing::Test {
protected:
    void use(ResultContext* context) {
        context->grammars = QEL::GrammarSetFactory::construct();
        engine_.recognizer = new ScriptedRecognizer;
        engine_.grammar = context;
    }

    const QEL::TempDir directory_;
    const MessageLog log_{(directory_ / "log").c_str()};
    LoadedRecognizer engine_;
    RuleGrammars grammars_{log_, engine_};
};

TEST_F(RuleGrammarsTest, brokenOneLeavesTheOtherDecoderHeard) {
    use(new RefusingContext);
    engine_.fsm = new ResultContext;
    EXPECT_EQ(grammars_.set("-|#JSGF V1.0; grammar g; public <r> = one;", When::Now), 1);
    EXPECT_TRUE(engine_.fsmActive);
    EXPECT_FALSE(engine_.grammarActive);
}

TEST_F(RuleGrammarsTest, brokenOneDoesntTakeTheNameOfAnother) {
    use(new ResultContext);
    ASSERT_EQ(grammars_.set("#ABNF 1.0;\nroot $a; public $a = one;", When::Now), 1);
    EXPECT_EQ(grammars_.add("#ABNF 1.0;\nroot $b; public $a = two;", When::Now), 0);
    EXPECT_TRUE(grammars_.hasActive(When::Now));
}

TEST_F(RuleGrammarsTest, brokenOneOfManyIsFoundSoon) {
    auto* const context = new CompilingContext;
    use(context);
    constexpr int kBroken = 300;
    std::string list;
    for (int i = 0; i < 1000; ++i) {
        const std::string rule = "<r> = one" + std::string(i == kBroken ? " | <r> two" : "");
        list += "#JSGF V1.0; grammar g" + std::to_string(i) + "; public " + rule + ";\1";
    }
    EXPECT_EQ(grammars_.set(list.c_str(), When::Now), 1);
    EXPECT_LT(context->compilationN, 30);
    const auto set = engine_.grammar->getGrammarSet();
    EXPECT_FALSE(set->getGrammar("g300")->isEnabled());
    EXPECT_TRUE(set->getGrammar("g299")->isEnabled());
    EXPECT_TRUE(set->getGrammar("g999")->isEnabled());
}

TEST_F(RuleGrammarsTest, brokenOneAloneIsTriedOnce) {
    auto* const context = new CompilingContext;
    use(context);
    EXPECT_EQ(grammars_.set("#JSGF V1.0; grammar g; public <r> = one | <r> two;\1", When::Now), 0);
    EXPECT_EQ(context->compilationN, 1);
    EXPECT_TRUE(context->grammars->getGrammar("g")->isEnabled());
}

TEST_F(RuleGrammarsTest, manyThatLackTheSameOneAreFoundSoon) {
    auto* const context = new CompilingContext;
    use(context);
    // Each third grammar uses the one that will be missing. Half of these use it through another
    // one.
    std::string list =
        "#JSGF V1.0; grammar a; public <r> = one;\1"
        "#JSGF V1.0; grammar b; import <a.r>; public <s> = <r> two;\1";
    for (int i = 0; i < 300; ++i) {
        const char* const rule = i % 3 != 0   ? "; public <t> = three | <t> four"
                                 : i % 2 == 0 ? "; import <a.r>; public <t> = <u>; <u> = <r>"
                                              : "; import <b.s>; public <t> = <s>";
        // Grammar 100 has an error of its own.
        const std::string text = i % 3 != 0 && i != 100 ? "; public <t> = three" : rule;
        list += "#JSGF V1.0; grammar g" + std::to_string(i) + text + ";\1";
    }
    ASSERT_EQ(grammars_.set(list.c_str(), When::Now), 1);
    context->compilationN = 0;
    ASSERT_EQ(grammars_.remove("a", When::Now), 1);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_LT(context->compilationN, 30);
    const auto set = engine_.grammar->getGrammarSet();
    EXPECT_FALSE(set->getGrammar("b")->isEnabled());
    for (int i = 0; i < 300; ++i) {
        const std::string name = "g" + std::to_string(i);
        EXPECT_EQ(set->getGrammar(name.c_str())->isEnabled(), i % 3 != 0 && i != 100) << i;
    }
}

TEST_F(RuleGrammarsTest, takesTheSameTextAloneAndInAList) {
    use(new ResultContext);
    const char* const text = "#JSGF V1.0; grammar g; public <r> = one | two;\1";
    EXPECT_EQ(grammars_.set(text, When::Now), 1);
    EXPECT_EQ(grammars_.add(text, When::Now), 1);
}

TEST_F(RuleGrammarsTest, passesOverManyBlankLinesAtOnce) {
    use(new ResultContext);
    // To count these from the start again for each line would take an hour.
    const std::string text =
        "\uFEFF" + std::string(1 << 20, '\n') + "#JSGF V1.0; grammar g; public <r> = one;";
    EXPECT_EQ(grammars_.set(text.c_str(), When::Now), 1);
}

TEST_F(RuleGrammarsTest, tellsAfterEachChangeWhetherAnyIsHeard) {
    use(new ResultContext);
    const char* const a = "#JSGF V1.0; grammar a; public <r> = one;";
    const char* const b = "#JSGF V1.0; grammar b; public <r> = two;";
    const auto change = [&](int answer) {
        EXPECT_EQ(answer, 1);
        return grammars_.hasActive(When::Now);
    };
    EXPECT_FALSE(change(grammars_.add(a, When::Now)));
    EXPECT_TRUE(change(grammars_.setEnabled("a", "r", true, When::Now)));
    EXPECT_TRUE(change(grammars_.add(b, When::Now)));
    EXPECT_FALSE(change(grammars_.remove("a", When::Now)));
    EXPECT_TRUE(change(grammars_.setEnabled("b", "*", true, When::Now)));
    EXPECT_TRUE(change(grammars_.add(b, When::Now)));
    EXPECT_FALSE(change(grammars_.setEnabled("*", "*", false, When::Now)));

    // The change takes effect with the next utterance even if nobody calls `hasActive`.
    EXPECT_EQ(grammars_.setEnabled("b", "*", true, When::Now), 1);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_TRUE(engine_.grammarActive);
}

TEST_F(RuleGrammarsTest, findsWhatAFileBehindTwoSlashesRefersTo) {
    use(new ResultContext);
    directory_.write("b.abnf", "#ABNF 1.0;\nroot $b; $b = two;");
    const std::string file = directory_.write("a.abnf", "#ABNF 1.0;\nroot $a; $a = $<b.abnf>;");
    EXPECT_EQ(grammars_.set(("/" + file).c_str(), When::Now), 1);
}

TEST_F(RuleGrammarsTest, findsWhatGrammarsInOddFoldersReferTo) {
    use(new CompilingContext);
    for (const char* const folder : {"C#", "what?", "50%20off", "100%", "a b; c", "Küche"}) {
        std::filesystem::create_directory(directory_ / folder);
        const std::string path = std::string(folder) + "/";
        directory_.write(path + "b.abnf", "#ABNF 1.0;\nroot $b; $b = two;");
        directory_.write(path + "b.grxml",
                         "<grammar version='1.0' root='b'><rule id='b'>two</rule></grammar>");
        const std::string abnf = directory_.write(
            path + "a.abnf",
            "#ABNF 1.0;\nroot $a; $a = $<b.abnf> $<b.grxml>~<application/srgs+xml>;");
        const std::string xml = directory_.write(
            path + "a.grxml",
            "<grammar version='1.0' root='a'><rule id='a'><ruleref uri='b.grxml#b'/>"
            "<ruleref uri='b.abnf' type='application/srgs'/></rule></grammar>");
        EXPECT_EQ(grammars_.set(abnf.c_str(), When::Now), 1) << folder;
        EXPECT_EQ(grammars_.set((abnf + "|" + xml).c_str(), When::Now), 1) << folder;
        // Hosts use the paths of files as the names of these grammars.
        const std::string name = "file:" + xml;
        EXPECT_EQ(grammars_.setEnabled(name.c_str(), "a", false, When::Now), 1) << folder;
        EXPECT_EQ(grammars_.remove(name.c_str(), When::Now), 1) << folder;
    }
}

TEST_F(RuleGrammarsTest, followsRulesThatMoveBetweenImports) {
    use(new CompilingContext);
    const auto add = [this](const char* grammar) {
        return grammars_.add((std::string("#JSGF V1.0; grammar ") + grammar).c_str(), When::Now);
    };
    ASSERT_EQ(grammars_.set("#JSGF V1.0; grammar rooms; public <room> = hall;\1"
                            "#JSGF V1.0; grammar digits; public <digit> = one;\1"
                            "#JSGF V1.0; grammar main; import <rooms.*>; import <digits.*>; "
                            "public <r> = <room> <digit>;\1",
                            When::Now),
              1);
    EXPECT_EQ(add("rooms; public <room> = hall; public <digit> = one;"), 1);
    EXPECT_EQ(add("digits; public <other> = two;"), 1);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_TRUE(engine_.grammar->getGrammarSet()->getGrammar("main")->isEnabled());
}

TEST_F(RuleGrammarsTest, sameListChangesNothing) {
    use(new ResultContext);
    const char* const list =
        "#JSGF V1.0; grammar a; public <r> = one;\1#JSGF V1.0; grammar b; public <r> = two;";
    const auto contentId = [&] {
        return engine_.grammar->getGrammarSet()->getGrammar("a")->getContentId();
    };
    ASSERT_EQ(grammars_.set(list, When::Now), 1);
    const unsigned int before = contentId();
    ASSERT_EQ(grammars_.set(list, When::Now), 1);
    EXPECT_EQ(contentId(), before);
    ASSERT_EQ(grammars_.set("#JSGF V1.0; grammar b; public <r> = two;", When::Now), 1);
    EXPECT_FALSE(engine_.grammar->getGrammarSet()->getGrammar("a")->isEnabled());
}

TEST_F(RuleGrammarsTest, readAgainHearsTheSameRules) {
    use(new ResultContext);
    const std::string file =
        directory_.write("g.jsgf", "#JSGF V1.0; grammar g; public <a> = one; public <b> = two;");
    ASSERT_EQ(grammars_.set(file.c_str(), When::Now), 1);
    ASSERT_EQ(grammars_.setEnabled("g", "b", false, When::Now), 1);
    directory_.write(
        "g.jsgf",
        "#JSGF V1.0; grammar g; public <a> = three; public <b> = two; public <c> = four;");
    ASSERT_EQ(grammars_.add(file.c_str(), When::Now), 1);
    const auto isEnabled = [&](const char* rule) {
        return engine_.grammar->getGrammarSet()->getGrammar("g")->isEnabled(rule);
    };
    EXPECT_TRUE(isEnabled("a"));
    EXPECT_FALSE(isEnabled("b"));
    EXPECT_TRUE(isEnabled("c"));
}

TEST_F(RuleGrammarsTest, readAgainWithAMistakeStaysAsItWas) {
    use(new ResultContext);
    const std::string file =
        directory_.write("g.abnf", "#ABNF 1.0;\nroot $a; $a = play $music; $music = jazz;");
    ASSERT_EQ(grammars_.set(file.c_str(), When::Now), 1);
    directory_.write("g.abnf", "#ABNF 1.0;\nroot $a; $a = play $musik; $music = jazz;");
    EXPECT_EQ(grammars_.add(file.c_str(), When::Now), 0);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_TRUE(engine_.grammarActive);
    EXPECT_TRUE(
        engine_.grammar->getGrammarSet()->getGrammar(("file:" + file).c_str())->isEnabled());
}

TEST_F(RuleGrammarsTest, knowsEachGrammarWhileOthersComeAndGo) {
    use(new ResultContext);
    std::vector<std::string> expected;
    std::minstd_rand random(1);
    for (int step = 0; step < 500; ++step) {
        const std::string name(1, static_cast<char>('a' + random() % 8));
        const auto place = std::find(expected.begin(), expected.end(), name);
        if (random() % 2 == 0) {
            EXPECT_EQ(grammars_.remove(name.c_str(), When::Now), place != expected.end());
            if (place != expected.end()) expected.erase(place);
        } else {
            const char* const word = random() % 2 == 0 ? "one" : "two";
            const std::string text = "#JSGF V1.0; grammar " + name + "; public <r> = " + word + ";";
            EXPECT_EQ(grammars_.add(text.c_str(), When::Now), 1);
            if (place == expected.end()) expected.push_back(name);
        }
        std::string list;
        for (const std::string& n : expected) list += (list.empty() ? "" : "|") + n;
        char names[20];
        EXPECT_EQ(grammars_.list(names, sizeof names), 1);
        ASSERT_EQ(names, list) << step;
    }
}

TEST_F(RuleGrammarsTest, hearsOneThatAnotherRefersTo) {
    use(new ResultContext);
    const std::string referred =
        directory_.write("b.abnf", "#ABNF 1.0;\nroot $b; public $b = two; public $c = three;");
    const std::string user = directory_.write("a.abnf", "#ABNF 1.0;\nroot $a; $a = $<b.abnf>;");
    const std::string broken =
        directory_.write("c.abnf", "#ABNF 1.0;\nroot $a; $a = $<b.abnf> $<missing.abnf>;");
    ASSERT_EQ(grammars_.set((referred + "|" + user).c_str(), When::Now), 1);
    const auto isEnabled = [&](const char* rule) {
        return engine_.grammar->getGrammarSet()
            ->getGrammar(("file:" + referred).c_str())
            ->isEnabled(rule);
    };
    EXPECT_TRUE(isEnabled("b"));
    EXPECT_FALSE(isEnabled("c"));
    EXPECT_EQ(grammars_.add(broken.c_str(), When::Now), 0);
    EXPECT_TRUE(isEnabled("b"));
}

TEST_F(RuleGrammarsTest, oneThatWasOnlyReferredToCanBeHeardToo) {
    use(new ResultContext);
    const std::string name =
        "file:" + directory_.write("b.grxml",
                                   "<grammar version='1.0' root='b'><rule id='b'>two</rule>"
                                   "</grammar>");
    const std::string user = directory_.write(
        "a.grxml",
        "<grammar version='1.0' root='a'><rule id='a'><ruleref uri='b.grxml'/></rule></grammar>");
    ASSERT_EQ(grammars_.set(user.c_str(), When::Now), 1);
    const auto set = engine_.grammar->getGrammarSet();
    ASSERT_EQ(grammars_.setEnabled(name.c_str(), "*", true, When::Now), 1);
    EXPECT_TRUE(set->isTopLevel(name.c_str()));
    EXPECT_TRUE(set->getGrammar(name.c_str())->isEnabled());
    ASSERT_EQ(grammars_.set(user.c_str(), When::Now), 1);
    EXPECT_FALSE(set->getGrammar(name.c_str())->isEnabled());
}

TEST_F(RuleGrammarsTest, documentBringsBackWhatItRefersTo) {
    use(new CompilingContext);
    const std::string last = directory_.write("c.abnf", "#ABNF 1.0;\nroot $c; $c = two;");
    const std::string next = directory_.write("b.abnf", "#ABNF 1.0;\nroot $b; $b = $<c.abnf>;");
    const std::string user = directory_.write("a.abnf", "#ABNF 1.0;\nroot $a; $a = $<b.abnf>;");
    for (const std::string& referred : {next, last}) {
        ASSERT_EQ(grammars_.set((user + "|" + referred).c_str(), When::Now), 1);
        ASSERT_EQ(grammars_.remove(("file:" + referred).c_str(), When::Now), 1);
        EXPECT_EQ(grammars_.set(user.c_str(), When::Now), 1) << referred;
    }
}

TEST_F(RuleGrammarsTest, importerBringsBackWhatItImports) {
    use(new CompilingContext);
    engine_.grammar->getGrammarSet()->setGrammarPath(directory_.path().c_str());
    const std::string imported =
        directory_.write("b.gram", "#JSGF V1.0; grammar b; public <r> = one;");
    const std::string user =
        directory_.write("a.gram", "#JSGF V1.0; grammar a; import <b.r>; public <s> = <r>;");
    ASSERT_EQ(grammars_.set((user + "|" + imported).c_str(), When::Now), 1);
    ASSERT_EQ(grammars_.remove("b", When::Now), 1);
    EXPECT_EQ(grammars_.set(user.c_str(), When::Now), 1);
}

TEST_F(RuleGrammarsTest, staysAsItIsWithoutDocumentsThatItDoesntUse) {
    use(new CompilingContext);
    const std::string other = directory_.write(
        "b.grxml", "<grammar version='1.0' root='b'><rule id='b'>two</rule></grammar>");
    const std::string user =
        directory_.write("a.grxml",
                         "<grammar version='1.0' root='a'><rule id='a'>one</rule>"
                         "<rule id='c'><ruleref uri='b.grxml'/></rule></grammar>");
    const char* const third = "#JSGF V1.0; grammar g; public <r> = three;";
    ASSERT_EQ(grammars_.set((user + "|" + third).c_str(), When::Now), 1);
    ASSERT_EQ(grammars_.remove("g", When::Now), 1);
    EXPECT_TRUE(grammars_.prepare());
    std::filesystem::remove(other);
    EXPECT_EQ(grammars_.set(user.c_str(), When::Now), 1);
}

TEST_F(RuleGrammarsTest, documentsAreReadInTheEncodingOfWhatRefersToThem) {
    use(new CompilingContext);
    directory_.write("b.abnf", "public $b = caf\xE9;");
    const std::string user =
        directory_.write("a.abnf", "#ABNF 1.0 ISO-8859-1;\nroot $a; $a = th\xE9 $<b.abnf#b>;");
    ASSERT_EQ(grammars_.set(user.c_str(), When::Now), 1);
    const auto* set = QEL::dynamicCast<QEL::GrammarSet>(engine_.grammar->getGrammarSet());
    EXPECT_TRUE(set->getTokenVocab()->texts.contains("café"));
}

TEST_F(RuleGrammarsTest, removingAllForgetsWhatWasImported) {
    use(new ResultContext);
    const auto set = engine_.grammar->getGrammarSet();
    set->setGrammarPath(directory_.path().c_str());
    const char* const user = "#JSGF V1.0; grammar a; import <b.r>; public <s> = <r>;";
    for (const std::string rule : {"old", "new"}) {
        directory_.write(
            "b.gram", "#JSGF V1.0; grammar b; public <r> = <" + rule + ">; <" + rule + "> = one;");
        ASSERT_EQ(grammars_.set(user, When::Now), 1);
        EXPECT_TRUE(set->getGrammar("b")->isRuleDefined(rule.c_str()));
        ASSERT_EQ(grammars_.remove("*", When::Now), 1);
    }
}

TEST_F(RuleGrammarsTest, oneWhoseImportIsGoneIsLeftOutUntilItIsBack) {
    use(new CompilingContext);
    const char* const imported = "#JSGF V1.0; grammar a; public <r> = one;";
    const std::string others =
        "#JSGF V1.0; grammar b; import <a.r>; public <s> = <r>; public <t> = two;\1"
        "#JSGF V1.0; grammar c; public <r> = three;\1";
    ASSERT_EQ(grammars_.set((imported + ("\1" + others)).c_str(), When::Now), 1);
    ASSERT_EQ(grammars_.setEnabled("b", "t", false, When::Now), 1);
    const auto isEnabled = [this](const char* grammar, const char* rule) {
        return engine_.grammar->getGrammarSet()->getGrammar(grammar)->isEnabled(rule);
    };
    ASSERT_EQ(grammars_.remove("a", When::Now), 1);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_TRUE(isEnabled("c", "r"));
    EXPECT_FALSE(isEnabled("b", "s"));
    ASSERT_EQ(grammars_.add(imported, When::Now), 1);
    EXPECT_TRUE(grammars_.prepare());
    EXPECT_TRUE(isEnabled("b", "s"));
    EXPECT_FALSE(isEnabled("b", "t"));
}

TEST(RuleGrammars, ChangesGrammarsInTheOrderOfTheCalls) {
    const char* grammar = "#JSGF V1.0; grammar g; public <r> = one;";
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    ASSERT_EQ(orvSetGrammars(host.handle, grammar), 1);
    // Changes wait while an utterance is being recognised.
    host.onEvent([&](const Seen& s) {
        if (s.state != ORV_RESULT_CREATED) return;
        host.onEvent(nullptr);
        EXPECT_EQ(host.facade().setRuleGrammarEnabled("g", "r", false), 1);
    });
    for (int i = 0; i < 2; ++i) {
        if (i == 1) {
            EXPECT_EQ(orvSetGrammars(host.handle, grammar), 1);
        }
        ASSERT_EQ(host.facade().feedDataResume(false, ORV_DATA_PCM_LSB, 1), 1);
        feed(host.facade(), std::vector<short>(16000), 3200);
        EXPECT_EQ(host.facade().feedDataPause(false, true), 1);
    }
    EXPECT_EQ(orvHasActiveGrammars(host.handle), 1) << host.log();
}

}  // namespace
}  // namespace ORV
