#include "Expect.h"
#include "base/StreamBytes.h"
#include "grammar/FsmGrammarSetDet.h"
#include "grammar/RuleGrammarJsgf.h"

using namespace QEL;
using testing::ElementsAre;

namespace {

class FsmGrammarSetDetTest : public testing::Test {
protected:
    void load(const char* text) {
        RuleGrammarJsgf::loadJsgf(StringReader::construct(text).get(), false, set.get())
            ->setEnabled(true);
        set->commit();
    }
    /// The state to which a word leads, or none.
    static unsigned long long next(const Fsm& fsm, unsigned long long state, const char* word) {
        const Ref<FsmArcIterator> arcs = fsm.arcs(state);
        return arcs->seekLabel(fsm.getInputVocab()->getIndex(word)) ? arcs->next : FSMSTATENULL;
    }

    Ref<GrammarSet> set{new GrammarSet};
    Ref<VocabBase> vocab = VocabBase::construct(true);
};

}  // namespace

TEST_F(FsmGrammarSetDetTest, givesEachRuleStatesOfItsOwn) {
    load(
        "grammar g; public <places> = to (rome | oslo) {t}; public <place> = here;"
        "public <off> = <VOID>; public <last> = now;");
    for (const char* word :
         {"<g.places>", "<g.place>", "<g.off>", "<g.last>", "to", "rome", "here", "now"}) {
        vocab->put(word);
    }
    const unsigned int content = set->getContentId(0);
    set->lock();
    const Ref<FsmGrammarSetDet> fsm(new FsmGrammarSetDet(set.get(), vocab.get()));
    set->unlock();
    EXPECT_EQ(set->getContentId(0), content);
    EXPECT_EQ(set->getEntryPoints().size(), 4);

    const unsigned long long places = next(*fsm, 0, "<g.places>");
    const unsigned long long place = next(*fsm, 0, "<g.place>");
    EXPECT_EQ(places, 1u);
    EXPECT_EQ(fsm->cost(0), WORSTSCORE);
    EXPECT_EQ(fsm->initialRuleStateX("g.place"), place);
    EXPECT_EQ(fsm->initialRuleStateX("places"), places);
    EXPECT_EQ(fsm->initialRuleStateX("nowhere"), 0u);
    EXPECT_EQ(next(*fsm, place, "to"), FSMSTATENULL);
    EXPECT_EQ(next(*fsm, next(*fsm, 0, "<g.off>"), "now"), FSMSTATENULL);
    EXPECT_EQ(fsm->cost(next(*fsm, next(*fsm, 0, "<g.last>"), "now")).raw(), 0);
    const unsigned long long end = next(*fsm, next(*fsm, places, "to"), "rome");
    EXPECT_EQ(fsm->cost(end).raw(), 0);
    EXPECT_EQ(fsm->getRuleName(end), "g.places");
    EXPECT_EQ(fsm->getRuleName(place), "g.place");
    EXPECT_EQ(thrown([&] { fsm->getRuleName(0); }),
              "IllegalArgumentException: No rule name available for FsmStateIndex0");

    const auto parse = [&](Array<unsigned long long> states, Array<String> words) {
        return texts(fsm->getRuleParse(states, words)->getTags());
    };
    EXPECT_THAT(parse({places, 2, end}, {"to", "rome"}), ElementsAre("t"));
    set->getGrammar("g")->setRule("places", RuleGrammarJsgf::ruleForJsgf("to rome {new}").get(),
                                  true);
    EXPECT_THAT(parse({places, 2, end}, {"to", "rome"}), ElementsAre("new"));
    EXPECT_EQ(thrown([&] { parse({places}, {"to"}); }),
              "IllegalArgumentException: len(states) should equal len(tokens)+1");
    EXPECT_EQ(thrown([&] { parse({2, 3}, {"rome"}); }), "NoSuchElementException: ");

    fsm->enableOnly("g.place");
    EXPECT_FALSE(set->getGrammar("g")->isEnabled("places"));
    fsm->enableAll();
    EXPECT_TRUE(set->getGrammar("g")->isEnabled("places"));
}

TEST_F(FsmGrammarSetDetTest, refusesWhatItCanNotExpand) {
    load("grammar g; public <r> = x;");
    EXPECT_EQ(thrown([&] { FsmGrammarSetDet(set.get(), vocab.get()); }),
              "NoSuchElementException: Input-Vocab word not found:<g.r>");
    EXPECT_TRUE(set->getGrammar("g")->isEnabled("r"));
    load("grammar g; public <r> = x <r> | y;");
    EXPECT_EQ(thrown([&] { FsmGrammarSetDet(set.get(), vocab.get()); }),
              "GrammarException: Grammar recursive.");
}

TEST_F(FsmGrammarSetDetTest, restoresItselfFromItsSet) {
    FsmGrammarSetDet::registerClassForDeserialization();
    GrammarSet::registerClassForDeserialization();
    CFGTokenVocab::registerClassForDeserialization();
    RuleGrammarJsgf::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    VocabBase::registerClassForDeserialization();
    load("grammar g; public <r> = x;");
    vocab->put("<g.r>");
    vocab->put("x");
    const Ref<FsmGrammarSetDet> fsm(new FsmGrammarSetDet(set.get(), vocab.get()));
    const std::string bytes = written([&](ObjectOutputStream* out) { out->writeReference(fsm); });
    Ref<FsmGrammarSetBase> copy;
    read<FsmGrammarSetBase, Vocab*, Vocab*>(streamOver(bytes).get(), copy, nullptr, nullptr);
    EXPECT_EQ(copy->toString(), fsm->toString());
}
