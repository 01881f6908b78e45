#pragma once

#include "base/CharSet.h"
#include "base/IInputStream.h"
#include "grammar/Rule.h"
#include "grammar/RuleGrammarAbnf.h"

namespace QEL {

/// Reads W3C ABNF text. What is wrong with the text arrives as an exception that names the line.
class AbnfReader : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/AbnfReader", RefObject)

public:
    /// The URL gives the grammar its name. `charSet` may be null when the text has a header that
    /// names one.
    static Ref<AbnfReader> construct(URL* url, IInputStream* in, IGrammarSet* set,
                                     CharSet* charSet);

    /// Reads the text at the first call and puts the grammar into the set, as a top-level one.
    Ref<RuleGrammarAbnf> getRuleGrammar();
    /// Reads the text without putting the grammar into a set.
    Ref<RuleGrammarAbnf> readAbnfGrammar();

    /// Whether the character may stand in a word without quotes. The first character of a word must
    /// be a letter.
    static bool isNmtokenPart(unsigned short c);

private:
    using Character = unsigned short;

    AbnfReader(URL* url, IInputStream* in, IGrammarSet* set, CharSet* charSet);

    /// Reads the whole text, then its header. Returns the encoding that this names, or null.
    String readText();
    void readSelfIdentHeader();

    int lineAt(const Character* place) const;
    /// A message that says what is wrong and in which line.
    String describe(const String& detail, const Character* place = nullptr) const;
    [[noreturn]] void refuse(const String& detail, const Character* place = nullptr) const;
    [[noreturn]] void refuseEnd() const;

    int peek() const { return next_ == end_ ? -1 : *next_; }
    bool skip(Character c);
    void consumeWhiteSpaces();
    void consumeWhiteSpacesAndComments();
    String readUntil(const char* stops);
    /// Reads a name of up to 15 letters and "-". When there is none, reads nothing and returns
    /// null.
    String readName();
    String readNmtoken();
    String readRuleName();
    bool readNumber(double& value);
    /// Reads a number between two "/", if there is one.
    bool readOptionalNumber(double& value);
    bool readQuoted();

    bool readDeclaration(RuleGrammarAbnf& grammar);
    bool readNextRuleDefinition(RuleGrammarAbnf& grammar);
    BuiltRule readRuleExpension();
    BuiltRule readRuleAlternative();
    BuiltRule readSequenceElement();
    BuiltRule readSubExpension();
    BuiltRule readRuleRef();
    BuiltRule readRepeat(const BuiltRule& body);
    BuiltRule built(const Ref<IRule>& rule, int height) const;

    const Ref<IInputStream> in_;
    const Ref<URL> url_;
    const Ref<IGrammarSet> set_;
    const Ref<CharSet> charSet_;
    Ref<RuleGrammarAbnf> grammar_;
    RuleGrammarAbnf* reading_ = nullptr;
    Array<Character> text_;
    const Character* next_ = nullptr;
    const Character* end_ = nullptr;
    int depth_ = 0;
};

}  // namespace QEL
