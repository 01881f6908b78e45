#include "recognition/ResultFilter.h"

#include "base/StringBuffer.h"
#include "recognition/DictionaryBase.h"

namespace QEL {

namespace {

constexpr int kFilterVersion = 1;

String applyCase(const String& text, int rule) {
    switch (rule) {
        case ResultToken::CaseUpper:
            return text.toUpperCase();
        case ResultToken::CaseLower:
            return text.toLowerCase();
        case ResultToken::CaseCapitalize:
            if (text.length() < 2) return text.toUpperCase();
            return text.substring(0, 1).toUpperCase() + text.substring(1);
        default:
            return text;
    }
}

bool needsSpace(int before, int own) {
    const bool joined = before & own & ResultToken::JoinSameKind;
    return !joined && !(before & ResultToken::NoSpaceAfter) && !(own & ResultToken::NoSpaceBefore);
}

}  // namespace

ResultFilter::ResultFilter() = default;
ResultFilter::ResultFilter(IDictionary* dictionary)
    : dictionary_(checkedCast<DictionaryBase>(dictionary)) {}
ResultFilter::~ResultFilter() = default;

// version
void ResultFilter::write(ObjectOutputStream* out) const { out->write(kFilterVersion); }

void ResultFilter::checkVersion(ObjectInputStream* in) {
    if (in->readInt() != kFilterVersion) {
        QEL_THROW(IOException, "Outdated binary format, please re-compile recognizer.");
    }
}

Ref<ResultFilter> ResultFilter::readAndConstruct(ObjectInputStream* in, IDictionary* dictionary) {
    checkVersion(in);
    return new ResultFilter(dictionary);
}

Ref<ResultFilterAll> ResultFilterAll::readAndConstruct(ObjectInputStream* in,
                                                       IDictionary* dictionary) {
    checkVersion(in);
    return new ResultFilterAll(dictionary);
}

ResultFilter::Tokens ResultFilter::getHypoTokens(const Hypo* hypo, long long startTimeMs,
                                                 float framesPerSecond) const {
    const Ref<DictExt> forms = dictionary_ ? dictionary_->getDictExt() : nullptr;
    const float secondsPerFrame = 1.0f / framesPerSecond;
    const auto timeOf = [&](int frame) {
        const float ms = static_cast<float>(frame) * 1000.0f * secondsPerFrame + 0.5f;
        return startTimeMs + saturate<long long>(ms);
    };
    Tokens tokens;
    tokens.ensureCapacity(static_cast<std::size_t>(hypo->items.size()));
    for (int i = 0; i < hypo->items.size(); ++i) {
        const HypoItem& item = hypo->items[i];
        const String internal = hypo->getWord(static_cast<unsigned short>(i));
        const long long end = timeOf(item.to + 1);
        tokens.pushBack(ResultToken::construct(
            item.isAutoPunct ? end : timeOf(item.from), end, item.confidence.toFloat(), internal,
            forms ? forms->getSpokenForm(item.word) : internal,
            forms ? forms->getWrittenForm(item.word) : internal, !item.isFiller,
            ResultToken::CaseKeep, 0, item.isAutoPunct, nullptr));
    }
    return tokens;
}

void ResultFilter::filterPartial(PartialResultTokenSequence* sequence) const {
    Tokens kept;
    int finalizedN = 0;
    const Tokens& tokens = sequence->getTokens();
    for (int i = 0; i < tokens.size(); ++i) {
        if (tokens[i]->isGrammarToken()) kept.pushBack(tokens[i]);
        if (i + 1 == sequence->getFinalizedTokenN()) finalizedN = kept.size();
    }
    sequence->set(kept, finalizedN, sequence->isPartial());
}

void ResultFilter::filter(Tokens& tokens) const {
    const auto sequence = PartialResultTokenSequence::construct(tokens, tokens.size(), false);
    filterPartial(sequence.get());
    tokens = sequence->getTokens();
}

void ResultFilter::filter(Tokens& tokens, const Hypo* hypo, long long startTimeMs,
                          float framesPerSecond, bool isPartial) const {
    tokens = getHypoTokens(hypo, startTimeMs, framesPerSecond);
    const auto sequence = PartialResultTokenSequence::construct(tokens, tokens.size(), isPartial);
    filterPartial(sequence.get());
    tokens = sequence->getTokens();
}

ResultFilter::Tokens ResultFilter::filter(const Hypo* hypo, long long startTimeMs,
                                          float framesPerSecond, bool isPartial) const {
    Tokens tokens;
    filter(tokens, hypo, startTimeMs, framesPerSecond, isPartial);
    return tokens;
}

Ref<PartialResultTokenSequence> ResultFilter::renderTokensPartial(
    const PartialResultTokenSequence* sequence, int caseRule, int flags) {
    Tokens rendered;
    for (const Ref<ResultToken>& token : sequence->getTokens()) {
        String text = applyCase(token->getWrittenForm(), caseRule);
        if (needsSpace(flags, token->getSpacingFlags())) text = String(" ") + text;
        rendered.pushBack(token->withWrittenForm(text));
        caseRule = token->getNextTokenCase();
        flags = token->getSpacingFlags();
    }
    return PartialResultTokenSequence::construct(rendered, sequence->getFinalizedTokenN(),
                                                 sequence->isPartial());
}

ResultFilter::Tokens ResultFilter::renderTokens(const Tokens& tokens, int caseRule, int flags) {
    const auto sequence = PartialResultTokenSequence::construct(tokens, tokens.size(), false);
    return renderTokensPartial(sequence.get(), caseRule, flags)->getTokens();
}

String ResultFilter::concatTokens(const Tokens& tokens) {
    StringBuffer text;
    for (const Ref<ResultToken>& token : tokens) text->append(token->getWrittenForm());
    return text;
}

Ref<PartialResultConcatenation> ResultFilter::concatTokensPartial(
    const PartialResultTokenSequence* sequence) {
    int finalizedN = 0;
    for (int i = 0; i < sequence->getFinalizedTokenN(); ++i) {
        finalizedN += sequence->getTokens()[i]->getWrittenForm().length();
    }
    return PartialResultConcatenation::construct(concatTokens(sequence->getTokens()), finalizedN,
                                                 sequence->isPartial());
}

}  // namespace QEL
