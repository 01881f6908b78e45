/*
 * Runs a dictation context on spoken sample phrases and compares the text that comes out. The
 * fixture builds a small pair model, wraps it in a machine and gives both to a new context;
 * activateAndHear then switches the context on, plays a phrase and returns the words. The tests
 * change word lists, grammars, the text around the cursor and speaker profiles between utterances.
 * A profile acts on the language model object that the context uses, so many tests keep a
 * reference to that model and look at its lm2 and lambda. The last tests write contexts to bytes
 * and read them back, also from old and damaged forms.
 */
#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/MessageOf.h"
#include "grammar/GrammarSet.h"
#include "grammar/Rule.h"
#include "grammar/RuleGrammar.h"
#include "lm/FsmHybrid.h"
#include "lm/LmBigramCache.h"
#include "lm/LmClassMap.h"
#include "lm/LmNgramBase.h"
#include "recognition/DbUserProfile.h"
#include "recognition/PropertyLm.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/SampleRecognizer.h"
#include "recognition/TinyRecognizer.h"
#include "training/LanguageModelBuilder.h"

namespace QEL {
namespace {

using sample::hear;
using sample::speech;

/// Makes a model that expects the pairs of words in these sentences. Any other pair is a hundred
/// times less probable.
Ref<LmNgram8Linear> makeModel(const std::vector<std::vector<std::string>>& sentences) {
    build::NgramTable table;
    // These take the numbers 0, 1 and 2. The code below relies on 0 for the start and 1 for the
    // end of a sentence, and the first new word gets 3.
    table.words = {"<s>", "</s>", "<UNK>"};
    table.ngrams.resize(2);
    const auto numberOf = [&](const std::string& word) {
        const auto found = std::find(table.words.begin(), table.words.end(), word);
        if (found == table.words.end()) table.words.push_back(word);
        // Searched again because push_back may have made the iterator `found` invalid.
        return static_cast<unsigned>(std::find(table.words.begin(), table.words.end(), word) -
                                     table.words.begin());
    };
    for (const std::vector<std::string>& sentence : sentences) {
        // For "four seven two" as the first sentence this gives the pairs 0-3, 3-4, 4-5 and, after
        // the loop, 5-1.
        unsigned before = 0;
        for (const std::string& word : sentence) {
            const unsigned next = numberOf(word);
            table.ngrams[1].push_back({{before, next}, -0.5f, 0});
            before = next;
        }
        table.ngrams[1].push_back({{before, 1}, -0.5f, 0});
    }
    // This has to come after the sentences, when all words have their numbers. The scores are
    // logarithms to base 10: a listed pair has -0.5, any other falls back to the -2.5 of its
    // second word, and the difference of 2 is the factor of a hundred.
    for (unsigned i = 0; i < table.words.size(); ++i) table.ngrams[0].push_back({{i}, -2.5f, 0});
    return build::makeLanguageModel(table);
}

/// Makes a dictionary of the model's words, with the pronunciations of another dictionary.
Ref<Dictionary> makeWords(const LanguageModel& lm, const Dictionary& source) {
    const Dict& dict = *source.getDict();
    const Ref<DictBase> words(new DictBase(lm.vocab.get(), dict.getInstMap().get()));
    for (unsigned int word = 0; word < lm.vocab->getSize(); ++word) {
        // Two numberings meet here: `word` counts in the model's vocabulary and `d` in the source
        // dictionary. A word that the source lacks is left out and has no sound until a test calls
        // addSound.
        const int d = dict.findEntry(lm.vocab->getWord(word));
        if (d != INDEXNULL) words->append(word, dict.getPron(d), ModelScore(0));
    }
    return new Dictionary("free", words.get(), source.getHmmMap().get(), nullptr,
                          Ref(new DictExt(words.get())).get());
}

// Holds one recognizer and the machine and context of the latest call of `use`. A test that needs
// an earlier machine or context must keep its own reference.
class DictationTest : public testing::Test {
protected:
    /// Makes a context with the machine that make(model) returns.
    template <class F>
    void use(const Ref<LanguageModel>& lm, F make) {
        const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
        config->lmWeight = 28;
        config->lmPenalty = 0;
        config->beamWidth = 200;
        config->wordBeamWidth = 160;
        config->heapBeamWidth = 100;
        config->heapTopN = config->topN = 100;
        config->fsmCacheSize = 50;
        // The former context is taken out first, so that it doesn't listen along with the new one.
        // With `context` set to null, the former one stays in the recognizer.
        if (context) recognizer->removeContext(context.get());
        // The machine is kept because some tests look at its initial state and exit symbol.
        machine = make(lm.get());
        context = new RecognizerContextDictation("free", makeWords(*lm, shippedWords()).get(),
                                                 nullptr, machine.get(), nullptr, nullptr,
                                                 config.get(), recognizer.get());
    }
    void use(const Ref<LanguageModel>& lm) {
        // This machine accepts embedded grammars, which FsmTrigram refuses.
        use(lm, [](LanguageModel* model) { return new FsmHybrid(model); });
    }

