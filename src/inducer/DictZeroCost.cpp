#include "inducer/DictZeroCost.h"

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr unsigned int kMaxDelta = 65534;
constexpr unsigned short kMaxInst = 255;

}  // namespace

DictZeroCost::DictZeroCost(Dict* source)
    : Dict(source->getVocab().get(), source->getInstMap().get()), origDict_(source) {
    const int n = source->getSize();
    for (int d = 0; d < n; ++d) {
        if (source->getCost(d) != ModelScore(0)) {
            QEL_THROW(Exception, "DictZeroCost cannot handle dictCosts (yet)");
        }
    }
    const auto refuse = [&](const char* reason, unsigned int word, const char* hint) {
        QEL_THROW(Exception, String("cannot compress dict because of ") + reason + " for word '" +
                                 vocab->getWord(word) + "' " + hint);
    };
    if (vocab->getSize() > kMaxWordN) QEL_THROW(Exception, "DictZeroCost: too many words");
    vocabDelta_.resize_(n, static_cast<unsigned short>(0));
    dictDelta_.resize_(static_cast<int>(vocab->getSize()), static_cast<unsigned short>(0));
    for (int d = 0; d < n; ++d) {
        const unsigned int word = source->getVocabIndex(d);
        const unsigned int delta = static_cast<unsigned>(d) - word;
        if (delta > kMaxDelta) {
            refuse("index delta", word,
                   "(either you have >64k prons or your upo file doesn't list the filler dict "
                   "entries in exact filler dict order at the beginning)");
        }
        vocabDelta_[d] = dictDelta_[static_cast<int>(word)] = static_cast<unsigned short>(delta);
    }
    for (unsigned int word = 0; word < vocab->getSize(); ++word) {
        for (int d = source->getDictIndex(word); d != INDEXNULL;) {
            const int next = source->getVariant(d);
            if (next != INDEXNULL && next != d - 1) {
                refuse("variant order", word, "(sort -k 1 xyz.upo to get expected word order)");
            }
            d = next;
        }
    }
    for (int d = 0; d < n; ++d) {
        const unsigned short first = source->getFirstInst(d);
        const unsigned short last = source->getLastInst(d);
        if (first > kMaxInst || last > kMaxInst) {
            QEL_THROW(Exception, "cannot compress dict because of InstIndex>255");
        }
        firstInst_.pushBack(static_cast<unsigned char>(first));
        lastInst_.pushBack(static_cast<unsigned char>(last));
    }
    entryN = source->entryN;
}

void DictZeroCost::setInstMap(AbstractInstMap* map) {
    if (map == instMap) return;
    if (!map) QEL_THROW(NullPointerException, "DictZeroCost::setInstMap: no inventory");
    // Finds all units before any change, since the new inventory may lack one.
    Array<unsigned short> table(kMaxInst + 1u, InstIndexNULL);
    Array<unsigned char> first(firstInst_);
    Array<unsigned char> last(lastInst_);
    for (int d = 0; d < first.size(); ++d) {
        for (unsigned char* unit : {&first[d], &last[d]}) {
            unsigned short& mapped = table[*unit];
            if (mapped == InstIndexNULL) {
                mapped = AbstractInstMap::mapInstIndex(instMap.get(), *unit, map);
            }
            if (mapped > kMaxInst) {
                QEL_THROW(Exception,
                          "DictZeroCost::setInstMap: cannot map index into new inst map");
            }
            *unit = static_cast<unsigned char>(mapped);
        }
    }
    firstInst_.swap(first);
    lastInst_.swap(last);
    instMap = map;
}

int DictZeroCost::append(unsigned int word, const Array<unsigned short>& units, ModelScore cost) {
    if (!origDict_) QEL_THROW(Exception, "DictZeroCost::append");
    return origDict_->append(word, units, cost);
}

void DictZeroCost::setCost(int, ModelScore cost) {
    if (cost != ModelScore(0)) QEL_THROW(Exception, "DictZeroCost::setCost");
}

unsigned int DictZeroCost::getVocabIndex(int d) const {
    if (!isEntry(d)) throwException(NoSuchElementException(nullptr));
    return static_cast<unsigned>(d) - vocabDelta_[d];
}

int DictZeroCost::getDictIndex(unsigned int word) const {
    if (word >= static_cast<unsigned>(dictDelta_.size())) return INDEXNULL;
    // The table doesn't mark words without entries, so the entry has to be that of the word.
    const int d = static_cast<int>(word + dictDelta_[static_cast<int>(word)]);
    return isEntry(d) && getVocabIndex(d) == word ? d : INDEXNULL;
}

int DictZeroCost::getDictIndex(unsigned int, const Array<unsigned short>&) {
    QEL_THROW(Exception, "DictZeroCost::getDictIndex(word,array)");
}

int DictZeroCost::getVariant(int d) const {
    return isEntry(d) && d > 0 && vocabDelta_[d] == vocabDelta_[d - 1] + 1 ? d - 1 : INDEXNULL;
}

Array<unsigned short> DictZeroCost::getPron(int d) const {
    Array<unsigned short> units;
    getPron(d, units);
    return units;
}

void DictZeroCost::getPron(int d, Array<unsigned short>& out) const {
    if (!origDict_) QEL_THROW(Exception, "DictZeroCost::getPron unavailable");
    origDict_->getPron(d, out);
}

void DictZeroCost::loadShallow(ObjectInputStream*) {
    QEL_THROW(Exception, "DictZeroCost::loadShallow");
}

void DictZeroCost::saveShallow(ObjectOutputStream*) const {
    QEL_THROW(Exception, "DictZeroCost::saveShallow");
}

// common part, version, tables, original dictionary
void DictZeroCost::write(ObjectOutputStream* out) const {
    Dict::write(out);
    out->write(kVersion);
    QEL::write(out, firstInst_);
    QEL::write(out, lastInst_);
    QEL::write(out, vocabDelta_);
    QEL::write(out, dictDelta_);
    out->writeReference(Ref<Dict>());
}

DictZeroCost::DictZeroCost(ObjectInputStream* in) : Dict(in) {
    const signed char version = in->readByte();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    read(in, firstInst_);
    read(in, lastInst_);
    read(in, vocabDelta_);
    read(in, dictDelta_);
    read(in, origDict_);
    bool isSound = instMap && vocabDelta_.size() == entryN && firstInst_.size() == entryN &&
                   lastInst_.size() == entryN;
    for (int d = 0; isSound && d < entryN; ++d) {
        isSound = vocabDelta_[d] <= d && vocab->defined(getVocabIndex(d)) &&
                  firstInst_[d] < instMap->getSize() && lastInst_[d] < instMap->getSize();
    }
    if (!isSound) QEL_THROW(IOException, "DictZeroCost: damaged tables");
}

}  // namespace QEL
