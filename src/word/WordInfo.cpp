/*
 * Holds what is known of a word, with its forms, class and pronunciations, and prints, compares
 * and stores it. Costs belong to pronunciations by position: there are either none or as many as
 * pronunciations, so pronunciations have to be set first. The factory methods build entries in
 * that order, and the pronunciation builder fills in entries that exist. Its two methods are each
 * defined by the other, so a derived class has to supply at least one of them.
 */
#include "word/WordInfo.h"

#include "base/Exception.h"
#include "base/StringBuffer.h"

namespace QEL {

void WordInfo::setPronunciations(const Array<String>& prons) {
    prons_ = prons;
    // The old costs belonged to the old pronunciations and may not even match in number.
    costs_.removeAllElements();
}

void WordInfo::setCosts(const Array<float>& costs) {
    // An empty array is allowed and removes the costs. On a mismatch, such as 3 costs for 2
    // pronunciations, the old costs stay as they were.
    if (!costs.empty() && costs.size() != prons_.size()) {
        QEL_THROW(IllegalArgumentException, "array size mismatch.");
    }
    costs_ = costs;
}

Ref<WordInfo> WordInfo::copy() const { return new WordInfo(*this); }

bool WordInfo::equals(const WordInfo* other) const {
    return internal_ == other->internal_ && written_ == other->written_ &&
           spoken_ == other->spoken_ && wordClass_ == other->wordClass_ &&
           classCost_ == other->classCost_ && prons_ == other->prons_ && costs_ == other->costs_;
}

String WordInfo::toString() const {
    StringBuffer text(64);
    text->append("<WordInfo internal=\"");
    text->append(internal_);
    // Begins with the quote that closes the value before it and leaves its own value open.
    // Whatever is appended next must therefore start with a quote.
    const auto attribute = [&](const char* name, const String& value) {
        text->append_("\" %s=\"", name);
        text->append(value);
    };
    if (*spoken_.utf8()) attribute("spoken", spoken_);
    if (*written_.utf8()) attribute("written", written_);
    if (*wordClass_.utf8()) attribute("class", wordClass_);
    if (classCost_ != 0.0f) attribute("classCost", String::valueOf(classCost_));
    if (prons_.empty()) {
        text->append("\" />");
        return text;
    }
    text->append("\">\n");
    for (int i = 0; i < prons_.size(); ++i) {
        text->append("  <Pron val=\"");
        text->append(prons_[i]);
        if (!costs_.empty()) attribute("cost", String::valueOf(costs_[i]));
        text->append("\"/>\n");
    }
    text->append("</WordInfo>");
    return text;
}

// version, internal, spoken and written form, pronunciations, costs; from version 4 on word class
// and its cost
void WordInfo::write(ObjectOutputStream* out) const {
    // The version depends on the content: an entry with neither class nor class cost is written as
    // version 3, without these two fields.
    const bool hasClass = !wordClass_.isNull() || classCost_ != 0.0f;
    out->write(hasClass ? 4 : 3);
    out->write(internal_);
    out->write(spoken_);
    out->write(written_);
    // The namespace is needed because the member `write` hides the free function.
    QEL::write(out, prons_);
    QEL::write(out, costs_);
    if (!hasClass) return;
    out->write(wordClass_);
    out->write(classCost_);
}

Ref<WordInfo> WordInfo::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version > 4) throwException(IllegalFormatException(nullptr));
    // Read in its own statement, since the order in which two arguments are evaluated isn't fixed.
    const String internal = in->readString();
    const Ref<WordInfo> word(new WordInfo(internal, in->readString()));
    if (version >= 3) word->written_ = in->readString();
    read(in, word->prons_);
    if (version >= 2) read(in, word->costs_);
    // The costs were read without the check in `setCosts`, so their number is made to fit: with 3
    // pronunciations and 2 costs, the third cost is 0.
    if (!word->costs_.empty()) word->costs_.resize_(word->prons_.size(), 0.0f);
    if (version == 4) {
        word->wordClass_ = in->readString();
        word->classCost_ = in->readFloat();
    }
    return word;
}

Ref<WordInfo> WordFactory::construct(const String& internal, const String& spoken) {
    return new WordInfo(internal, spoken);
}

Ref<WordInfo> WordFactory::construct(const String& internal, const String& spoken,
                                     const String& written) {
    const Ref<WordInfo> word(new WordInfo(internal, spoken));
    word->setWrittenForm(written);
    return word;
}

Ref<WordInfo> WordFactory::construct(const String& internal, const String& spoken,
                                     const Array<String>& prons) {
    return construct(internal, spoken, prons, {});
}

Ref<WordInfo> WordFactory::construct(const String& internal, const String& spoken,
                                     const Array<String>& prons, const Array<float>& costs) {
    const Ref<WordInfo> word(new WordInfo(internal, spoken));
    // Must come before `setCosts`, which checks against the pronunciations, and would otherwise
    // have its costs removed again.
    word->setPronunciations(prons);
    word->setCosts(costs);
    return word;
}

Array<String> PronBuilder::getPron(const IWord* word) {
    if (!word) return {};
    // Works on a copy, so the caller's word stays unchanged although `completeWordDefinition`
    // writes to the word it gets.
    const Ref<WordInfo> copy = checkedCast<WordInfo>(const_cast<IWord*>(word))->copy();
    return completeWordDefinition(copy.get()) ? copy->getPronunciations() : Array<String>();
}

bool PronBuilder::completeWordDefinition(IWord* word) {
    if (!word) return false;
    const Array<String> prons = getPron(word);
    // Leaves the word untouched when nothing is found. Otherwise its old pronunciations are
    // replaced and its costs are dropped.
    if (prons.empty()) return false;
    checkedCast<WordInfo>(word)->setPronunciations(prons);
    return true;
}

}  // namespace QEL
