#include <gmock/gmock.h>

#include "base/TempDir.h"
#include "client/facade/Host.h"
#include "client/facade/ProfileWords.h"
#include "client/facade/ScriptedRecognizer.h"

namespace ORV {
namespace {

using QEL::Array;
using QEL::Ref;
using QEL::String;

/// Collects the texts that are set as context.
class Dictation : public ContextWithResult<QEL::IRecognizerContextDictation> {
public:
    std::vector<std::string> contexts;

    void setTextualContext(const Array<String>& left, const Array<String>& right,
                           bool sentenceStart) override {
        std::string text = sentenceStart ? "" : "?";
        for (const String& word : left) text.append(word.utf8()).append(",");
        text += "...";
        for (const String& word : right) text.append(word.utf8()).append(",");
        contexts.push_back(text);
    }
    void resetTextualContext() override { contexts.push_back("-"); }

    // These functions aren't used.
    void addWord(const String&) override {}
    bool addWord(const String&, const String&, float) override { return true; }
    String getWordClass(const String&) const override { return {}; }
    float getWordClassProb(const String&) const override { return 0; }
    void removeWord(const String&) override {}
    void resetWordlistChanges() override {}
    Array<String> listAddedWords() const override { return {}; }
    Array<String> listRemovedWords() const override { return {}; }
    Array<Ref<QEL::ResultToken>> getSymbolConfidences() const override { return {}; }
    void setEmbeddedGrammars(QEL::IGrammarSet*, float, bool) override {}
    Ref<QEL::IGrammarSet> getEmbeddedGrammars() const override { return nullptr; }
    void setDefaultGrammarTransitionCost(float) override {}
    void setGrammarRuleTransitionCost(String, float) override {}
    void useCarryForwardCost(bool) override {}
    void setOuterGrammars(QEL::IGrammarSet*) override {}
    Ref<QEL::IGrammarSet> getOuterGrammars() const override { return nullptr; }
    void setGrammarToLmTransition(String, const Array<String>&, String) override {}
    const Array<String>& getProblemWords() const override { return none_; }
    Ref<QEL::IRuleParse> getRuleParse() const override { return nullptr; }
    Ref<QEL::IRuleParse> getPartialRuleParse(int) const override { return nullptr; }

private:
    Array<String> none_;
};

TEST(ProfileWords, tellsTheDictationWhatSurroundsIt) {
    const QEL::TempDir directory;
    const MessageLog log((directory / "log").c_str());
    ProfileWords words(log);
    words.setKeepAttribute(true);
    const Ref<ScriptedRecognizer> recognizer(new ScriptedRecognizer);
    const Ref<Dictation> dictation(new Dictation);
    ProfileTarget target;
    target.recognizer = recognizer.get();
    target.dictation = dictation.get();

    words.requestTextualContext("a");
    EXPECT_EQ(words.setTextualContext_(target), 0) << "dictation is off";
    target.isDictating = true;
    for (const char* text : {"a|b:c|:d||e", "a|b:c|:d||e", "||", "a||", "", "||x||y"}) {
        words.requestTextualContext(text);
        EXPECT_EQ(words.setTextualContext_(target), 1) << text;
        EXPECT_STREQ(words.getTextualContext(), text);
        EXPECT_EQ(words.setTextualContext_(target), 1) << "the next utterance";
    }
    // Each call of `requestTextualContext` sets the context once, even if the text is the same.
    EXPECT_THAT(dictation->contexts, testing::ElementsAre("a,b,:d,...e,", "a,b,:d,...e,", "...",
                                                          "a,...", "-", "...x,,y,"));
}

// If a word of these sentences were unknown, reading them aloud would teach the recognizer nothing.
TEST(ProfileWords, areKnownInTheSentencesToReadAloud) {
    Host host(false);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    ASSERT_EQ(orvSetGrammars(host.handle, "examples/read-aloud.jsgf"), 1);
    host.hear("");
    EXPECT_THAT(host.log(), testing::Not(testing::HasSubstr("WARNING")));
}

TEST(ProfileWords, RefusesOnlyTheWordWithoutSounds) {
    Host host(true);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1) << host.log();
    EXPECT_EQ(host.facade().setProfileWords("one one   2|kay kay  \"K EY\""), 1) << host.log();
    host.facade().setKeepAttribute(true);  // This makes it read the words from the profile.
    EXPECT_STREQ(host.facade().getProfileWords(), "kay kay  \"K EY\"");
}

}  // namespace
}  // namespace ORV
