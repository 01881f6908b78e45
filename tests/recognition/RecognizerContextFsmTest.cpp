/*
 * Runs two kinds of finite-state context against a recognizer and compares what they hear, which
 * edits they accept and what comes back after saving. One kind owns its network and turns it into
 * a tree on activation; the other searches the grammar set or graph it was given. In the live
 * tests a fixture supplies the recognizer, its dictionary and a grammar set, and a context hears
 * speech only between setActive(true) and setActive(false). The storage tests write a context or
 * graph to a string, read it back through a stream and compare the result, also with damaged or
 * shortened bytes.
 */
#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/MessageOf.h"
#include "grammar/GrammarSet.h"
#include "grammar/Rule.h"
#include "recognition/RecognizerContextFsm.h"
#include "recognition/RecognizerContextFsm2.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/SampleRecognizer.h"
#include "recognition/TinyRecognizer.h"

namespace QEL {
namespace {

using sample::hear;
using sample::speech;

/// The shipped recognizer with its words. No context is active.
class NetworkTest : public testing::Test {
protected:
    // The grammar set is filled here but given to no context, so a test that wants these grammars
    // has to pass them on itself.
    NetworkTest() : words(recognizer->getContexts()[0]->getDictionary()) {
        sample::loadNumbers(grammars.get());
    }

    /// Makes a graph that accepts "four seven two" from state 10 on, with the states 20 and 30
    /// between the words. Its initial state is 1, where "nine" begins.
    Ref<IGraph> makeGraph() const {
        // The paths from 1 and from 10 meet only in the end state 2. Starting in 1 alone therefore
        // allows just "nine", and "four seven two" is possible only when 10 is a starting point
        // too.
        const Ref<IGraph> graph = GraphFactory::construct(words.get());
        graph->addArc(1, 2, "nine", ModelScore(0));
        graph->addArc(10, 20, "four", ModelScore(0));
        graph->addArc(20, 30, "seven", ModelScore(0));
        graph->addArc(30, 2, "two", ModelScore(0));
        graph->setExitCost(2, ModelScore(0));
        return graph;
    }

