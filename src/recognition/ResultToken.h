/*
 * Holds one word of a result: its times, its confidence, three forms of its text, and hints for
 * joining it with its neighbours. The constructor is private, so tokens come from construct,
 * readAndConstruct or withWrittenForm, and the rest of the public methods only read or write out
 * the fields.
 */
#pragma once

#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "util/Properties.h"

namespace QEL {

/// A word of a result, with its times in milliseconds. It never changes.
class ResultToken : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ResultToken", RefObject)

public:
    /// How the next token's first letters are changed.
    enum Case { CaseKeep = 10, CaseCapitalize = 11, CaseUpper = 12, CaseLower = 13 };
    // Each flag is a bit of its own, so they can be combined: NoSpaceBefore and JoinSameKind
    // together are 1 + 4 = 5. write stores the number itself, as it does for Case, so other values
    // here would change the meaning of tokens already stored.
    enum Spacing { NoSpaceBefore = 1, NoSpaceAfter = 2, JoinSameKind = 4 };

    static Ref<ResultToken> construct(long long startTime, long long endTime, float confidence,
                                      const String& internal, const String& spoken,
                                      const String& written, bool isGrammarToken, int nextTokenCase,
                                      int spacingFlags, bool autoPunct, Properties* properties);
    static Ref<ResultToken> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ResultToken>(); }
    void write(ObjectOutputStream* out) const;

    long long getStartTime() const { return startTime_; }
    long long getEndTime() const { return endTime_; }
    float getConfidence() const { return confidence_; }
    const String& getInternalForm() const { return internal_; }
    const String& getSpokenForm() const { return spoken_; }
    const String& getWrittenForm() const { return written_; }
    /// Returns false for silence and noise.
    bool isGrammarToken() const { return isGrammarToken_; }
    int getNextTokenCase() const { return nextTokenCase_; }
    int getSpacingFlags() const { return spacingFlags_; }
    bool isAutoPunct() const { return autoPunct_; }
    // The token can't be given other properties, but the Ref leads to an object that isn't const
    // and that copies made by withWrittenForm share.
    const Ref<Properties>& getProperties() const { return properties_; }
    /// A copy of the token with another written form.
    Ref<ResultToken> withWrittenForm(const String& text) const;

    String toString() const override { return written_; }
    String toXmlString() const;

private:
    ResultToken() = default;

    String internal_;
    String spoken_;
    String written_;
    long long startTime_ = 0;
    long long endTime_ = 0;
    float confidence_ = 0;
    bool isGrammarToken_ = false;
    int nextTokenCase_ = CaseKeep;
    int spacingFlags_ = 0;
    bool autoPunct_ = false;
    Ref<Properties> properties_;
};

}  // namespace QEL
