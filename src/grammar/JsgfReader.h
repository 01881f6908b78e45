#pragma once

#include "base/Array.h"
#include "base/IReader.h"
#include "base/IndexSet.h"
#include "grammar/Rule.h"

namespace QEL {

/// Whether the character may stand in the name of a grammar, besides dots.
bool isJavaLetter(unsigned short c);

/// Reads JSGF text statement by statement. What is wrong with the text arrives as a
/// `GrammarException` that names the line. Not to be used after that.
class JsgfReader : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/JsgfReader", RefObject)

public:
    /// `readRule` returns this for an import.
    static constexpr const char* kImport = "JSGF_IMPORT";

    JsgfReader(IReader* source, int firstLine);

    /// The words after "#JSGF": the version and perhaps character set and locale. Empty when the
    /// text has no header.
    Array<String> readHeader();
    String readGrammarName();
    /// Reads the next import or rule; `getRule` then has the rule. Returns the rule's name,
    /// `kImport` for an import, or null at the end.
    String readRule();
    /// Reads an expansion up to ";" or the end. Null when it is empty.
    Ref<IRule> parseSubrule(const String& ruleName);

    const Ref<IRule>& getRule() const { return rule_; }
    bool isPublic() const { return isPublic_; }
    /// The documentation comment that was read last; null without any.
    const String& getDocComment() const { return docComment_; }
    /// The names that the last rule refers to.
    Array<String> getRuleReferences() const { return references_.getKeys(); }
    /// What stands behind "@word " in all doc comments so far.
    const Array<String>& getWords() const { return words_; }

    /// The line in which the last statement began, even if it is wrong. Something missing at its
    /// end may be noticed much later.
    int getStatementLine() const { return statementLine_; }
    /// The line of the first tag that goes on in the next line, or 0. Its '}' may be missing, and
    /// the tag may swallow rules.
    int getLongTagLine() const { return longTagLine_; }

    static void ensureIsLegalGrammarName(const String& name);

    // How statements are read. Every line break is a single '\n', and the end of the text is -1.
    using Character = unsigned short;
    int nextChar();
    /// Gives back one character, or nothing for -1.
    void unread(int c);
    /// Reads this text. Where the grammar differs from it, stops before the differing character.
    bool gobble(const char* text);
    /// Reads up to the character, and returns what stands before it. A backslash makes any
    /// character part of the text.
    String expectChar(Character expected, bool keepEscapes);
    /// Reads up to the bracket that closes a group, and returns what stands before it. The opening
    /// bracket was read before.
    String balanceBracket(Character open, Character close);
    void skipWhitespace();
    // These read comments, whose first two characters were read before.
    int nextCommentChar();
    int skipSlashSlashComment();
    void skipSlashStarComment();
    void skipDocComment();
    /// Whether the character ends a word without quotes.
    static bool isSpecialCharacter(int c);
    /// Throws an error that names the present line.
    [[noreturn]] void throwException(const String& message) const;

private:
    /// Where the reader is in a text.
    struct Cursor {
        const Character* next = nullptr;
        const Character* end = nullptr;
        const Character* lineBegin = nullptr;
        int pushedBack = -1;
        int line = 0;
    };

    void collectWords(const String& line);
    /// Skips a comment whose "/" was read before. When it is none, returns false and reads nothing.
    bool skipComment();
    /// Reads a name up to ">".
    String readName();
    /// Reads up to the bracket that closes a group, and returns what stands before it. When there
    /// are comments in it, the text without them is made in `copy`.
    ArrayRange<Character> readGroup(Character open, Character close, Array<Character>& copy);

    BuiltRule parse(Character close);
    BuiltRule parseGroup(Character open, Character close);
    String readTag();
    /// Reads an unquoted token whose first character was read before.
    String readToken();
    float readWeight();
    void push(const Ref<IRule>& rule, int height);
    /// Joins the items from `first` on into a sequence, if there are several.
    void joinSequence(int first);
    BuiltRule popAlternatives(int first, const Array<float>& weights);

    Array<Character> text_;  ///< Each line break is a line feed.
    Cursor at_;
    int statementLine_;
    int longTagLine_ = 0;
    int groupDepth_ = 0;
    Array<BuiltRule> items_;  ///< The items of all groups that are open.
    /// Keeps each word once, since large grammars say the same words again and again.
    IndexSet<int, String> tokens_;

    String ruleName_;
    IndexSet<int, String> references_;
    bool isPublic_ = false;
    Ref<IRule> rule_;
    String docComment_;
    Array<String> words_;
};

}  // namespace QEL
