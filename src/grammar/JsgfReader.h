#pragma once

#include "base/Array.h"
#include "base/IReader.h"
#include "base/IndexSet.h"
#include "grammar/Rule.h"

namespace QEL {

/// Whether grammar names may hold the character, besides dots.
bool isJavaLetter(unsigned short c);

/// Reads JSGF text statement by statement. What is wrong with the text arrives as a
/// `GrammarException` that names the line. Not to be used after that.
class JsgfReader : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/grammar/JsgfReader", RefObject)

public:
    /// What `readRule` answers for an import.
    static constexpr const char* kImport = "JSGF_IMPORT";

    JsgfReader(IReader* source, int firstLine);

    /// The words after "#JSGF": the version and perhaps character set and locale. Empty when the
    /// text has no header.
    Array<String> readHeader();
    String readGrammarName();
    /// Reads an import or a rule, which is then in `getRule`. Returns the rule's name, `kImport`,
    /// or null at the end.
    String readRule();
    /// Reads an expansion up to ";" or the end. Null when it is empty.
    Ref<IRule> parseSubrule(const String& ruleName);

    const Ref<IRule>& getRule() const { return rule_; }
    bool isPublic() const { return isPublic_; }
    /// The last one read; null without any.
    const String& getDocComment() const { return docComment_; }
    /// The names that the last rule refers to.
    Array<String> getRuleReferences() const { return references_.getKeys(); }
    /// What stands behind "@word " in all doc comments so far.
    const Array<String>& getWords() const { return words_; }

    /// Where the last statement began, also when it is wrong. What is missing at its end may be
    /// noticed much later.
    int getStatementLine() const { return statementLine_; }
    /// Where the first tag begins that goes on in the next line, or 0. Its '}' may be missing, and
    /// rules may be hidden in it.
    int getLongTagLine() const { return longTagLine_; }

    static void ensureIsLegalGrammarName(const String& name);

    // What the statements are read with. A line break is one '\n', and the end is -1.
    using Character = unsigned short;
    int nextChar();
    /// Gives back one character, or nothing for -1.
    void unread(int c);
    /// Reads the text. Where it differs, only the differing character is given back.
    bool gobble(const char* text);
    /// The text before the character, which is read too. A backslash makes any character part of
    /// the text.
    String expectChar(Character expected, bool keepEscapes);
    /// The text before the bracket that closes a group whose opening one was read.
    String balanceBracket(Character open, Character close);
    void skipWhitespace();
    // Comments, after their first two characters.
    int nextCommentChar();
    int skipSlashSlashComment();
    void skipSlashStarComment();
    void skipDocComment();
    /// Whether the character ends a word without quotes.
    static bool isSpecialCharacter(int c);
    /// Refuses the text at the present place.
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
    /// Skips a comment of which "/" was read. False, and nothing else read, when it is none.
    bool skipComment();
    /// The name up to ">".
    String readName();
    /// Skips to the bracket that closes a group. Comments leave the group's text, which is then
    /// made anew in `copy`.
    ArrayRange<Character> readGroup(Character open, Character close, Array<Character>& copy);

    BuiltRule parse(Character close);
    BuiltRule parseGroup(Character open, Character close);
    String readTag();
    /// An unquoted token whose first character was read.
    String readToken();
    float readWeight();
    void push(const Ref<IRule>& rule, int height);
    /// Makes a sequence of the items from an index on when there are several.
    void joinSequence(int first);
    BuiltRule popAlternatives(int first, const Array<float>& weights);

    Array<Character> text_;  ///< Each line break is a line feed.
    Cursor at_;
    int statementLine_;
    int longTagLine_ = 0;
    int groupDepth_ = 0;
    Array<BuiltRule> items_;        ///< Of all open levels.
    IndexSet<int, String> tokens_;  ///< Large grammars say the same words again and again.

    String ruleName_;
    IndexSet<int, String> references_;
    bool isPublic_ = false;
    Ref<IRule> rule_;
    String docComment_;
    Array<String> words_;
};

}  // namespace QEL