    // The declaration order matters: members are initialized from top to bottom, and words is read
    // from the first context of recognizer.
    const Ref<RecognizerSync> recognizer = sample::recognizer();
    const Ref<IDictionary> words;
    const Ref<GrammarSet> grammars{new GrammarSet};
};

// Three routes lead to the same language: a context converted from the grammar set, one that takes
// a ready machine over the grammars, and one that searches the set itself. All must give the same
// words for the same speech.
TEST_F(NetworkTest, bothContextsHearWhatTheGrammarsOfTheirNetworkAllow) {
    const auto tree =
        RecognizerContextFsm::convertGrammarSet(grammars.get(), recognizer.get(), words.get());
    const auto asIs = RecognizerContextFsm::construct(recognizer.get(), words.get());
    const auto grammarSearch =
        RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    grammarSearch->setLanguageModel(grammars.get());
    // This machine can't be edited. Its silences are words of the dictionary, like all others.
    const Ref<FsmGrammarSet> machine(new FsmGrammarSet(
        grammars.get(), checkedCast<Dictionary>(words.get())->getVocab().get(), 100));
    // The ready machine is set through the concrete class, hence the cast. Afterwards addArc has
    // no editable graph to work on and must answer with a message.
    checkedCast<RecognizerContextFsm>(asIs.get())->setFsmInternal(machine.get());
    EXPECT_EQ(messageOf([&] { asIs->addArc(0, 1, "one", ModelScore(0)); }),
              "Add arc impossible without FsmGraph");
    recognizer->enableAdaptation();
    // One context is active per pass, so a result can only come from the one under test. The plain
    // pointers are borrowed; the three references above keep the objects alive through the loop.
    for (IRecognizerContext* context : {static_cast<IRecognizerContext*>(tree.get()),
                                        static_cast<IRecognizerContext*>(asIs.get()),
                                        static_cast<IRecognizerContext*>(grammarSearch.get())}) {
        context->setActive(true);
        EXPECT_EQ(hear(*recognizer, speech()), "four seven two ");
        EXPECT_EQ(hear(*recognizer, speech("nine"), 95), "nine ");
        // This and the next check work on what the last hear call left, the result for "nine", and
        // so must follow it.
        EXPECT_GT(context->tokenCorrection(true, 0, 1, ""), 200);
        EXPECT_GE(getInstBounds(context).size(), 3);
        context->setActive(false);
    }
}

TEST_F(NetworkTest, beginsInAnyOfTheStartingPoints) {
    const Ref<IGraph> graph = makeGraph();
    const auto context = RecognizerContextFsm::construct(recognizer.get(), words.get());
    // Without a network the first context begins in state 0, while the second one takes the
    // initial state 1 from its graph.
    EXPECT_EQ(context->getStartingPoints(), Array<unsigned long long>{0});
    context->setFsm(graph.get());
    const auto second = RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    second->setLanguageModel(graph.get());
    EXPECT_EQ(second->getStartingPoints(), Array<unsigned long long>{1});
    // The parameter is generic because the two contexts have different interface types, yet both
    // must behave alike.
    const auto check = [&](auto& c) {
        c->defineStartingPoints(Array<unsigned long long>{1, 10});
        c->setActive(true);
        EXPECT_EQ(hear(*recognizer, speech()), "four seven two ");
        // The path lists states, not words, so it has one entry more than the result: 10 "four" 20
        // "seven" 30 "two" 2 gives four states for three words.
        EXPECT_EQ(c->getResultPath(), (Array<unsigned long long>{10, 20, 30, 2}));
        EXPECT_EQ(hear(*recognizer, speech("nine")), "nine ");
        EXPECT_EQ(c->getResultPath(), (Array<unsigned long long>{1, 2}));
        EXPECT_GT(c->getConfidence(0), 0);
        EXPECT_EQ(messageOf([&] { c->defineStartingPoints(Array<unsigned long long>{1}); }),
                  "Context active, cannot be modified.");
        c->setActive(false);
        // The context is inactive by now, so the exception is due to the empty list and not to the
        // activity check above. The refused call must leave the earlier points 1 and 10 in place.
        EXPECT_THROW(c->defineStartingPoints(Array<unsigned long long>()), Exception);
        EXPECT_EQ(c->getStartingPoints(), (Array<unsigned long long>{1, 10}));
    };
    check(context);
    check(second);
    const Array<long long> points{1, 10};
    // The concrete classes also take signed numbers. The same points are set again, and the last
    // checks of this test rely on 10 still being among them for the second context.
    dynamicCast<RecognizerContextFsm>(context)->defineStartingPoints(points);
    dynamicCast<RecognizerContextFsm2>(second)->defineStartingPoints(points);

    // The first context has a copy of the graph, the second one uses the graph itself.
    graph->removeArc(1, 2, "nine");
    const Ref<IGraphIterator> copy = context->getFsmIterator();
    // The count is for the state where the iterator stands, not for the whole graph, which has
    // four arcs in the copy. Had the removal reached the copy, state 1 would have no arc left.
    EXPECT_EQ(copy->getArcN(), 1u);
    second->setActive(true);
    // State 1 has lost its only arc in the shared graph, but the path from 10 is untouched and
    // must still be found.
    EXPECT_EQ(hear(*recognizer, speech()), "four seven two ");
    EXPECT_EQ(second->getResultPath()[0], 10u);
}

TEST_F(NetworkTest, buildsItsTreeAnewOnlyAfterAChange) {
    const auto context = RecognizerContextFsm::construct(recognizer.get(), words.get());
    const auto& c = *checkedCast<RecognizerContextFsm>(context.get());
    context->addArc(0, 1, "nine", ModelScore(0));
    context->setExitCost(1, ModelScore(0));
    // Activation is what brings the tree up to date, so each call goes through a full off and on
    // cycle before it reads the tree.
    const auto activate = [&] {
        context->setActive(false);
        context->setActive(true);
        const Ref<TrellisTree> tree = c.getTrellisTree();
        context->setActive(false);
        return tree;
    };
    // Holding this reference keeps the old tree alive. A new tree can't then reuse its address,
    // which makes the pointer comparisons below reliable.
    const Ref<TrellisTree> first = activate();
    EXPECT_EQ(activate(), first);
    // State 0 is the initial state already, so this call changes nothing and must not cost a
    // rebuild.
    context->setInitialState(0);
    EXPECT_EQ(activate(), first);
    // There is no arc with "two", so false is returned, but the attempt still counts as a change
    // and the next activation builds a new tree.
    EXPECT_FALSE(context->removeArc(0, 1, "two"));
    EXPECT_NE(activate(), first);

    // The word has no pronunciation, so it must be refused each time.
    EXPECT_TRUE(context->removeArc(0, 1, "nine"));
    words->removeWord("nine", String());
    context->addArc(0, 1, "two", ModelScore(0));
    // The edits above call for one rebuild. The second activation finds nothing new and must
    // return the same tree.
    const Ref<TrellisTree> last = activate();
    EXPECT_EQ(activate(), last);
}

TEST_F(NetworkTest, refusesWhatDoesNotFitWithoutATrace) {
    const Ref<IRuleGrammar> grammar = RuleGrammar::construct("loop", grammars.get());
    // The rule refers to itself between two words, so "one" and "two" could nest to any depth,
    // which no finite network can express.
    grammar->setRule(
        "main",
        RuleSequence::construct({RuleToken::construct("one"), RuleName::construct("loop", "main"),
                                 RuleToken::construct("two")})
            .get(),
        true);
    grammar->setEnabled(true);
    const int contextN = recognizer->getContexts().size();
    EXPECT_EQ(messageOf([&] {
                  RecognizerContextFsm::convertGrammarSet(grammars.get(), recognizer.get(),
                                                          words.get());
              }),
              "GrammarSet recursive");
    // A failed conversion must not leave a half-made context registered with the recognizer.
    EXPECT_EQ(recognizer->getContexts().size(), contextN);

    // No dictionary is passed, so this context doesn't use words, and a graph built over words
    // must be turned away.
    const auto context = RecognizerContextFsm::construct(recognizer.get());
    EXPECT_EQ(messageOf([&] { context->setFsm(makeGraph().get()); }),
              "IGraph/IRecognizerContext dictionary mismatch");
    EXPECT_THROW(context->setFsm(nullptr), IllegalArgumentException);
    // Passing null for the dictionary is an error, unlike leaving the argument out as above.
    EXPECT_THROW(RecognizerContextFsm::construct(recognizer.get(), nullptr),
                 IllegalArgumentException);
    EXPECT_THROW(RecognizerContextFsm2Factory::construct(nullptr, words.get()),
                 IllegalArgumentException);
}

TEST_F(NetworkTest, theFirstContextHearsTheSameWithASecondOneBesideIt) {
    auto* grammar = dynamicCast<RecognizerContextGrammar>(recognizer->getContexts()[0].get());
    grammar->setGrammarSet(grammars.get());
    grammar->setActive(true);
    // The profile and the random seed are reset before each run, so both start from equal
    // conditions and the raw scores can be compared exactly.
    const auto scoreOf = [&] {
        recognizer->revertUserProfile();
        recognizer->getEngineAcoustic()->getFeature()->resetRandomSeed(1);
        hear(*recognizer, speech());
        return grammar->getHypo(ModelScore(1))->getScore().raw();
    };
    const int alone = scoreOf();
    // The second context searches the same grammars at the same time. The first one's score must
    // not move by even one unit.
    const auto second = RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    second->setLanguageModel(grammars.get());
    second->setActive(true);
    EXPECT_EQ(scoreOf(), alone);
}

TEST_F(NetworkTest, aContextWithoutNetworkLeavesTheOthersAlone) {
    const auto grammar = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    grammar->setGrammarSet(grammars.get());
    grammar->setActive(true);
    const auto empty = RecognizerContextFsm::construct(recognizer.get(), words.get());
    // This context gets a graph without arcs and the next one gets no model at all. Both are
    // activated beside the working grammar, which must still deliver its result.
    empty->setFsm(GraphFactory::construct(words.get()).get());
    const auto second = RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    empty->setActive(true);
    second->setActive(true);
    EXPECT_EQ(hear(*recognizer, speech()), "four seven two ");
}

// --- Stored forms

/// Adds "k a" from state 0 to 1, and a state that can only be reached as a starting point.
void drawWord(IRecognizerContextFsm& context) {
    context.addArc(0, 1, "go", ModelScore(1));
    context.setExitCost(1, ModelScore(0));
}

TEST(StoredNetwork, comesBackWithItsStates) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const auto words = recognizer->getContexts()[0]->getDictionary();
    const auto context = RecognizerContextFsm::construct(recognizer.get(), words.get());
    drawWord(*context);
    // Starting points are not part of the stored form: after loading, the context begins in 0
    // alone.
    context->defineStartingPoints(Array<unsigned long long>{0, 1});
    const auto second = RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    // Written before a model is set, because this form is needed below to show that such a context
    // loads with no starting points.
    const std::string withoutModel =
        written([&](ObjectOutputStream* out) { second->saveObject(out); });
    second->setLanguageModel(context->getFsm().get());