    const Dictionary& shippedWords() const {
        // Relies on the recognizer's first context being the one it came with, so a test must not
        // remove that one.
        return *checkedCast<Dictionary>(recognizer->getContexts()[0]->getDictionary().get());
    }
    std::string activateAndHear(const char* phrase) {
        // A test may have left the context active. Switching it off and on makes the utterance
        // begin with a fresh activation, which takes up changes made since the last one.
        context->setActive(false);
        context->setActive(true);
        const std::string text = hear(*recognizer, speech(phrase));
        // Left inactive because word lists can't be changed while the context is active. The
        // returned text has a space after each word, as in "nine ".
        context->setActive(false);
        return text;
    }
    // Only puts the word with its sound into the context's dictionary. Adding it to the speaker's
    // word list is a separate step, context->addWord.
    void addSound(const char* word, const char* pron) {
        const Ref<WordInfo> info(new WordInfo(word));
        info->setPronunciations({pron});
        EXPECT_TRUE(context->getDictionary()->addWord(info.get()));
    }
    Ref<GrammarSet> grammarsWith(const char* name, const Array<Ref<IRule>>& tokens) const {
        const Ref<GrammarSet> grammars(new GrammarSet);
        const Ref<IRuleGrammar> grammar = RuleGrammar::construct(name, grammars.get());
        // With the grammar name "g" this rule is "g.main", and a model refers to it by the word
        // "<g.main>". The tokens have to be said in this order, all of them.
        grammar->setRule("main", RuleSequence::construct(tokens).get(), true);
        grammar->setEnabled(true);
        return grammars;
    }

