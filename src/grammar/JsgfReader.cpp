/*
 * Turns JSGF text into rule trees, one statement per call. The constructor loads the whole text; a
 * caller then takes the header, the grammar name and the rules in the order of the text, since
 * reading moves one shared cursor. An expansion is parsed over a stack of finished items: tokens,
 * names and groups are pushed, operators wrap the last item, and the end of an alternative joins
 * its items. For a bracketed group the cursor is moved into the group's own text and put back
 * afterwards.
 */
#include "grammar/JsgfReader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "base/Log.h"
#include "base/StringBuffer.h"
#include "base/SyntaxTable.h"
#include "base/Tokenizer.h"
#include "base/UtfPackage.h"

namespace QEL {

namespace {

using Character = unsigned short;

constexpr const char* kBodyMessage =
    "Grammar body should be: import <ruleName>; || [public] <ruleName> = expansion;";
constexpr const char* kFirstStatementMessage =
    "Missing 'grammar <grammarName>' as first statement.";

// Between the space and U+2000 nothing is looked up, so a no-break space (U+00A0) counts as part
// of a word.
bool isBlank(int c) {
    // Nearly all others are letters.
    return c >= 0 && (c <= ' ' || c >= 0x2000) && SyntaxTable::isUnicodeWhitespace(Character(c));
}

bool endsToken(Character c) { return JsgfReader::isSpecialCharacter(c) || isBlank(c); }

// Encodes in two passes: the first counts the bytes, the second writes into a text of just that
// size, so both must agree on the length of each character. A zero takes two bytes, as a single
// zero byte would end the text. The halves of a surrogate pair take three bytes each.
String textOf(const Character* begin, const Character* end) {
    std::size_t n = 0;
    for (const Character* p = begin; p != end; ++p) {
        n += *p >= 0x800 ? 3 : *p >= 0x80 || *p == 0 ? 2 : 1;
    }
    StringObj* text = StringObj::create(n);
    char* out = text->data();
    for (const Character* p = begin; p != end; ++p) {
        if (*p < 0x80 && *p) {
            *out++ = static_cast<char>(*p);
        } else {
            out += UtfPackage::unicode2utf(out, *p);
        }
    }
    return String(text);
}

String textOf(int c) { return c < 0 ? String("") : String::utfValueOf_(Character(c)); }

}  // namespace

bool isJavaLetter(unsigned short c) { return SyntaxTable::isANSIAlNum(c) || c == '_' || c == '$'; }

JsgfReader::JsgfReader(IReader* source, int firstLine) : statementLine_(firstLine) {
    constexpr int kBlock = 4096;
    // A block that comes back short marks the end. With 5000 characters the first read gives 4096,
    // the second 904, and the loop stops.
    for (int n = kBlock; n == kBlock;) {
        const int size = text_.size();
        text_.resize(size + kBlock);
        n = source->read(text_.data() + size, kBlock);
        text_.resize(size + n);
    }
    constexpr Character kByteOrderMark = 0xFEFF;
    // Left in place, the mark would hide the "#" of the header from readHeader.
    if (!text_.empty() && text_[0] == kByteOrderMark) text_.removeElement(text_.begin());
    // Compacts in place: a CR before an LF is dropped and any other CR becomes an LF. Writing
    // never overtakes reading, and what stands before the first CR is not touched.
    Character* end = std::find(text_.begin(), text_.end(), Character{'\r'});
    for (const Character* p = end; p != text_.end(); ++p) {
        const bool isPair = *p == '\r' && p + 1 != text_.end() && p[1] == '\n';
        if (!isPair) *end++ = *p == '\r' ? '\n' : *p;
    }
    text_.resize(static_cast<int>(end - text_.begin()));
    text_.minimizeCapacity();
    // The cursor points into text_, so it is set only after the last change of its size and
    // storage.
    at_ = {text_.begin(), text_.end(), text_.begin(), -1, firstLine};
}

bool JsgfReader::isSpecialCharacter(int c) {
    switch (c) {
        case '(':
        case ')':
        case '*':
        case '+':
        case ';':
        case '<':
        case '=':
        case '>':
        case '[':
        case ']':
        case '{':
        case '|':
        case '}':
            return true;
        default:
            return false;
    }
}

// Shows the line only as far as it was read. In the first line of a group it begins with the
// group's text, not with the real start of the line.
void JsgfReader::throwException(const String& message) const {
    QEL_THROW(GrammarException, "SyntaxError: " + message + "    In line " +
                                    String::valueOf(at_.line) + ": " +
                                    textOf(at_.lineBegin, at_.next));
}

int JsgfReader::nextChar() {
    // A character that was given back is not counted again: if it is a line break, the line has
    // already moved on.
    if (at_.pushedBack >= 0) return std::exchange(at_.pushedBack, -1);
    if (at_.next == at_.end) return -1;
    const Character c = *at_.next++;
    if (c == '\n') {
        ++at_.line;
        at_.lineBegin = at_.next;
    }
    return c;
}

// There is room for one character, so a read has to come between two calls. Giving back -1 leaves
// the place empty.
void JsgfReader::unread(int c) {
    if (at_.pushedBack >= 0) {
        Log::getErr()->write("JsgfReader:: Lost one character due to double pushBack!\n");
    }
    at_.pushedBack = c;
}

bool JsgfReader::gobble(const char* text) {
    for (; *text; ++text) {
        const int c = nextChar();
        if (c == *text) continue;
        // The characters that did match stay read; callers here throw in that case.
        unread(c);
        return false;
    }
    return true;
}

// The character behind a backslash is not compared: `a\}b}` read up to '}' gives `a}b`, or `a\}b`
// when escapes are kept. Comments are not recognised here.
String JsgfReader::expectChar(Character expected, bool keepEscapes) {
    StringBuffer text(32);
    for (int c; (c = nextChar()) != expected;) {
        if (c == '\\') {
            if (keepEscapes) text->append("\\");
            c = nextChar();
        }
        // Also reached when a backslash is the last character of the text.
        if (c < 0) throwException("Missing " + textOf(expected) + " after:" + text);
        text->utfAppend_(Character(c));
    }
    return text;
}

void JsgfReader::skipWhitespace() {
    int c;
    do {
        c = nextChar();
    } while (isBlank(c));
    unread(c);
}

int JsgfReader::nextCommentChar() {
    const int c = nextChar();
    if (c < 0) throwException("Unexpected EOF in comment (check for missing */)");
    return c;
}

// Takes the line break along. The end of the text may close such a comment, too.
int JsgfReader::skipSlashSlashComment() {
    int c;
    do {
        c = nextChar();
    } while (c >= 0 && c != '\n');
    return c;
}

void JsgfReader::skipSlashStarComment() {
    int c = nextCommentChar();
    if (c == '*') return skipDocComment();
    for (;;) {
        c = nextCommentChar();
        bool star = false;
        for (; c == '*'; c = nextCommentChar()) star = true;
        if (star && c == '/') return;
    }
}

void JsgfReader::skipDocComment() {
    int c = nextCommentChar();
    while (c == '*') c = nextCommentChar();
    if (c == '/') {
        docComment_ = String();
        return;
    }
    StringBuffer text(128);
    StringBuffer words(64);  // What stands behind an "@" in the present line.
    const auto endLine = [&] {
        if (words->getByteLength()) collectWords(words);
        words->setLength(0);
    };
    const auto keep = [&](int kept) {
        text->utfAppend_(Character(kept));
        if (words->getByteLength() || kept == '@') {
            // Other blanks become spaces, because the mark that collectWords looks for ends with a
            // space.
            words->utfAppend_(isBlank(kept) ? ' ' : Character(kept));
        }
    };
    // Lines begin with blanks, all but the first also with a margin of "*" and blanks behind it.
    enum { BeforeMargin, BehindMargin, InText } place = BehindMargin;
    for (;; c = nextCommentChar()) {
        if (c == '\n') {
            endLine();
            text->append("\n");
            place = BeforeMargin;
        } else if (c == '*') {
            while (c == '*') c = nextCommentChar();
            if (c == '/') break;
            // The loop reads this character again, so a line break or a letter gets its usual
            // treatment.
            unread(c);
            if (place == BeforeMargin) {
                place = BehindMargin;
            } else if (c != '\n') {
                // A run of stars within the text is kept as a single one; at the end of a line it
                // is dropped.
                place = InText;
                keep('*');
            }
        } else if (place == InText || !isBlank(c)) {
            place = InText;
            keep(c);
        }
    }
    // The last line may end with the comment instead of a line break.
    endLine();
    docComment_ = String(text).trim();
}

// Each entry reaches up to the next mark: "@word a @word b" gives "a " and "b".
void JsgfReader::collectWords(const String& line) {
    static constexpr char kMark[] = "@word ";
    const char* p = std::strstr(line.utf8(), kMark);
    while (p) {
        p += std::strlen(kMark);
        const char* next = std::strstr(p, kMark);
        words_.pushBack(next ? String(p, static_cast<std::size_t>(next - p)) : String(p));
        p = next;
    }
}

bool JsgfReader::skipComment() {
    const int c = nextChar();
    if (c == '/') {
        skipSlashSlashComment();
    } else if (c == '*') {
        skipSlashStarComment();
    } else {
        // The "/" itself stays read. The caller decides what it means: a weight in parse, an error
        // between statements.
        unread(c);
        return false;
    }
    return true;
}

Array<String> JsgfReader::readHeader() {
    skipWhitespace();
    const int c = nextChar();
    if (c != '#') {
        unread(c);
        return {};
    }
    // From "#JSGF a b c;" come four words. The first is checked and removed, so three are
    // returned.
    Array<String> words = Tokenizer::constructStringArray(expectChar(';', true));
    if (words.empty() || !(words[0] == "JSGF")) {
        throwException("No #JSGF header (missing JSGF keyword)");
    }
    if (words.size() < 2) throwException("Missing JSGF version number");
    if (words.size() > 4) throwException("unexpected header-element " + words[4]);
    words.removeElement(words.begin());
    return words;
}

String JsgfReader::readGrammarName() {
    // Starts afresh, so that getDocComment afterwards gives only a comment from before the
    // grammar's name.
    docComment_ = String();
    for (;;) {
        const int c = nextChar();
        if (c <= 0) {
            throwException("Unexpected EOF, missing 'grammar <grammarName>' as first statement.");
        }
        if (isBlank(c) || (c == '/' && skipComment())) continue;
        // Taken before the name is read, since the name may stand in a later line.
        const int line = at_.line;
        if (c != 'g' || !gobble("rammar")) throwException(kFirstStatementMessage);
        statementLine_ = line;
        const String name = expectChar(';', false).trim();
        ensureIsLegalGrammarName(name);
        return name;
    }
}

// Throws a plain Exception without a line, as a static method has no cursor to ask.
void JsgfReader::ensureIsLegalGrammarName(const String& name) {
    if (!*name.utf8()) QEL_THROW(Exception, "Illegal null or empty grammar name.");
    for (const char* p = name.utf8(); *p;) {
        int n;
        const Character c = UtfPackage::utf2unicode(p, n);
        p += n;
        if (c == '.' || isJavaLetter(c)) continue;
        QEL_THROW(Exception, "illegal char " + String::valueOf(int{c}) + " in grammar name");
    }
}

String JsgfReader::readName() {
    const String name = expectChar('>', false).trim();
    if (!RuleName::isLegalRuleName(name)) throwException("Illegal rule name:" + name);
    return name;
}

// `result` tells how far the statement has come: null at first, kImport behind that keyword, else
// the rule's name. An import returns right behind its ">", and the next call skips the ";" like a
// blank. It also leaves isPublic_ as it was.
String JsgfReader::readRule() {
    references_.removeAllElements();
    docComment_ = String();
    String result;
    bool isPublic = false;
    for (;;) {
        const int c = nextChar();
        const bool isImport = result == kImport;
        // A zero character counts as the end of the text, too.
        if (c <= 0) {
            if (result.isNull()) return result;
            if (isImport) throwException("Illegal import statement");
            throwException("Empty rule expansion rule " + result);
        }
        if (isBlank(c) || c == ';' || (c == '/' && skipComment())) continue;
        // Stays fixed once "public" was read, so it names that line even if the rule's name
        // follows later.
        if (result.isNull() && !isPublic) statementLine_ = at_.line;
        if (c == 'i') {
            if (!gobble("mport")) throwException(kBodyMessage);
            if (!result.isNull()) throwException("Illegal import statement");
            result = kImport;
        } else if (c == 'p') {
            if (!gobble("ublic")) throwException(kBodyMessage);
            isPublic = true;
        } else if (c == '<') {
            ruleName_ = readName();
            if (ruleName_ == "VOID" || ruleName_ == "NULL") {
                throwException("Illegal definition of reserved rulename:" + ruleName_);
            }
            if (isImport) {
                const Ref<RuleName> name(new RuleName(ruleName_));
                // Only a dot gives the name a grammar part: <a.b.*> has the grammar a.b and
                // passes, <b> is refused.
                if (name->grammarName.isNull()) {
                    throwException("Illegal import statement (missing rulename or '*' ?):" +
                                   ruleName_);
                }
                rule_ = name;
                return result;
            }
            if (!result.isNull()) throwException("Multiple rulenames without '='");
            result = ruleName_;
            isPublic_ = isPublic;
        } else if (c == '=') {
            if (result.isNull()) throwException("Missing rule name");
            if (isImport) throwException("Unexpected '=' after import statement.");
            const Ref<IRule> rule = parseSubrule(result);
            if (!rule) throwException("Empty rule expansion rule " + result);
            rule_ = rule;
            return result;
        } else if (isImport) {
            throwException("Illegal import statement. Missing '<' name '>' in import name?");
        } else {
            throwException("Unexpected character '" + textOf(c) + "' in grammar body.");
        }
    }
}

// Leaves references_ alone, so a direct call adds its names to those of the rule before. readRule
// empties the list itself.
Ref<IRule> JsgfReader::parseSubrule(const String& ruleName) {
    ruleName_ = ruleName;
    items_.resize(0);
    return parse(0).rule;
}

// The one place where items are added. Checking the height here bounds the recursion of later
// walks over the tree.
void JsgfReader::push(const Ref<IRule>& rule, int height) {
    if (height > kMaxRuleDepth) throwException("rule nested too deeply");
    items_.pushBack({rule, height});
}

void JsgfReader::joinSequence(int first) {
    // A single item stays as it is: "a" remains a token of height 1, while "a b" becomes a
    // sequence of height 2.
    if (items_.size() - first < 2) return;
    int height;
    Array<Ref<IRule>> rules = takeRules(items_, first, height);
    push(new RuleSequence(std::move(rules)), height + 1);
}

/// Reads an expansion up to the end of the text or a ";". Within a group, `close` is its closing
/// bracket, else 0.
BuiltRule JsgfReader::parse(Character close) {
    // Items below this one belong to the groups around and must stay. Whatever this call pushes is
    // taken off again before it returns.
    const int base = items_.size();
    int start = base;  // The first item of the present alternative.
    bool hasAlternatives = false;
    Array<float> weights;
    // Operators bind to the last item only: in "a b*" just b is repeated. They do not reach back
    // over a "|", so "a | *" is refused.
    const auto wrapLast = [&](const char* refusal, auto wrap) {
        if (items_.size() == start) throwException(refusal);
        const BuiltRule item = items_.takeBack();
        push(wrap(item.rule.get()), item.height + 1);
    };
    for (;;) {
        const int c = nextChar();
        if (c < 0) break;
        if (isBlank(c)) continue;
        switch (c) {
            case '/':
                // What is no comment is a weight, as in "/2/ a | /1/ b". Weights are gathered in
                // the order of the text and matched by number at the end. Without a "|" they have
                // no effect.
                if (!skipComment()) weights.pushBack(readWeight());
                continue;
            case '"':
                push(new RuleToken(expectChar('"', false)), 1);
                continue;
            case '(': {
                const BuiltRule group = parseGroup('(', ')');
                if (!group.rule) throwException("empty brackets ()");
                // A lone token keeps its brackets as a sequence of one, so "(a)" and "a" give
                // different trees. Other groups are pushed without a trace of their brackets.
                if (dynamicCast<RuleToken>(group.rule)) {
                    push(new RuleSequence(Array<Ref<IRule>>{group.rule}), group.height + 1);
                } else {
                    push(group.rule, group.height);
                }
                continue;
            }
            case '[': {
                const BuiltRule group = parseGroup('[', ']');
                if (!group.rule) throwException("empty brackets []");
                push(new RuleCount(group.rule.get(), IRuleCount::Optional), group.height + 1);
                continue;
            }
            case '<': {
                const String name = readName();
                // Takes the name as it is written, even <NULL> and <VOID>.
                references_.put(name);
                push(new RuleName(name), 1);
                continue;
            }
            case '*':
                wrapLast("unary operator * without associated rule.",
                         [](IRule* rule) { return new RuleCount(rule, IRuleCount::ZeroOrMore); });
                continue;
            case '+':
                wrapLast("unary operator + without associated rule.",
                         [](IRule* rule) { return new RuleCount(rule, IRuleCount::OnceOrMore); });
                continue;
            case '{':
                wrapLast("tag without associated rule.",
                         [this](IRule* rule) { return new RuleTag(rule, readTag()); });
                continue;
            case '|':
                if (items_.size() == start) throwException("empty alternative (e.g. xx | | yy)");
                joinSequence(start);
                start = items_.size();
                hasAlternatives = true;
                continue;
            case '=':
                throwException("Illegal use of '=' in rule expansion, missing ';'?");
            case ')':
            case ']':
            case '}':
            case '>':
                throwException("Unbalanced bracket: " + textOf(c));
            case ';':
                break;
            default:
                push(new RuleToken(readToken()), 1);
                continue;
        }
        if (close == 0) break;
        // Says so, since words behind the ";" would get lost without a message.
        const String before = textOf(at_.lineBegin, at_.next);
        // A line break among these blanks moves the start of the line, so the text for the message
        // was taken before. Blanks alone may follow the ";", as in "(a ;)".
        skipWhitespace();
        if (nextChar() >= 0) throwException("Missing " + textOf(close) + " after:" + before);
        break;
    }
    if (items_.size() == base) return {nullptr, 0};
    if (items_.size() == start) throwException("empty last (e.g. xxx | yyy | )");
    joinSequence(start);
    if (hasAlternatives) return popAlternatives(base, weights);
    const BuiltRule result = items_.back();
    items_.resize(base);
    return result;
}

BuiltRule JsgfReader::popAlternatives(int first, const Array<float>& weights) {
    int height;
    Array<Ref<IRule>> rules = takeRules(items_, first, height);
    // Either there are no weights, or as many as alternatives.
    if (!weights.empty() && weights.size() != rules.size()) {
        throwException("Mixed alternatives with and without spefified weight.");
    }
    Ref<IRule> rule;
    // The node knows no line, so its refusal is thrown anew as an error that names one.
    try {
        rule = new RuleAlternatives(std::move(rules), weights);
    } catch (const IllegalArgumentException& e) {
        throwException(e.message());
    }
    // Pushed just for the check of the height, then taken off again.
    push(rule, height + 1);
    const BuiltRule result = items_.back();
    items_.resize(first);
    return result;
}

BuiltRule JsgfReader::parseGroup(Character open, Character close) {
    // Bounds the recursion of the parser itself. The height would not do that: "((((a))))" has
    // height 2, however many brackets there are.
    if (++groupDepth_ > kMaxRuleDepth) throwException("rule nested too deeply");
    const int line = at_.line;
    Array<Character> copy;
    const ArrayRange<Character> text = readGroup(open, close, copy);
    // Taken behind the closing bracket, where reading goes on later. Meanwhile the cursor may
    // point into `copy`, which has to live until parse is done.
    const Cursor outer = at_;
    at_ = {text.begin(), text.end(), text.begin(), -1, line};
    const BuiltRule result = parse(close);
    at_ = outer;
    --groupDepth_;
    return result;
}

String JsgfReader::balanceBracket(Character open, Character close) {
    Array<Character> copy;
    const ArrayRange<Character> text = readGroup(open, close, copy);
    return textOf(text.begin(), text.end());
}

// Finds the matching bracket and leaves the text raw, escapes included, because parse reads it
// again. Brackets in quotes or tags do not count. Comments are taken out at the outermost group,
// so nested groups do not meet them again and the words of a doc comment are collected once.
ArrayRange<JsgfReader::Character> JsgfReader::readGroup(Character open, Character close,
                                                        Array<Character>& copy) {
    const Character* const begin = at_.next;
    // A character that was given back may not stand before `begin`, so the text has to be copied.
    bool isCopy = at_.pushedBack >= 0;
    const auto keep = [&](int c) {
        if (isCopy) copy.pushBack(Character(c));
    };
    const auto next = [&] {
        const int c = nextChar();
        if (c >= 0) return c;
        const String text = isCopy ? textOf(copy.begin(), copy.end()) : textOf(begin, at_.end);
        throwException("Missing " + textOf(close) + " after:" + text);
    };
    const auto keepUntil = [&](Character end) {
        const Character* const from = at_.next;
        for (;;) {
            int c = nextChar();
            const bool isEscaped = c == '\\';
            if (isEscaped) {
                keep(c);
                c = nextChar();
            }
            if (c < 0) throwException("Missing " + textOf(end) + " after:" + textOf(from, at_.end));
            keep(c);
            if (c == end && !isEscaped) return;
        }
    };
    for (int depth = 1;;) {
        const int c = next();
        if (c == '/') {
            const Character* const comment = at_.next - 1;
            const int line = at_.line;
            if (!skipComment()) {
                keep(c);
                continue;
            }
            if (!isCopy) copy = Array<Character>(ArrayRange<Character>{begin, comment});
            isCopy = true;
            // Line breaks are kept: they hold apart what the comment stood between, and lines keep
            // their numbers.
            for (int i = line; i < at_.line; ++i) keep('\n');
            if (line == at_.line) keep(' ');
            continue;
        }
        // Counts only brackets of the given kind. A "[" left open within round brackets is noticed
        // later, by parse.
        if (c == close && --depth == 0) break;
        if (c == open) ++depth;
        keep(c);
        if (c == '\\') {
            keep(next());
        } else if (c == '"') {
            keepUntil('"');
        } else if (c == '{') {
            keepUntil('}');
        }
    }
    if (isCopy) return copy;
    return {begin, at_.next - 1};
}

String JsgfReader::readTag() {
    const int line = at_.line;
    String text = expectChar('}', false);
    // Later tags of this kind leave the line of the first in place.
    if (longTagLine_ == 0 && at_.line != line) longTagLine_ = line;
    return text;
}

String JsgfReader::readToken() {
    // This also holds for a character that was given back, as the cursor already stands behind it.
    // The loop need not count lines, since a line break ends the word. A "/" does not: "a/b" is
    // one token.
    const Character* const begin = at_.next - 1;
    while (at_.next != at_.end && !endsToken(*at_.next)) ++at_.next;
    return tokens_.keyAt(tokens_.put(textOf(begin, at_.next)));
}

float JsgfReader::readWeight() {
    const String text = expectChar('/', false);
    double value;
    if (!text.getDouble(value)) throwException("Bad weight (not a number): " + text);
    const double estimate = value;
    // std::from_chars accepts no leading plus sign.
    const char* begin = text.utf8() + (*text.utf8() == '+');
    value = 0;
    // Out of range, std::from_chars leaves the value unchanged, so the first estimate is taken.
    if (std::from_chars(begin, begin + std::strlen(begin), value).ec ==
        std::errc::result_out_of_range) {
        value = estimate;
    }
    const auto weight = static_cast<float>(value);
    // Checked after the cast, since 1e39 is finite as a double but not as a float.
    if (!std::isfinite(weight)) throwException("Bad weight (not a number): " + text);
    if (value < 0) throwException("Bad weight (value < 0.0): " + text);
    return weight;
}

}  // namespace QEL