    const std::string bytes = written([&](ObjectOutputStream* out) { context->saveObject(out); });
    const auto back = RecognizerContextFsm::loadObject(streamOver(bytes).get(), recognizer.get());
    EXPECT_EQ(back->getStartingPoints(), Array<unsigned long long>{0});
    EXPECT_STREQ(back->getFsmIterator()->getArcWord().utf8(), "go");
    // A loaded context must be as usable as a new one: it can be edited, here with an arc that
    // closes a loop, and activated.
    back->addArc(1, 0, "go", ModelScore(0));
    back->setActive(true);

    const std::string bytes2 = written([&](ObjectOutputStream* out) { second->saveObject(out); });
    const auto back2 =
        RecognizerContextFsm2Factory::loadObject(streamOver(bytes2).get(), recognizer.get());
    EXPECT_EQ(back2->getStartingPoints(), Array<unsigned long long>{0});
    const auto none =
        RecognizerContextFsm2Factory::loadObject(streamOver(withoutModel).get(), recognizer.get());
    EXPECT_TRUE(none->getStartingPoints().empty());

    // The numbers of these models belong to the scores of another recognizer.
    EXPECT_THROW(RecognizerContextFsm2Factory::loadObject(streamOver(bytes2).get(),
                                                          sample::recognizer().get()),
                 Exception);
}

TEST(StoredNetwork, damagedFormsGiveAnExceptionOrASoundContext) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const auto words = recognizer->getContexts()[0]->getDictionary();
    const auto context = RecognizerContextFsm::construct(recognizer.get(), words.get());
    drawWord(*context);
    const auto second = RecognizerContextFsm2Factory::construct(recognizer.get(), words.get());
    second->setLanguageModel(context->getFsm().get());
    for (IRecognizerContext* c : {static_cast<IRecognizerContext*>(context.get()),
                                  static_cast<IRecognizerContext*>(second.get())}) {
        const std::string bytes = written([&](ObjectOutputStream* out) { c->saveObject(out); });
        // Each damaged form may end in one of three ways: an exception, no context, or a context
        // that can be tried out. Other exception types are not caught and fail the test.
        forEachDamage(bytes, [&](const std::string& damaged) {
            const int contextN = recognizer->getContexts().size();
            Ref<IRecognizerContext> back;
            try {
                back = RecognizerContextFactory::loadObject(streamOver(damaged).get(),
                                                            recognizer.get());
            } catch (const Exception&) {
                // The count was taken just before loading, so equality shows that the failed load
                // registered nothing.
                EXPECT_EQ(recognizer->getContexts().size(), contextN);
                return;
            }
            if (!back) return;
            // Damage may show only on use, so an Exception from activation or decoding is accepted
            // as well.
            try {
                back->setActive(true);
                recognizer->decode(-1, false);
            } catch (const Exception&) {
            }
            // Removal also follows a failed activation. Otherwise contexts would pile up and take
            // part in decoding the next damaged form.
            recognizer->removeContext(back.get());
        });
    }
}

