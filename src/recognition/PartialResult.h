#pragma once

#include "recognition/ResultToken.h"

namespace QEL {

/// The tokens of a result, and how many at the beginning can't change any more. In a complete
/// result no token can change.
class PartialResultTokenSequence : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/PartialResultTokenSequence", RefObject)

public:
    static Ref<PartialResultTokenSequence> construct(const Array<Ref<ResultToken>>& tokens,
                                                     int finalizedTokenN, bool isPartial);
    void set(const Array<Ref<ResultToken>>& tokens, int finalizedTokenN, bool isPartial);

    const Array<Ref<ResultToken>>& getTokens() const { return tokens_; }
    int getFinalizedTokenN() const { return finalizedTokenN_; }
    bool isPartial() const { return isPartial_; }

private:
    Array<Ref<ResultToken>> tokens_;
    int finalizedTokenN_ = 0;
    bool isPartial_ = false;
};

/// The text of a result, and how much of its beginning can't change any more.
class PartialResultConcatenation : public RefObject {
public:
    static Ref<PartialResultConcatenation> construct(String text, int finalizedCharN,
                                                     bool isPartial);
    void set(String text, int finalizedCharN, bool isPartial);

    const String& getText() const { return text_; }
    int getFinalizedCharN() const { return finalizedCharN_; }
    bool isPartial() const { return isPartial_; }

private:
    String text_;
    int finalizedCharN_ = 0;
    bool isPartial_ = false;
};

}  // namespace QEL
