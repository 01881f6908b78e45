/*
 * Builds and refills two snapshots of a recognition result, one made of tokens and one of text,
 * each with the length of the beginning that is final. The construct functions create an empty
 * object and leave the rest to set(), so its checks hold for new and reused objects alike.
 */
#include "recognition/PartialResult.h"

#include "base/Exception.h"

namespace QEL {

Ref<PartialResultTokenSequence> PartialResultTokenSequence::construct(
    const Array<Ref<ResultToken>>& tokens, int finalizedTokenN, bool isPartial) {
    const Ref<PartialResultTokenSequence> sequence(new PartialResultTokenSequence);
    sequence->set(tokens, finalizedTokenN, isPartial);
    return sequence;
}

void PartialResultTokenSequence::set(const Array<Ref<ResultToken>>& tokens, int finalizedTokenN,
                                     bool isPartial) {
    const int totalTokenN = tokens.size();
    // With 5 tokens, a partial result may have 0 to 5 final ones, and a complete result needs
    // exactly 5.
    QEL_ASSERT(isPartial ? 0 <= finalizedTokenN && finalizedTokenN <= totalTokenN
                         : finalizedTokenN == totalTokenN);
    tokens_ = tokens;
    finalizedTokenN_ = finalizedTokenN;
    isPartial_ = isPartial;
}

Ref<PartialResultConcatenation> PartialResultConcatenation::construct(String text,
                                                                      int finalizedCharN,
                                                                      bool isPartial) {
    const Ref<PartialResultConcatenation> result(new PartialResultConcatenation);
    result->set(text, finalizedCharN, isPartial);
    return result;
}

void PartialResultConcatenation::set(String text, int finalizedCharN, bool isPartial) {
    const int totalCharN = text.length();
    QEL_ASSERT(isPartial ? finalizedCharN <= totalCharN : finalizedCharN == totalCharN);
    text_ = text;
    finalizedCharN_ = finalizedCharN;
    isPartial_ = isPartial;
}

}  // namespace QEL