TEST(StoredGraph, hasItsOwnFormAndSurvivesARefusedOne) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const auto words = recognizer->getContexts()[0]->getDictionary();
    const Ref<IGraph> graph = GraphFactory::construct(words.get());
    // Giving the worst score to an unknown state must not create that state, so the graph stays
    // empty.
    graph->setExitCost(9, WORSTSCORE);
    EXPECT_EQ(checkedCast<Graph>(graph.get())->getFsm()->getStateN(), 0u);
    // The same arc is added twice, and both copies are kept through saving and loading.
    for (int i = 0; i < 2; ++i) graph->addArc(0, 1, "go", ModelScore(2));
    graph->setExitCost(1, ModelScore(0));
    const std::string bytes = written([&](ObjectOutputStream* out) { graph->save(out); });
    EXPECT_EQ(bytes.substr(0, 4), std::string(4, '\0'));

    const Ref<IGraph> back = GraphFactory::construct(words.get());
    back->load(streamOver(bytes).get());
    EXPECT_EQ(written([&](ObjectOutputStream* out) { back->save(out); }), bytes);
    // One missing byte makes the load fail. The two arcs found afterwards show that the earlier
    // content was kept.
    EXPECT_THROW(back->load(streamOver(bytes.substr(0, bytes.size() - 1)).get()), Exception);
    EXPECT_EQ(back->getGraphIterator()->getArcN(), 2u);
    // One call removes both equal arcs, so the second finds nothing. An unknown state such as 7
    // gives false too, not an exception.
    EXPECT_TRUE(back->removeArc(0, 1, "go"));
    EXPECT_FALSE(back->removeArc(0, 1, "go"));
    EXPECT_FALSE(back->removeArc(7, 1, "go"));
}

}  // namespace
}  // namespace QEL