    const Ref<RecognizerSync> recognizer = sample::recognizer();
    Ref<FsmNgram> machine;
    Ref<RecognizerContextDictation> context;
};

TEST_F(DictationTest, takesDownWhatWasSaidAndKeepsItsTree) {
    use(makeModel({{"four", "seven", "two"}, {"nine"}, {"five", "one"}}));
    // Nothing is built for decoding before the context is first activated.
    EXPECT_FALSE(context->getDecoder());
    EXPECT_EQ(activateAndHear("four-seven-two"), "four seven two ");
    // Keeping this reference keeps the old tree alive, so a new tree can't get the same address
    // and pass for the old one further down.
    const Ref<TrellisTree> tree = context->getTrellisTree();
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    // The filler cost can change without a new tree, but the language model weight below can't.
    context->setFillerCost(3);
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    EXPECT_EQ(context->getTrellisTree(), tree);
    context->setLmWeight(20);
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    EXPECT_NE(context->getTrellisTree(), tree);
    // The tree is only a cache: it may be dropped at any time between utterances, and the next
    // activation builds it again.
    context->dropTransientObjects();
    EXPECT_FALSE(context->getTrellisTree());
    EXPECT_EQ(activateAndHear("four-seven-two"), "four seven two ");
}

TEST_F(DictationTest, followsTheWordLists) {
    // "/digit/" is a word of the pair model, and LmClassMap treats it as a class that words can be
    // added to.
    const Ref<LmNgram8Linear> lm = makeModel({{"four", "seven", "two"}, {"nine"}, {"/digit/"}});
    use(Ref<LanguageModel>(new LmClassMap(lm->vocab.get(), lm.get())));
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    context->removeWord("nine");
    // What is heard instead is left open, because the nearest remaining word is of no interest.
    EXPECT_NE(activateAndHear("nine"), "nine ");
    EXPECT_EQ(context->listRemovedWords(), Array<String>{String("nine")});
    EXPECT_EQ(messageOf([&] { context->getWordClass("nine"); }), "Word removed, not added.");

    // Add another word with the same sound to a class. A word with an unknown class must do no
    // harm.
    addSound("neun", "N AY N");
    EXPECT_TRUE(context->addWord("neun", "/digit/", 0));
    EXPECT_FALSE(context->addWord("zebra", "/animal/", 0));
    // "nine" is still removed, so "neun" is the one word left with this sound.
    EXPECT_EQ(activateAndHear("nine"), "neun ");
    EXPECT_STREQ(context->getWordClass("neun").utf8(), "/digit/");

    // When its removal is taken back, the word can be recognised again.
    context->resetWordlistChanges();
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    // The word list must be refused while the context listens, and the message tells the caller
    // why.
    context->setActive(true);
    EXPECT_EQ(messageOf([&] { context->removeWord("nine"); }),
              "Context active, cannot be modified.");
}

TEST_F(DictationTest, continuesTheTextBeforeTheCursorOnce) {
    // The words sound the same, so only the word before tells which one it is.
    use(makeModel({{"plan", "nine"}, {"herr", "neun"}}));
    addSound("plan", "P L AE N");
    // The shipped dictionary need not know "neun", so it gets both an entry in the word list and a
    // sound.
    context->addWord("neun");
    addSound("neun", "N AY N");
    // Sets the word before the cursor and then says the same sounds each time. After "plan" the
    // pair with "nine" has -0.5 and "neun" falls back to -2.5; after "herr" it is the other way
    // round.
    const auto hearAfter = [&](const char* word) {
        context->setTextualContext({String(word)}, {}, false);
        return activateAndHear("nine");
    };
    EXPECT_EQ(hearAfter("plan"), "nine ");
    EXPECT_EQ(hearAfter("herr"), "neun ");
    const unsigned long long start = machine->defaultInitial();
    // The utterance has used up the text set by hearAfter, so the machine is back at its default
    // state without a reset.
    EXPECT_EQ(machine->initial(), start) << "It serves one utterance.";
    context->setTextualContext({String("plan")}, {String("nine"), String("x")}, false);
    EXPECT_NE(machine->initial(), start);
    // Of the words after the cursor, the nearest one becomes the exit symbol.
    EXPECT_EQ(machine->getExitSymbol(), machine->getInputVocab()->getIndex("nine"));
    context->resetTextualContext();
    EXPECT_EQ(machine->initial(), start);
    // The String() at the end cuts "plan" off from the cursor. It still counts as said, but it
    // doesn't change the state that the next utterance starts from.
    context->setTextualContext({String("plan"), String()}, {}, false);
    EXPECT_EQ(machine->initial(), start) << "Only said lately.";
}

TEST_F(DictationTest, hearsGrammarsInsideTheText) {
    use(makeModel({{"four", "<g.main>"}, {"nine"}}));
    const auto token = [](const char* text) {
        return Ref<IRule>(RuleToken::construct(text).get());
    };
    // "zwei" has no pronunciation yet, so the rule can't be spoken to its end.
    const Ref<GrammarSet> grammars = grammarsWith("g", {token("seven"), token("zwei")});
    context->setEmbeddedGrammars(grammars.get(), 0, false);
    // The model knows "seven" only through the rule, so makeWords has not given it a sound.
    addSound("seven", "S EH V AH N");
    context->setGrammarRuleTransitionCost("g.main", 0.5f);
    EXPECT_NE(activateAndHear("four-seven-two"), "four seven two ");
    // The word without a sound is reported and doesn't make the activation fail.
    EXPECT_EQ(context->getProblemWords(), Array<String>{String("zwei")});

    // The grammar is edited and gets a new word. Outside of the grammar, this word must not be
    // recognised.
    const Ref<WordInfo> two(new WordInfo("two"));
    two->setPronunciations({"T UW"});
    // The grammar brings the sound of "two" along itself; the context's dictionary doesn't get it.
    checkedCast<RuleGrammar>(grammars->getGrammar("g").get())->addedWords = {Ref<IWord>(two.get())};
    grammars->getGrammar("g")->setRule(
        "main", RuleSequence::construct({token("seven"), token("two")}).get(), true);
    // At this cost the rule is practically closed. If "two" still turned up, it would have leaked
    // out of the grammar into the free text.
    context->setGrammarRuleTransitionCost("g.main", 1e4f);
    EXPECT_EQ(activateAndHear("four-seven-two").find("two"), std::string::npos);
    context->setGrammarRuleTransitionCost("g.main", 0.5f);
    // activateAndHear would switch the context off at the end, but the lock has to be checked
    // while it is on.
    context->setActive(true);
    EXPECT_TRUE(grammars->isLocked());
    EXPECT_EQ(hear(*recognizer, speech()), "four seven two ");
    const Ref<IRuleParse> parse = context->getRuleParse();
    ASSERT_TRUE(parse);
    const Ref<IRule> text = parse->getRule();
    const Array<Ref<IRule>> parts = checkedCast<RuleSequence>(text.get())->getRules();
    // One part for "four" and one for the rule, which covers "seven two" as a parse of its own.
    ASSERT_EQ(parts.size(), 2);
    EXPECT_STREQ(checkedCast<RuleParse>(parts[1].get())->getRuleName()->getRuleName().utf8(),
                 "g.main");
    // Index 0 is allowed even though there is no partial result, while 4 is out of range and
    // throws.
    EXPECT_FALSE(context->getPartialRuleParse(0));
    EXPECT_THROW(context->getPartialRuleParse(4), IllegalArgumentException);
    context->setActive(false);
    // The set is locked only while the context is active, so edits like the ones above have to be
    // made between activations.
    EXPECT_FALSE(grammars->isLocked());

    // A machine without grammars must refuse them.
    use(makeModel({{"nine"}}), [](LanguageModel* lm) { return new FsmTrigram(lm); });
    // Taking grammars away needs no support from the machine, so null is accepted.
    context->setEmbeddedGrammars(nullptr, 0, false);
    EXPECT_EQ(messageOf([&] { context->setEmbeddedGrammars(grammars.get(), 0, false); }),
              "Context doesn't support embedded grammar recognition.");
    EXPECT_EQ(messageOf([&] { context->setOuterGrammars(grammars.get()); }),
              "Context doesn't support outer grammar recognition.");
}

TEST_F(DictationTest, hearsTextInsideAGrammarWhenToldLater) {
    use(makeModel({{"four"}, {"seven", "two"}}),
        [](LanguageModel* lm) { return new FsmHybrid3o(lm); });
    const auto token = [](const char* text) {
        return Ref<IRule>(RuleToken::construct(text).get());
    };
    const Ref<GrammarSet> grammars = grammarsWith("g", {token("four"), token("TEXT")});
    context->setOuterGrammars(grammars.get());
    // Until the transition is set, TEXT is a plain token of the grammar and doesn't lead into the
    // language model.
    EXPECT_NE(activateAndHear("four-seven-two"), "four seven two ");
    context->setGrammarToLmTransition("TEXT", {}, String());
    // Now "four" comes from the grammar, and "seven two" from the pair in the model. The outer
    // grammars need not be set again for this.
    EXPECT_EQ(activateAndHear("four-seven-two"), "four seven two ");
}

TEST_F(DictationTest, leavesOutWordsWhoseDerivedSoundsItLacks) {
    class ForeignBuilder : public PronBuilder {
    public:
        // Gives a sound that the dictionary doesn't have, whatever the word.
        Array<String> getPron(const IWord*) override { return {String("foreign")}; }
        void write(ObjectOutputStream*) const override {}
    };
    use(makeModel({{"nine"}, {"<g.main>"}}));
    checkedCast<Dictionary>(context->getDictionary().get())
        ->setPronBuilder(Ref(new ForeignBuilder).get());
    const Ref<GrammarSet> grammars =
        grammarsWith("g", {Ref<IRule>(RuleToken::construct("zwei").get())});
    // "zwei" has no entry, so its sound is asked of the builder and turns out to be unusable. The
    // word is then reported, and the rest of the context must keep working.
    context->setEmbeddedGrammars(grammars.get(), 0, false);
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    EXPECT_EQ(context->getProblemWords(), Array<String>{String("zwei")});
}

TEST_F(DictationTest, speaksEachSpeakersLanguage) {
    const Ref<LmNgram8Linear> lm = makeModel({{"nine"}, {"neun"}, {"four", "seven", "two"}});
    // The slot is empty and lambda is 1, the state that must come back whenever a speaker without
    // a model takes over.
    const Ref<LmInterpol> mix(new LmInterpol(lm.get(), nullptr, 1, false));
    use(Ref<LanguageModel>(new LmBigramCache(mix.get(), 100, 0.5f, 0.1f, 0)));
    context->setInterpolWeightPriorCount(10);
    context->addWord("neun");
    addSound("neun", "N AY N");

    const Ref<DbUserProfile> group(new DbUserProfile("group", true));
    const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
    data->setLm(makeModel({{"neun"}}).get());
    // lambda is the share of the first model, so the group's model counts for 0.9. The base model
    // rates "nine" and "neun" alike, and this share decides for "neun".
    data->interpolationWeight = 0.1f;
    group->setProperty(data.get());
    const Ref<DbUserProfile> german(new DbUserProfile("german", false));
    german->setParentProfile(group.get());
    const Ref<DbUserProfile> english(new DbUserProfile("english", false));
    // The second round covers the change back from the speaker without a model to the one with it.
    for (int round = 0; round < 2; ++round) {
        recognizer->setProfile(german.get());
        EXPECT_TRUE(mix->lm2);
        EXPECT_EQ(activateAndHear("nine"), "neun ");
        // This speaker has neither a group nor a property, so everything that the last one brought
        // must go.
        recognizer->setProfile(english.get());
        EXPECT_FALSE(mix->lm2);
        EXPECT_EQ(mix->lambda, 1.0f);
    }

    // What was said lately is stored in the speaker's own record.
    recognizer->setProfile(german.get());
    context->setTextualContext({String("four"), String("seven"), String()}, {}, false);
    // Fetched only now, because the words said lately are in the profile that the recognizer
    // returns.
    const Ref<DbUserProfile> learnt = recognizer->getProfile();
    const Ref<Property> own = learnt->getProperty("lmSpeakerData");
    EXPECT_EQ(checkedCast<PropertyLm>(own.get())->cacheData,
              (Array<String>{String("four"), String("seven")}));
    // The model in use comes from the group, so no weight is recorded as the speaker's own.
    EXPECT_FALSE(learnt->hasOwnProperty("lmSpeakerDataInterpolWeight.free")) << "the group's";
    // The words went into a separate record of the speaker. In the group's property they would
    // reach its other members too.
    EXPECT_TRUE(data->cacheData.empty());
}

TEST_F(DictationTest, speakersKeepTheirWordsWhileItListens) {
    use(makeModel({{"nine"}}));
    const auto speaker = [](const char* name) {
        const Ref<DbUserProfile> profile(new DbUserProfile(name, false));
        const Ref<WordActivation> words(new WordActivation);
        words->addWord(name, "", 0);
        // Word lists are stored under the name of the context, which is "free" in this fixture.
        profile->setWordActivation("free", words.get());
        return profile;
    };
    recognizer->setProfile(speaker("ann").get());
    context->setActive(true);
    // The speaker changes while the context is active. The new list must hold his words alone,
    // with none left over from Ann.
    recognizer->setProfile(speaker("bob").get());
    const auto addedWords = [&] {
        return recognizer->getProfile()->getWordActivation("free")->getAddedWords();
    };
    EXPECT_EQ(addedWords(), Array<String>{String("bob")});
    context->setActive(false);

    // Added through the context, not through the profile, so it has to be saved for Bob when Eve
    // takes his place.
    context->addWord("bob's");
    recognizer->setProfile(speaker("eve").get());
    EXPECT_EQ(addedWords(), Array<String>{String("eve")});
    // This is a new record that lists just "bob", so "bob's" has to come from what was kept of the
    // earlier profile with the same name.
    recognizer->setProfile(speaker("bob").get());
    EXPECT_EQ(addedWords(), (Array<String>{String("bob"), String("bob's")}));
}

TEST_F(DictationTest, leavesWordsOfGrammarsToThemAfterASpeakerHasAddedThem) {
    use(makeModel({{"four", "seven", "two"}}));
    const Ref<IRule> nine(RuleToken::construct("nine").get());
    // The rule wants the word twice, so a single "nine" can't come from the grammar.
    const Ref<GrammarSet> grammars = grammarsWith("g", {nine, nine});
    context->setEmbeddedGrammars(grammars.get(), 0, false);
    // The sound alone doesn't open the word to free text, as long as it is there for the grammar's
    // sake.
    addSound("nine", "N AY N");
    EXPECT_NE(activateAndHear("nine"), "nine ");
    context->addWord("nine");
    EXPECT_EQ(activateAndHear("nine"), "nine ");
    // Takes back the addition, after which the word belongs to the grammar alone again.
    context->resetWordlistChanges();
    EXPECT_NE(activateAndHear("nine"), "nine ");
}

TEST_F(DictationTest, hasItsOwnSecondModelAgainAfterASpeakersModel) {
    const Ref<LmNgram8Linear> lm = makeModel({{"four"}, {"seven"}, {"two"}});
    const Ref<LmNgram8Linear> second = makeModel({{"four", "seven", "two"}});
    const Ref<LmInterpol> mix(new LmInterpol(lm.get(), second.get(), 0.5f, false));
    use(Ref<LanguageModel>(mix.get()));
    // Makes a new profile each time. With a null model the property is there, but brings nothing
    // for the slot.
    const auto setProfile = [&](const Ref<LanguageModel>& model) {
        const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
        data->setLm(model.get());
        data->interpolationWeight = 0.25f;
        const Ref<DbUserProfile> profile(new DbUserProfile("ann", false));
        profile->setProperty(data.get());
        recognizer->setProfile(profile.get());
    };
    const Ref<LmNgram8Linear> hers = makeModel({{"four"}});
    // The first round starts from the context's own model. In the second, that model and its 0.5
    // have to come back after hers has been in the slot.
    for (int round = 0; round < 2; ++round) {
        setProfile(nullptr);
        EXPECT_EQ(mix->lm2.get(), second.get());
        EXPECT_EQ(mix->lambda, 0.5f);
        setProfile(hers);
        EXPECT_EQ(mix->lm2.get(), hers.get());
        EXPECT_EQ(mix->lambda, 0.25f);
    }
}

TEST_F(DictationTest, sharesItsModelWithAnotherWhoeverSpeaks) {
    const Ref<LmNgram8Linear> lm = makeModel({{"nine"}, {"neun"}});
    const Ref<LmNgram8Linear> second = makeModel({{"nine"}});
    // With a share of 0.1 for the first model, the second one decides. It knows "nine" and not
    // "neun", so "nine" wins until a speaker's model takes its place.
    const Ref<LmInterpol> mix(new LmInterpol(lm.get(), second.get(), 0.1f, false));
    Array<Ref<RecognizerContextDictation>> contexts;
    for (int i = 0; i < 2; ++i) {
        context = nullptr;  // Otherwise `use` would remove the first context.
        use(Ref<LanguageModel>(mix.get()));
        // Each context has a dictionary and word list of its own, so both need the word, though
        // they share the model.
        context->addWord("neun");
        addSound("neun", "N AY N");
        contexts.pushBack(context);
    }
    const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
    data->setLm(makeModel({{"neun"}}).get());
    data->interpolationWeight = 0.1f;
    const Ref<DbUserProfile> german(new DbUserProfile("german", false));
    german->setProperty(data.get());
    const Ref<DbUserProfile> english(new DbUserProfile("english", false));
    // The last speaker repeats the first, to show that nothing of the one between stays behind in
    // either context.
    for (const Ref<DbUserProfile>& speaker : {english, german, english}) {
        recognizer->setProfile(speaker.get());
        for (int i = 0; i < contexts.size(); ++i) {
            // activateAndHear works on the member, so each context is put there in turn.
            context = contexts[i];
            EXPECT_EQ(activateAndHear("nine"), speaker == german ? "neun " : "nine ") << i;
        }
    }
}

TEST_F(DictationTest, isStoredWithoutTheLanguageOfASpeaker) {
    const auto storedForm = [this] {
        return written([this](ObjectOutputStream* out) { context->saveObject(out); });
    };
    const Ref<LmNgram8Linear> lm = makeModel({{"four"}, {"seven"}, {"two"}});
    const Ref<LmNgram8Linear> second = makeModel({{"four", "seven", "two"}});
    const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
    const Ref<LmNgram8Linear> hers = makeModel({{"four"}});
    data->setLm(hers.get());
    data->interpolationWeight = 0.25f;
    const Ref<DbUserProfile> ann(new DbUserProfile("ann", false));
    ann->setProperty(data.get());
    const Ref<DbUserProfile> bob(new DbUserProfile("bob", false));
    // Once with a second model of the context's own, and once with an empty slot.
    for (const Ref<LmNgram8Linear>& own : {second, Ref<LmNgram8Linear>()}) {
        const Ref<LmInterpol> mix(new LmInterpol(lm.get(), own.get(), 0.5f, false));
        // Word 3 is "four". It gets a weight of its own, so that the stored form holds more than
        // the default one.
        mix->wordLambdas[3] = 0.75f;
        // Otherwise Ann would still be the speaker from the round before, and her model would go
        // into the new context at once.
        recognizer->revertUserProfile();
        use(Ref<LanguageModel>(mix.get()));
        context->setInterpolWeightPriorCount(10);
        // Taken before any speaker is set; every later form must equal it byte for byte.
        const std::string plain = storedForm();
        for (const Ref<DbUserProfile>& speaker : {bob, ann}) {
            recognizer->setProfile(speaker.get());
            // Null for Bob when the context has no second model. Ann always brings hers.
            const Ref<LanguageModel> model = mix->lm2;
            // This is what the speaker would have taught.
            if (model) mix->setDefaultLambda(0.375f);
            const float weight = mix->lambda;
            // The speaker's model and the changed weight must stay out of the bytes, and the two
            // checks below make sure that both are still in place after writing.
            EXPECT_TRUE(storedForm() == plain) << speaker->getKey().utf8();
            EXPECT_EQ(mix->lm2, model);
            EXPECT_EQ(mix->lambda, weight);
        }
        EXPECT_EQ(mix->lm2.get(), hers.get());
        // While her model is in the slot, word 3 has no weight of its own: the 0.75 was meant for
        // the context's model.
        EXPECT_EQ(mix->wordLambdas[3], LmInterpol::kNoLambda);
    }
}

TEST_F(DictationTest, servesSpeakersWhoHaveSaidWordsThatItsModelLacks) {
    const Ref<Vocab> words = VocabBase::construct(true);
    for (const char* word : {"<s>", "</s>", "four", "two"}) words->put(word);
    const Ref<LmNgram32> lm(new LmNgram32(words.get()));
    use(Ref<LanguageModel>(new LmBigramCache(lm.get(), 100, 0.5f, 0.1f, 0)));
    const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
    // "zebra" is not in the model's vocabulary, and "four" comes twice.
    for (const char* word : {"four", "zebra", "four", "two"}) data->cacheData.pushBack(word);
    const Ref<DbUserProfile> ann(new DbUserProfile("ann", false));
    ann->setProperty(data.get());
    recognizer->setProfile(ann.get());
    // Setting the profile has passed the words through the model's cache. What comes back lacks
    // the unknown word and has the repeated one once.
    const Ref<Property> kept = recognizer->getProfile()->getProperty("lmSpeakerData");
    EXPECT_EQ(checkedCast<PropertyLm>(kept.get())->cacheData,
              (Array<String>{String("four"), String("two")}));
}

TEST_F(DictationTest, speakersFollowTheModelOfTheirGroup) {
    const Ref<LmNgram8Linear> lm = makeModel({{"nine"}, {"four", "seven", "two"}});
    const Ref<LmInterpol> mix(new LmInterpol(lm.get(), nullptr, 1, false));
    use(Ref<LanguageModel>(new LmBigramCache(mix.get(), 100, 0.5f, 0.1f, 0)));
    context->setInterpolWeightPriorCount(1);
    // The speaker had her profile before her group had a language model.
    recognizer->setProfile(Ref(new DbUserProfile("ann", false)).get());
    Ref<DbUserProfile> ann = recognizer->getProfile();
    // The first version brings a model to a group that had none, the second replaces it with a
    // newer one and another weight.
    for (int version = 0; version < 2; ++version) {
        const Ref<PropertyLm> data(new PropertyLm("lmSpeakerData"));
        const float weight = version == 0 ? 0.5f : 0.25f;
        data->interpolationWeight = weight;
        const Ref<LmNgram8Linear> newest = makeModel({{"nine"}});
        data->setLm(newest.get());
        const Ref<DbUserProfile> group(new DbUserProfile("group", true));
        group->setProperty(data.get());
        // A new group object takes the place of the old one, while the speaker's profile goes on
        // with all that it has collected.
        ann->setParentProfile(group.get());
        recognizer->setProfile(ann.get());
        EXPECT_EQ(mix->lm2.get(), newest.get()) << version;
        EXPECT_EQ(mix->lambda, weight) << version;
        // This gives the speaker a record of her own. In the second round it already exists, and
        // it must not hide the newer model of her group.
        context->setTextualContext({String("four"), String("seven"), String()}, {}, false);
        // The recognizer's profile carries the new record, so it is the one to go on with.
        ann = recognizer->getProfile();
        EXPECT_TRUE(ann->hasOwnProperty("lmSpeakerData"));
    }
}

TEST_F(DictationTest, learnsHowMuchTheSpeakersOwnModelCounts) {
    const Ref<LmNgram8Linear> lm = makeModel({{"four"}, {"seven"}, {"two"}});
    const Ref<LmInterpol> mix(
        new LmInterpol(lm.get(), makeModel({{"four", "seven", "two"}}).get(), 0.5f, false));
    use(Ref<LanguageModel>(mix.get()));
    EXPECT_EQ(activateAndHear("four-seven-two"), "four seven two ");
    // Without a prior count nothing is learnt, even from an utterance that fits the second model
    // better.
    EXPECT_EQ(mix->lambda, 0.5f);
    context->setInterpolWeightPriorCount(1);
    const Ref<DbUserProfile> ann(new DbUserProfile("ann", false));
    recognizer->setProfile(ann.get());
    EXPECT_EQ(activateAndHear("four-seven-two"), "four seven two ");
    const float learnt = mix->lambda;
    // The second model expects the pairs "four seven" and "seven two" with -0.5, where the first
    // falls back to -2.5. So the share of the first model must go down.
    EXPECT_LT(learnt, 0.5f);

    // The next speaker begins without what the last one has taught.
    const Ref<DbUserProfile> stored = recognizer->getProfile();
    recognizer->setProfile(Ref(new DbUserProfile("bob", false)).get());
    EXPECT_EQ(mix->lambda, 0.5f);
    recognizer->setProfile(stored.get());
    // The very same number must come back, so storing it in the profile may not round it or learn
    // from it again.
    EXPECT_EQ(mix->lambda, learnt);
}

// --- Stored form

Ref<RecognizerContextDictation> tinyDictation(const Ref<RecognizerSync>& recognizer) {
    const auto words = recognizer->getContexts()[0]->getDictionary();
    // Gives the pairs 0-3, 3-3 and 3-1, so "go" may be said once or many times.
    const Ref<LmNgram8Linear> lm = makeModel({{"go", "go"}});
    return new RecognizerContextDictation(
        "free", makeWords(*lm, *checkedCast<Dictionary>(words.get())).get(), nullptr,
        Ref(new FsmHybrid(lm.get())).get(), nullptr, nullptr,
        Ref(new RecognizerContextConfig).get(), recognizer.get());
}

TEST(StoredDictation, comesBackWithItsModelAndWords) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<RecognizerContextDictation> context = tinyDictation(recognizer);
    // Three settings are changed from those of a new context, to have something to find in the
    // stored form.
    context->removeWord("go");
    context->alwaysUseInitialStateWithTextualContext(true);
    context->setInterpolWeightPriorCount(7);
    const auto storedForm = [](const RecognizerContextDictation& c) {
        return written([&](ObjectOutputStream* out) { c.saveObject(out); });
    };
    const std::string bytes = storedForm(*context);
    const Ref<IRecognizerContextDictation> back =
        RecognizerContextDictation::loadObject(streamOver(bytes).get(), recognizer.get(), nullptr);
    EXPECT_EQ(back->listRemovedWords(), Array<String>{String("go")});
    const auto& c = *checkedCast<RecognizerContextDictation>(back.get());
    // Both roles were held by one machine, and reading must not make two of it.
    EXPECT_EQ(c.getLm().get(), c.getLm().getLookahead());
    // The model and the dictionary must share one vocabulary object, or their word numbers could
    // drift apart.
    EXPECT_EQ(c.getLm().get()->getInputVocab(),
              checkedCast<Dictionary>(back->getDictionary().get())->getVocab());
    // Compares the last 60 bytes only, so this line says nothing about what comes before them.
    EXPECT_EQ(storedForm(c).substr(storedForm(c).size() - 60), bytes.substr(bytes.size() - 60));
    // The context must also be fit for use after reading, not just look the same.
    back->setActive(true);
}

TEST(StoredDictation, readsOldVersions) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<RecognizerContextDictation> context = tinyDictation(recognizer);
    const Ref<FsmNgram> machine = context->getLm().get();
    for (int version = 2; version <= 10; ++version) {
        for (int order = 3; order <= 5; ++order) {
            // Writes the form by hand as each version had it. The order of these calls is the
            // format, so a change here means testing another form.
            const std::string bytes = written([&](ObjectOutputStream* out) {
                // The qualified call writes the part of the base class alone, without the
                // dictation data that saveObject would add in today's form.
                context->RecognizerContext::write(out, true);
                out->write(version);
                out->write(order);
                out->write(0);
                for (int i = 0; i < 2; ++i) {
                    // Before version 7 the stream holds the bare language model, and the reader
                    // has to make the machine from it. Later versions hold the machine itself.
                    if (version < 7) {
                        out->writeReference(machine->getLm(), false);
                    } else {
                        out->writeReference(machine);
                    }
                }
                out->writeReference(Ref(new WordActivation));
                out->write(20.0f);
                if (version >= 4) out->writeReference(Ref<TokenMapper>());
                // Only versions 6 and 7 have a grammar set at this place. Writing it for another
                // version would shift all that follows.
                if (version == 6 || version == 7) out->writeReference(Ref(new GrammarSet));
                if (version >= 9) out->write(true);
            });
            const auto back = [&] {
                return Ref(
                    new RecognizerContextDictation(streamOver(bytes).get(), recognizer.get()));
            };
            // Versions 3 to 9 can be read, so the loop takes in one version on either side of
            // them.
            if (version < 3 || version > 9) {
                EXPECT_THROW(back(), IOException) << version;
            } else if (version < 7 && order == 5) {
                // Here the order decides which machine is made, and there is none for 5. From
                // version 7 on the machine is in the stream, so 5 does no harm.
                EXPECT_THROW(back(), IllegalArgumentException) << version;
            } else {
                // In version 6 the grammars are kept for order 3 only: with order 4 the set is in
                // the stream, but the context has none afterwards. Version 7 keeps them for each
                // order.
                EXPECT_EQ(static_cast<bool>(back()->getEmbeddedGrammars()),
                          version == 7 || (version == 6 && order == 3))
                    << version << " " << order;
            }
        }
    }
}

TEST(StoredDictation, damagedFormsGiveAnExceptionOrASoundContext) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<RecognizerContextDictation> context = tinyDictation(recognizer);
    const std::string bytes = written([&](ObjectOutputStream* out) { context->saveObject(out); });
    forEachDamage(bytes, [&](const std::string& damaged) {
        const Ref<IRecognizerContext> back =
            RecognizerContextFactory::loadObject(streamOver(damaged).get(), recognizer.get());
        // Reading may also end without a context, and then there is nothing to try out.
        if (!back) return;
        // Activating and decoding may refuse the damaged data with an Exception. Any other outcome
        // than that or normal work is a failure.
        try {
            back->setActive(true);
            recognizer->decode(-1, false);
        } catch (const Exception&) {
        }
        // Reached after an Exception too, since the catch is inside. All damaged forms use the
        // same recognizer, and a context left in it would take part in the next decoding.
        recognizer->removeContext(back.get());
    });
}

}  // namespace
}  // namespace QEL
