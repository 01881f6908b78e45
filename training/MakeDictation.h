#pragma once

#include <fstream>
#include <unordered_map>

#include "lm/FsmHybrid.h"
#include "recognition/RecognizerContextDictation.h"
#include "training/LanguageModelBuilder.h"

namespace QEL::build {

/// The pronunciations of words. Each is a text with the word and its phones: "hello HH AH L OW".
using SpelledWords = std::unordered_multimap<std::string, std::string>;

inline SpelledWords readSpelledWords(const std::string& path) {
    std::ifstream in(path);
    if (!in) throw std::runtime_error("can't read " + path);
    SpelledWords words;
    for (std::string line; std::getline(in, line);) {
        const std::size_t end = line.find_first_of("( ");
        const std::size_t phones = line.find(' ');
        if (phones != std::string::npos) {
            words.emplace(line.substr(0, end), line.substr(phones + 1));
        }
    }
    return words;
}

/// Makes a context for free dictation and adds it to the recognizer. The table has the N-grams.
/// Words without a pronunciation are in the language model only.
inline Ref<RecognizerContextDictation> makeDictation(RecognizerSync* recognizer, NgramTable table,
                                                     const SpelledWords& sounds) {
    const Ref<LmNgram8Linear> lm = makeLanguageModel(std::move(table));
    const Ref<AbstractEngineAcoustic>& engine = recognizer->getEngineAcoustic();
    const Ref<AbstractInstMap> units = engine->getInstMap();
    // Both must have the same vocabulary, so that words have the same numbers.
    const Ref<DictBase> words(new DictBase(lm->vocab.get(), units.get()));
    for (unsigned int word = 0, n = lm->vocab->getSize(); word < n; ++word) {
        const auto [first, last] = sounds.equal_range(lm->vocab->getWord(word).utf8());
        for (auto sound = first; sound != last; ++sound) {
            const String pron = addWordBoundary(sound->second.c_str(), units.get());
            words->append(word, units->getIndices(pron), ModelScore(0));
        }
    }
    const Ref<Dictionary> dictionary(new Dictionary("dictation", words.get(),
                                                    engine->getHmmMap().get(), nullptr,
                                                    Ref(new DictExt(words.get())).get()));
    const Ref<RecognizerContextConfig> config(new RecognizerContextConfig);
    // The model's costs are logarithms to the base 10, hence the high weight. With a higher
    // penalty, short words of fast speakers get lost; with a lower one, short words are added to
    // what slow speakers say.
    config->lmWeight = 16;
    config->lmPenalty = 8;
    config->fillerCost = 1;
    // Free text always fits better than a phrase of a grammar that is active beside it.
    config->acousticScoreFactor = 1.15f;
    // The three values are for fast, normal and thorough recognition.
    config->setBeamWidthRange({72, 105, 125});
    config->setWordBeamWidthRange({51, 72, 87});
    config->setHeapBeamWidthRange({30, 30, 40});
    // Higher numbers of paths and word ends take more time without better results.
    config->setHeapTopNRange({5, 8, 11});
    config->setTopNRange({12, 20, 28});
    // The widest beam finds more with 3 than narrower ones with less, in 1.4 of the time.
    config->setFastMatchWeightRange({3, 2, 3});
    config->globalTopN = 2500;
    config->costCacheSize = 100;
    config->fsmCacheSize = 50;
    const Ref<RecognizerContextDictation> context(new RecognizerContextDictation(
        "dictation", dictionary.get(), nullptr, Ref(new FsmHybrid(lm.get())).get(), nullptr,
        recognizer->getDefaultRejectionModel().get(), config.get(), recognizer));
    context->setLookaheadLmWeight(config->lmWeight);
    // About every second word of strangers is wrong, and the right one is often among the
    // alternatives, so make these available.
    context->setConfidenceGraphGenerator(recognizer->getDefaultConfidenceGraphGenerator().get());
    return context;
}

}  // namespace QEL::build
