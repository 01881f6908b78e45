/*
 * Times the way of a grammar from text to use: loading JSGF or XML into a GrammarSet, expanding it
 * to states and arcs through FsmGrammarSet, and parsing sentences with RobustGraphParser. Most
 * texts are generated, with a fixed seed where they are random, so runs are comparable. Benchmarks
 * of the later steps load the set and collect its words before the loop. SphinxBase and Expat do
 * related work on the same texts for comparison.
 */
#include <benchmark/benchmark.h>
#include <expat.h>

#include <random>
#include <string>

#include "base/IReader.h"
#include "base/MemoryInputStream.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/RuleGrammarJsgf.h"
#include "grammar/RuleGrammarXml.h"
#include "parser/RobustGraphParser.h"

#ifdef HAVE_SPHINXBASE
extern "C" {
#include <sphinxbase/err.h>
#include <sphinxbase/jsgf.h>
#include <sphinxbase/logmath.h>
}
#endif

using namespace QEL;

namespace {

/// A grammar of phrases with 3 to 6 words out of 2,000. Each phrase may have a "please" or the
/// like.
std::string phrases(int n) {
    std::mt19937 random(1);
    // The names matter elsewhere: xmlPhrases asks the set for "phrases", and the SphinxBase
    // benchmark asks for "phrases.main".
    std::string text =
        "#JSGF V1.0;\ngrammar phrases;\npublic <main> = [please] <phrase>;\n<phrase> = ";
    for (int i = 0; i < n; ++i) {
        if (i) text += "\n | ";
        for (unsigned words = 3 + random() % 4; words > 0; --words) {
            text += "word" + std::to_string(random() % 2000) + " ";
        }
    }
    return text + ";\n";
}

// Enables the grammar before it commits the set, so that the commit covers both the new rules and
// their state. Callers get a set that is ready for FsmGrammarSet or a parser.
Ref<GrammarSet> load(const std::string& text) {
    const Ref<GrammarSet> set(new GrammarSet);
    const Ref<RuleGrammarJsgf> grammar =
        RuleGrammarJsgf::loadJsgf(StringReader::construct(text.c_str()).get(), false, set.get());
    grammar->setEnabled(true);
    set->commit();
    return set;
}

// Collects the token texts of a loaded set, so that the machine built from the set finds a word
// for each of them.
Ref<VocabBase> wordsOf(const GrammarSet& set) {
    const Ref<VocabBase> vocab = VocabBase::construct(true);
    const Ref<CFGTokenVocab> tokens = set.getTokenVocab();
    tokens->texts.forEach([&](unsigned int i) { vocab->put(tokens->texts.keyAt(i)); });
    return vocab;
}

void loadJsgf(benchmark::State& state) {
    const std::string text = phrases(static_cast<int>(state.range(0)));
    for (auto _ : state) benchmark::DoNotOptimize(load(text));
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(loadJsgf)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

// Puts many tiny grammars into one set, without a commit. The rate per grammar stays alike for 200
// and 20,000 only if adding one doesn't get slower as the set fills.
void loadManyJsgf(benchmark::State& state) {
    for (auto _ : state) {
        const Ref<GrammarSet> set(new GrammarSet);
        for (int i = 0; i < state.range(0); ++i) {
            const std::string text = "grammar g" + std::to_string(i) + "; public <r> = one;";
            RuleGrammarJsgf::loadJsgf(StringReader::construct(text.c_str()).get(), true, set.get());
        }
        benchmark::DoNotOptimize(set.get());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(loadManyJsgf)->Arg(200)->Arg(20000)->Unit(benchmark::kMillisecond);

/// Reads the text and builds all states with their arcs. A search builds them when it reaches them.
void buildJsgf(benchmark::State& state) {
    const std::string text = phrases(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        const Ref<GrammarSet> set = load(text);
        const Ref<FsmGrammarSet> fsm(new FsmGrammarSet(set.get(), wordsOf(*set).get(), 0));
        // Serves as list of work and as record of what was seen. States found on the way are added
        // behind the current one, and a known state adds nothing, so the loop ends even when arcs
        // lead back, once i has passed every reachable state.
        IndexSet<int, unsigned long long> states;
        states.put(fsm->initial());
        for (int i = 0; i < states.getSize(); ++i) {
            const Ref<FsmArcIterator> arc = fsm->arcs(states.keyAt(i));
            for (bool more = arc->begin(); more; more = arc->nextArc(false)) states.put(arc->next);
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(buildJsgf)->Arg(10000)->Unit(benchmark::kMillisecond);

#ifdef HAVE_SPHINXBASE
void buildJsgfWithSphinxbase(benchmark::State& state) {
    err_set_logfp(nullptr);
    const std::string text = phrases(static_cast<int>(state.range(0)));
    logmath_t* logarithms = logmath_init(1.0001, 0, 0);
    for (auto _ : state) {
        jsgf_t* grammar = jsgf_parse_string(text.c_str(), nullptr);
        fsg_model_t* fsg =
            jsgf_build_fsg(grammar, jsgf_get_rule(grammar, "phrases.main"), logarithms, 1.0f);
        benchmark::DoNotOptimize(fsg);
        // Model and grammar are made anew in each pass, so both are freed here, and that is timed
        // too. The logarithms are shared by all passes and go last.
        fsg_model_free(fsg);
        jsgf_grammar_free(grammar);
    }
    logmath_free(logarithms);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(buildJsgfWithSphinxbase)->Arg(10000)->Unit(benchmark::kMillisecond);
#endif

// Goes through the JSGF loader, so the XML holds the same phrases as the text that loadJsgf reads.
std::string xmlPhrases(int n) {
    const Ref<GrammarSet> set = load(phrases(n));
    return RuleGrammarXml::toString(set->getGrammar("phrases").get()).utf8();
}

void loadXml(benchmark::State& state, const std::string& text) {
    const Array<char> bytes(ArrayRange<char>{text.data(), text.data() + text.size()});
    for (auto _ : state) {
        const Ref<GrammarSet> set(new GrammarSet);
        // Reading uses up the stream, so each pass opens another one over the same bytes.
        const Ref<MemoryInputStream> in(new MemoryInputStream(bytes));
        RuleGrammarXml::loadXml(in.get(), "file:/phrases.grxml", String(), false, set.get())
            ->setEnabled(true);
        set->commit();
    }
}
void loadXmlPhrases(benchmark::State& state) { loadXml(state, xmlPhrases(10000)); }
BENCHMARK(loadXmlPhrases)->Unit(benchmark::kMillisecond);

/// The document has nothing but blanks between the elements.
void loadXmlReferences(benchmark::State& state) {
    std::string text = "<grammar version=\"1.0\"><rule id=\"a\">x</rule><rule id=\"b\">\n";
    // Each line brings a break and four blanks, so the loader meets about 20,000 runs of blank
    // text between references.
    for (int i = 0; i < 20000; ++i) text += "    <ruleref uri=\"#a\"/>\n";
    loadXml(state, text + "</rule></grammar>");
}
BENCHMARK(loadXmlReferences)->Unit(benchmark::kMillisecond);

/// The least possible time: reads the same document without using its content.
void readWithExpat(benchmark::State& state) {
    const std::string text = xmlPhrases(10000);
    for (auto _ : state) {
        // A parser reads one document, so each pass needs its own. No handlers are set, and Expat
        // drops what it has parsed.
        XML_Parser parser = XML_ParserCreateNS(nullptr, ' ');
        benchmark::DoNotOptimize(
            XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE));
        XML_ParserFree(parser);
    }
}
BENCHMARK(readWithExpat)->Unit(benchmark::kMillisecond);

/// The first utterance: computes the arcs and costs that a decoder asks for, when nothing is
/// cached.
void walkFresh(benchmark::State& state) {
    const Ref<GrammarSet> set = load(phrases(10000));
    const Ref<VocabBase> vocab = wordsOf(*set);
    for (auto _ : state) {
        // A new machine in each pass starts without the arcs of the pass before. The set and the
        // words are shared.
        const Ref<FsmGrammarSet> fsm(new FsmGrammarSet(set.get(), vocab.get(), 0));
        // Walks a copy, since the loop asks the same machine for the arcs of other states before
        // it moves on.
        const Ref<FsmArcIterator> first = fsm->arcs(0)->copy();
        for (bool more = first->begin(); more; more = first->nextArc(false)) {
            benchmark::DoNotOptimize(fsm->arcs(first->next));
            benchmark::DoNotOptimize(fsm->cost(first->next));
        }
    }
}
BENCHMARK(walkFresh)->Unit(benchmark::kMillisecond);

/// Finds the words that can follow 400 parts, each of which can be left out at a different cost.
void walkOptionalParts(benchmark::State& state) {
    std::string text = "grammar g; public <r> = ";
    for (int i = 0; i < 400; ++i) {
        const std::string n = std::to_string(i);
        // Part 0 reads ([a0] | (/1/ [b0] | /9/ c)), so it can be passed over through a0 or through
        // b0, at different weights. As all 400 parts can be skipped, the first word may be any of
        // 400 a's, 400 b's, c or end: 802 words from one state.
        text += "([a" + n + "] | (/1/ [b" + n + "] | /9/ c)) ";
    }
    const Ref<GrammarSet> set = load(text + "end;");
    const Ref<VocabBase> vocab = wordsOf(*set);
    for (auto _ : state) {
        const Ref<FsmGrammarSet> fsm(new FsmGrammarSet(set.get(), vocab.get(), 0));
        benchmark::DoNotOptimize(fsm->arcs(0));
    }
}
BENCHMARK(walkOptionalParts)->Unit(benchmark::kMillisecond);

/// Reads arcs that are cached, as in every frame.
void seekCached(benchmark::State& state) {
    const Ref<GrammarSet> set = load(phrases(10000));
    const Ref<VocabBase> vocab = wordsOf(*set);
    const Ref<FsmGrammarSet> fsm(new FsmGrammarSet(set.get(), vocab.get(), 0));
    unsigned int word = 0;
    for (auto _ : state) {
        // Steps of 7 keep neighbouring words from being sought in a row, and the remainder keeps
        // the index inside the vocabulary.
        word = (word + 7) % vocab->getSize();
        benchmark::DoNotOptimize(fsm->arcs(0)->seekLabel(word));
    }
}
BENCHMARK(seekCached);

/// 10 places with 3 words each. Each place can be left out.
constexpr const char* kSlots =
    "grammar g; public <main> = <slot> <slot> <slot> <slot> <slot> <slot> <slot> <slot> <slot> "
    "<slot>; <slot> = [(a | b) {1}] (c | d e | f g) {2} [h | i] (j | k) {3};";
// Each slot needs one of c, d e or f g and ends in j or k. The sentence has ten such endings, so
// it fills the ten slots exactly: a c j, d e k, b f g h j, and so on to b d e h k.
constexpr const char* kSentence = "a c j d e k b f g h j c j c k a c i j d e j f g k c j b d e h k";

void parseExactly(benchmark::State& state) {
    const Ref<RobustGraphParser> parser = RobustGraphParser::construct();
    parser->setGrammarSet(load(kSlots).get());
    // The String is made in each pass and is part of the time.
    for (auto _ : state) benchmark::DoNotOptimize(parser->parse(String(kSentence)));
}
BENCHMARK(parseExactly)->Unit(benchmark::kMicrosecond);

void parseWithPenalties(benchmark::State& state) {
    const Ref<RobustGraphParser> parser = RobustGraphParser::construct();
    parser->setGrammarSet(load(kSlots).get());
    parser->setInsertionPenalty(ModelScore(10));
    parser->setDeletionPenalty(ModelScore(10));
    parser->setSubstitutionPenalty(ModelScore(15));
    // The last word is not in the grammar, so the sentence can't match exactly and the penalties
    // come into play. Replacing a word costs 15, less than the 20 for one insertion and one
    // deletion.
    const String sentence = (std::string(kSentence) + " wrong").c_str();
    for (auto _ : state) benchmark::DoNotOptimize(parser->parse(sentence));
}
BENCHMARK(parseWithPenalties)->Unit(benchmark::kMicrosecond);

}  // namespace
