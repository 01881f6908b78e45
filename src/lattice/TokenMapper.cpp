#include "lattice/TokenMapper.h"

#include "base/Exception.h"
#include "base/IndexSetSerializer.h"
#include "base/StringBuffer.h"
#include "lattice/CnfNet.h"

namespace QEL {

namespace {

/// Writes keys and sequences, with numbers of type S.
template <class S, class Mapping>
void readMapping(ObjectInputStream* in, Mapping& mapping) {
    IndexMap<unsigned int, S, Array<unsigned int>> stored;
    detail::IndexSetSerializer<unsigned int, S>::read(in, stored.keys());
    if (in->readCount() != static_cast<int>(stored.getHighWater())) {
        QEL_THROW(IOException, "TokenMapper: not as many sequences as entries");
    }
    for (unsigned int i = 0; i < stored.getHighWater(); ++i) {
        Array<unsigned int> sequence;
        readElements<S>(in, sequence, in->readCount(),
                        [](S token) -> unsigned int { return token; });
        stored.values().pushBack(std::move(sequence));
    }
    if constexpr (std::is_same_v<S, unsigned int>) {
        mapping = std::move(stored);
    } else {
        stored.forEach([&](unsigned int i) { mapping.put(stored.keyAt(i), stored.valueAt(i)); });
    }
}

}  // namespace

void TokenMapper::addMapping(unsigned int token, const Array<unsigned int>& to) {
    QEL_ASSERT_AS(to.size() > 0, "to.size()>0");
    mapping_.put(token, to);
}

/// Throws when there is no vocabulary. An empty mapper needs none.
void TokenMapper::requireVocab() const {
    if (!vocab_ && mapping_.keys().getCount() > 0) {
        QEL_THROW(IllegalStateException, "TokenMapper without vocabulary");
    }
}

/// Translates all entries to another vocabulary. Calls `lacks(spelling)` for each word that this
/// lacks. If that returns, the entry is left out.
template <class F>
TokenMapper::Mapping TokenMapper::translate(const Vocab& vocab, F lacks) const {
    requireVocab();
    Mapping result;
    const auto translateToken = [&](unsigned int token) {
        const String spelling = vocab_->getWord(token);
        const unsigned int found = vocab.getIndex(spelling);
        if (found == VOCABINDEXNULL) lacks(spelling);
        return found;
    };
    mapping_.forEach([&](unsigned int i) {
        const unsigned int key = translateToken(mapping_.keyAt(i));
        bool isWhole = key != VOCABINDEXNULL;
        Array<unsigned int> sequence;
        for (unsigned int token : mapping_.valueAt(i)) {
            sequence.pushBack(translateToken(token));
            isWhole &= sequence.back() != VOCABINDEXNULL;
        }
        if (isWhole) result.put(key, sequence);
    });
    return result;
}

void TokenMapper::setVocab(Vocab* newVocab) {
    mapping_ = translate(*newVocab, [](const String& spelling) {
        throwException(Exception(("unknown word '" + spelling + "'").utf8()));
    });
    vocab_ = newVocab;
}

Ref<TokenMapper> TokenMapper::translatedTo(Vocab* vocab) const {
    const Ref<TokenMapper> result(new TokenMapper(vocab));
    result->mapping_ = translate(*vocab, [](const String&) {});
    return result;
}

void TokenMapper::setHypoConfidences(CnfNet* cnfNet, Hypo* hypo, TokenMapper* latticeMapper,
                                     TokenMapper* synonymMapper) {
    const Ref<Dict>& dict = cnfNet->dict;
    QEL_ASSERT_AS(dict == hypo->getDict(), "dict == hypo->getDict()");
    QEL_ASSERT_AS(!latticeMapper || latticeMapper->vocab_ == dict->getVocab(),
                  "latticeMapper==0 || latticeMapper->vocab_ == dict->getVocab()");
    QEL_ASSERT_AS(!synonymMapper || synonymMapper->vocab_ == dict->getVocab(),
                  "synonymMapper==0 || synonymMapper->vocab_ == dict->getVocab()");
    const auto partsOf = [&](const unsigned int& token) -> ArrayRange<unsigned int> {
        if (latticeMapper && latticeMapper->hasMapping(token)) {
            return latticeMapper->getMapping(token);
        }
        return {&token, &token + 1};
    };
    const auto isSame = [&](unsigned int token, unsigned int other) {
        return token == other || (synonymMapper && synonymMapper->hasMapping(token) &&
                                  find(synonymMapper->getMapping(token), other) >= 0);
    };
    Array<unsigned int> words;
    for (const CnfNetArc& arc : cnfNet->arcs) {
        words.pushBack(arc.dictX == LatticeIndexNULL ? VOCABINDEXNULL
                                                     : dict->getVocabIndex(arc.dictX));
    }
    for (HypoItem& item : hypo->items) {
        // Punctuation is inserted, so nobody can have misheard it.
        if (item.isAutoPunct) continue;
        if (item.isFiller) {
            item.confidence = ModelScore(1);
            continue;
        }
        const unsigned int word = dict->getVocabIndex(item.word);
        const ArrayRange<unsigned int> parts = partsOf(word);
        Array<long long> elems(static_cast<unsigned>(parts.size()), 0);
        for (int a = 0; a < words.size(); ++a) {
            const CnfNetArc& arc = cnfNet->arcs[a];
            if (arc.dictX == LatticeIndexNULL) continue;
            const int length = std::min(arc.toX - arc.fromX, item.to - item.from);
            const int overlap = std::min(arc.toX, item.to) - std::max(arc.fromX, item.from);
            if (overlap < length / 2) continue;
            const ArrayRange<unsigned int> heard = partsOf(words[a]);
            for (int j = 0; j < parts.size(); ++j) {
                const bool isHeard = std::any_of(heard.begin(), heard.end(), [&](unsigned int t) {
                    return isSame(parts[j], t);
                });
                if (isHeard) elems[j] += ModelScore(arc.conf).raw();
            }
        }
        QEL_ASSERT_AS(!elems.empty(), "!elems.empty()");
        const long long least = *std::min_element(elems.begin(), elems.end());
        item.confidence = ModelScore::fromRaw(static_cast<int>(std::min(least, 256LL)));
    }
}

String TokenMapper::toString() const {
    requireVocab();
    StringBuffer text(256);
    mapping_.forEach([&](unsigned int i) {
        text->append(vocab_->getWord(mapping_.keyAt(i)));
        text->append(" -> ");
        const char* separator = "";
        for (unsigned int token : mapping_.valueAt(i)) {
            text->append(separator);
            text->append(vocab_->getWord(token));
            separator = " , ";
        }
        text->append("\n");
    });
    return text;
}

// version, bytes of a token, vocabulary, keys, sequences
void TokenMapper::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(static_cast<signed char>(sizeof(unsigned int)));
    out->writeReference(vocab_);
    detail::IndexSetSerializer<unsigned int, unsigned int>::write(out, mapping_.keys());
    QEL::write(out, mapping_.values());
}

Ref<TokenMapper> TokenMapper::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    const int width = in->readByte();
    const Ref<TokenMapper> mapper(new TokenMapper);
    read(in, mapper->vocab_);
    if (width == 4) {
        readMapping<unsigned int>(in, mapper->mapping_);
    } else if (width == 2) {
        readMapping<unsigned short>(in, mapper->mapping_);
    } else {
        throwException(Exception("TokenMapper::readAndConstruct got unexpected vocab index size"));
    }
    return mapper;
}

}  // namespace QEL
