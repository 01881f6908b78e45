/*
 * Turns ABNF text into a RuleGrammarAbnf by recursive descent. The stream is decoded into one
 * buffer, and the reading methods share a place in it, next_, which moves towards end_. Control
 * runs from the header through the declarations to the rules, whose expansions go from
 * alternatives to sequences to single elements, and back up for brackets. Each step hands up a
 * BuiltRule, a rule with its height, so that nesting stays bounded. Declarations have to be read
 * before the rules, because the root that they name makes its rule public.
 */
#include "grammar/AbnfReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/CharSetProvider.h"
#include "base/StreamTools.h"
#include "base/StringBuffer.h"
#include "grammar/GrammarEncoding.h"
#include "xml/Syntax.h"

namespace QEL {

namespace {

using Character = unsigned short;

// Counts are cast to unsigned short for RuleCount, and 65535 is the largest value of that type.
constexpr double kMaxRepeat = 65535;

String textBetween(const Character* begin, const Character* end) {
    StringBuffer text(static_cast<int>(end - begin) + 1);
    for (; begin != end; ++begin) text->utfAppend_(*begin);
    return text;
}

// A rule name without a URI. It serves for an empty group and as the first body of a tag.
Ref<IRule> special(const char* name) { return new RuleName(String(), name); }

}  // namespace

AbnfReader::AbnfReader(URL* url, IInputStream* in, IGrammarSet* set, CharSet* charSet)
    : in_(in), url_(url), set_(set), charSet_(charSet) {}

Ref<AbnfReader> AbnfReader::construct(URL* url, IInputStream* in, IGrammarSet* set,
                                      CharSet* charSet) {
    return new AbnfReader(url, in, set, charSet);
}

// Later calls return the grammar of the first without reading the stream again. grammar_ is set
// last, so it stays null when reading or putGrammar throws.
Ref<RuleGrammarAbnf> AbnfReader::getRuleGrammar() {
    if (grammar_) return grammar_;
    requireLoadable(set_.get());
    const Ref<RuleGrammarAbnf> grammar = readAbnfGrammar();
    set_->putGrammar(grammar.get(), true);
    return grammar_ = grammar;
}

Ref<RuleGrammarAbnf> AbnfReader::readAbnfGrammar() {
    const String encoding = readText();
    const Ref<RuleGrammarAbnf> grammar(new RuleGrammarAbnf(
        W3cGrammar::nameOf(*url_), checkedCast<GrammarSet>(set_.get())->getTokenVocab().get()));
    grammar->textEncoding = encoding;
    // readRuleRef records media types through this pointer, so it has to be set while rules are
    // read.
    reading_ = grammar.get();
    // The first word that is no keyword, such as "public", ends this loop and is left for the
    // rules.
    while (readDeclaration(*grammar)) {
    }
    while (readNextRuleDefinition(*grammar)) {
    }
    reading_ = nullptr;
    consumeWhiteSpacesAndComments();
    // The rule loop also ends at text that is no rule, so anything left here is an error.
    if (peek() >= 0) refuse(": Invalid rule definition");
    return grammar;
}

String AbnfReader::readText() {
    constexpr int kBlock = 4096;
    const Array<char> bytes = StreamTools::readData(in_.get(), 0);
    GrammarEncoding encoding = GrammarEncoding::of(bytes, charSet_);
    const bool isKnown(encoding.charSet);
    if (!isKnown) encoding.charSet = CharSetProvider::getLatin1CharSet();  // Enough for the header.
    const Ref<IReader> reader = encoding.open(bytes);
    // A block that isn't full ends the loop: 5000 characters come as 4096 and 904. The array grows
    // first and is then cut back to what was read.
    for (int n = kBlock; n == kBlock;) {
        const int size = text_.size();
        text_.resize(size + kBlock);
        n = reader->read(text_.data() + size, kBlock);
        text_.resize(size + n);
    }
    // Set after the last resize, which may move the characters. Resizing text_ later would leave
    // both pointers dangling.
    next_ = text_.begin();
    end_ = text_.end();
    if (text_.empty()) QEL_THROW(IOException, "Empty grammar");
    // Checked before the encoding is called missing, so that a malformed header gets its own
    // message with a line.
    readSelfIdentHeader();
    if (!isKnown) {
        QEL_THROW(IllegalArgumentException,
                  "Specify the text encoding while creating the ABNF reader or add an #ABNF header "
                  "line to the grammar");
    }
    return encoding.name;
}

void AbnfReader::readSelfIdentHeader() {
    if (peek() != '#') return;
    const Character* const end = std::find(next_, end_, Character{';'});
    const String header = textBetween(next_, end);
    if (!header.startsWith("#ABNF 1.0")) refuse(": Invalid ABNF header");
    // Without a ";" in the header line, the search above runs on into later lines. A line feed
    // inside the trimmed header shows that.
    if (header.trim().indexOf('\n') >= 0) refuse(": ';' expected at the end of the ABNF header");
    next_ = end == end_ ? end : end + 1;
    // One character, such as a blank, may stand before the line end.
    if (end_ - next_ > 1 && next_[1] == '\n') ++next_;
    // With CR LF, the CR has just been skipped as that one character and the LF is taken here. A
    // lone CR will do as well.
    if (!skip('\r') && !skip('\n')) refuse(": ABNF header must be terminated by a new line");
}

int AbnfReader::lineAt(const Character* place) const {
    return 1 + static_cast<int>(std::count(text_.begin(), place, Character{'\n'}));
}

String AbnfReader::describe(const String& detail, const Character* place) const {
    return "Syntax error line " + String::valueOf(lineAt(place ? place : next_)) + detail;
}

void AbnfReader::refuse(const String& detail, const Character* place) const {
    QEL_THROW(GrammarException, describe(detail, place));
}

void AbnfReader::refuseEnd() const {
    QEL_THROW(IOException, "End of file reached line " + String::valueOf(lineAt(next_)));
}

// Works at the end of the text too: peek() gives -1 there, which no Character equals.
bool AbnfReader::skip(Character c) {
    if (peek() != c) return false;
    ++next_;
    return true;
}

void AbnfReader::consumeWhiteSpaces() {
    while (next_ != end_ && Syntax::isWhiteSpace(*next_)) ++next_;
}

// Leaves a single "/" alone, because it may start a weight such as "/0.5/". Block comments don't
// nest.
void AbnfReader::consumeWhiteSpacesAndComments() {
    for (;;) {
        consumeWhiteSpaces();
        if (end_ - next_ < 2 || next_[0] != '/') return;
        if (next_[1] == '/') {
            readUntil("\r\n");
        } else if (next_[1] == '*') {
            next_ += 2;
            while (end_ - next_ >= 2 && !(next_[0] == '*' && next_[1] == '/')) ++next_;
            if (end_ - next_ < 2) {
                // Moved so that the message names the line where the text ends.
                next_ = end_;
                refuseEnd();
            }
            next_ += 2;
        } else {
            return;
        }
    }
}

// Leaves the stop character unread, and returns the whole rest when there is none. The tests for 0
// and 128 are there for strchr: it finds the terminator when asked for 0, and it cuts its argument
// to a char, so U+013B would pass for ";" (0x3B).
String AbnfReader::readUntil(const char* stops) {
    const Character* const begin = next_;
    while (next_ != end_ && !(*next_ && *next_ < 128 && std::strchr(stops, *next_))) ++next_;
    return textBetween(begin, next_);
}

String AbnfReader::readName() {
    constexpr int kMaxLength = 15;
    const Character* p = next_;
    while (p != end_ && (*p == '-' || Syntax::isLetter(*p))) ++p;
    // A run of 16 counts as no name, rather than being cut to 15.
    if (p == next_ || p - next_ > kMaxLength) return {};
    const String name = textBetween(next_, p);
    next_ = p;
    return name;
}

bool AbnfReader::isNmtokenPart(Character c) {
    return Syntax::isLetter(c) || Syntax::isDigit(c) || c == '.' || c == '-' || c == '_' ||
           c == ':' || Syntax::isCombiningChar(c) || Syntax::isExtender(c);
}

String AbnfReader::readNmtoken() {
    if (next_ == end_ || !Syntax::isLetter(*next_)) return {};
    const Character* const begin = next_;
    while (next_ != end_ && isNmtokenPart(*next_)) ++next_;
    return textBetween(begin, next_);
}

// A "$" without a name right behind it is put back.
String AbnfReader::readRuleName() {
    const Character* const begin = next_;
    if (skip('$')) {
        const String name = readNmtoken();
        if (!name.isNull()) return name;
    }
    next_ = begin;
    return {};
}

bool AbnfReader::readNumber(double& value) {
    constexpr int kMaxLength = 16;
    const Character* const begin = next_;
    const bool isNegative = peek() == '-';
    if (isNegative || peek() == '+') ++next_;
    const Character* const digits = next_;
    while (next_ != end_ && (Syntax::isDigit(*next_) || *next_ == '.')) {
        // The sign counts too: "-" and 15 digits pass, and one more digit is refused.
        if (next_ - begin == kMaxLength) {
            refuse(": number can't be more than " + String::valueOf(kMaxLength) + " characters");
        }
        ++next_;
    }
    if (next_ == digits || !textBetween(digits, next_).getDouble(value)) return false;
    if (isNegative) value = -value;
    return true;
}

// Without a "/", the value keeps the caller's default. Blanks and comments may stand before the
// closing "/", but not before the number.
bool AbnfReader::readOptionalNumber(double& value) {
    if (!skip('/')) return false;
    if (!readNumber(value)) refuse(": probabilities must be number");
    consumeWhiteSpacesAndComments();
    if (!skip('/')) refuse(": '/' expected after weight");
    return true;
}

bool AbnfReader::readQuoted() {
    const int quote = peek();
    if (quote != '"' && quote != '\'') return false;
    ++next_;
    while (next_ != end_ && *next_ != quote && *next_ != '\r' && *next_ != '\n') ++next_;
    if (!skip(Character(quote))) {
        refuse(": missing '" + String(quote == '"' ? "\"" : "'") + "' character");
    }
    return true;
}

// The values of "mode" and "lexicon" and the pairs are checked for their form but not stored.
// Errors found here name the line of the keyword.
bool AbnfReader::readDeclaration(RuleGrammarAbnf& grammar) {
    // The keyword, then the form that the message shows when the ";" is missing.
    static constexpr const char* kKeywords[][2] = {
        {"language", "language <lang>"},
        {"base", "base <base>"},
        {"mode", "mode <mode>"},
        {"root", "root <root>"},
        {"tag-format", "tag-format <format>"},
        {"lexicon", "lexicon <lexicon>"},
        {"http-equiv", "http-equiv 'xxx' is 'xxx'"},
        {"meta", "meta 'xxx' is 'xxx'"},
    };
    consumeWhiteSpacesAndComments();
    const Character* const begin = next_;
    const String keyword = readName();
    const auto* found = std::find_if(std::begin(kKeywords), std::end(kKeywords),
                                     [&](const char* const* entry) { return keyword == entry[0]; });
    if (found == std::end(kKeywords)) {
        next_ = begin;
        return false;
    }
    consumeWhiteSpaces();
    const bool isPair = keyword == "http-equiv" || keyword == "meta";
    if (isPair) {
        readQuoted();
        consumeWhiteSpaces();
        // Takes fewer than two characters at the end of the text, to stay within it. Getting past
        // the next test means that both were there, which makes the step by 2 valid.
        const String word = textBetween(next_, next_ + std::min<std::ptrdiff_t>(2, end_ - next_));
        if (!(word == "is")) refuse(": Expecting 'is', got '" + word + "'", begin);
        next_ += 2;
        consumeWhiteSpaces();
        readQuoted();
        consumeWhiteSpaces();
    }
    const String value = readUntil(";\r\n");
    if (!skip(';')) refuse(": " + String((*found)[1]) + " must be terminated by a ';'", begin);
    if (isPair) {
        // The quoted text has been read already, so nothing may be left before the ";".
        if (*value.utf8()) refuse("", begin);
    } else if (keyword == "language") {
        grammar.setGrammarLang(value);
    } else if (keyword == "base") {
        grammar.baseUri = value;
    } else if (keyword == "root") {
        // The name without blanks: with them it would fit no rule.
        const String name = value.trim();
        // The first character is cut off below, so one more is needed: "$main" becomes "main", and
        // "$" alone is refused.
        if (name.length() < 2) refuse(": Invalid root rule", begin);
        grammar.setRootRuleName(name.substring(1));
    } else if (keyword == "tag-format") {
        grammar.setTagFormat(value);
    }
    return true;
}

bool AbnfReader::readNextRuleDefinition(RuleGrammarAbnf& grammar) {
    consumeWhiteSpacesAndComments();
    const Character* const begin = next_;
    const String scope = readName();
    const bool isDeclaredPublic = scope == "public";
    // The scope is optional. Without one, the rule is public only if it is the root.
    if (!isDeclaredPublic && !(scope == "private")) next_ = begin;
    consumeWhiteSpacesAndComments();
    const String name = readRuleName();
    if (name.isNull()) return false;
    // Kept for the message: skipping blanks and comments may go down several lines, but the error
    // should name the line of the rule name.
    const Character* const behindName = next_;
    consumeWhiteSpacesAndComments();
    if (!skip('=')) refuse(": '=' expected after rule name " + name, behindName);
    const BuiltRule expansion = readRuleExpension();
    const Character* const behindExpansion = next_;
    // The root becomes public even when it is declared private.
    grammar.addRule(name, expansion.rule.get(),
                    isDeclaredPublic || grammar.getRootRuleName() == name);
    consumeWhiteSpacesAndComments();
    if (!skip(';')) refuse(": ';' expected at the end of the rule expension", behindExpansion);
    return true;
}

// The height needs a limit besides that of depth_, because tags stack up without recursion: "a {x}
// {y}" has height 3 while depth_ is 1.
BuiltRule AbnfReader::built(const Ref<IRule>& rule, int height) const {
    if (height > kMaxRuleDepth) refuse(": rule nested too deeply");
    return {rule, height};
}

// depth_ counts the expansions that are open, one for the rule and one for each bracket around the
// place, which bounds the recursion. A single alternative is returned as it is, without its
// weight.
BuiltRule AbnfReader::readRuleExpension() {
    if (++depth_ > kMaxRuleDepth) refuse(": rule nested too deeply");
    Array<BuiltRule> alternatives;
    Array<float> weights;
    bool isWeighted = false;
    do {
        consumeWhiteSpacesAndComments();
        double weight = 1;
        // A missing weight counts as 1: "/2/ a | b" gives 2 and 1. When all are 1, as in "/1/ a |
        // b", the alternatives are built with no weights.
        if (readOptionalNumber(weight)) isWeighted = isWeighted || weight != 1;
        weights.pushBack(static_cast<float>(weight));
        alternatives.pushBack(readRuleAlternative());
        consumeWhiteSpacesAndComments();
    } while (skip('|'));
    --depth_;
    if (alternatives.size() == 1) return alternatives[0];
    int height;
    Array<Ref<IRule>> rules = takeRules(alternatives, 0, height);
    if (!isWeighted) weights.removeAllElements();
    Ref<IRule> rule;
    // An error from RuleAlternatives is thrown again with the same type, to add the line.
    try {
        rule = new RuleAlternatives(std::move(rules), weights);
    } catch (const IllegalArgumentException& e) {
        QEL_THROW(IllegalArgumentException, describe(String(": ") + e.message()));
    }
    return built(rule, height + 1);
}

// Stops at what starts no element, such as "|", ";" or a closing bracket, and leaves it to the
// caller. If that comes first, the result is a RuleSequence without rules.
BuiltRule AbnfReader::readRuleAlternative() {
    Array<BuiltRule> elements;
    for (;;) {
        consumeWhiteSpacesAndComments();
        // A tag within brackets stays with what stands there.
        const bool isTag = peek() == '{';
        const BuiltRule element = readSequenceElement();
        if (!element.rule) break;
        // A tag with a repeat, such as "{x}<2>", arrives as a RuleCount. The cast then gives null,
        // and it stays an element of its own.
        auto* tag = isTag ? dynamicCast<RuleTag>(element.rule) : nullptr;
        if (tag && !elements.empty()) {
            // The tag wraps the element before it and takes its place: "a b {x}" becomes "a" and a
            // tag around "b". The tag has to get that element before the next line overwrites it.
            tag->setRule(elements.back().rule.get());
            elements.back() = built(element.rule, elements.back().height + 1);
        } else {
            elements.pushBack(element);
        }
    }
    if (elements.size() == 1) return elements[0];
    int height;
    Array<Ref<IRule>> rules = takeRules(elements, 0, height);
    return built(new RuleSequence(std::move(rules)), height + 1);
}

BuiltRule AbnfReader::readSequenceElement() {
    const BuiltRule element = readSubExpension();
    if (!element.rule) return element;
    consumeWhiteSpacesAndComments();
    return skip('<') ? readRepeat(element) : element;
}

BuiltRule AbnfReader::readRepeat(const BuiltRule& body) {
    const auto readCount = [this](double& value) {
        if (!readNumber(value)) return false;
        // Tested before the fraction is cut off: 65535.9 passes and becomes 65535, while 65536 is
        // refused.
        if (value >= kMaxRepeat + 1) refuse(": repeat must be a number");
        value = std::trunc(value);
        return true;
    };
    double minimum;
    if (!readCount(minimum)) refuse(": repeat must be a number");
    consumeWhiteSpacesAndComments();
    const bool isRange = skip('-');
    // Stays -1 when no maximum is given, as in "<3>" or "<3->".
    double maximum = -1;
    if (isRange) {
        consumeWhiteSpacesAndComments();
        if (!readCount(maximum)) maximum = -1;
        if (maximum >= 0 && maximum < minimum) refuse(": repeat must be a number");
    }
    consumeWhiteSpacesAndComments();
    double probability = 1;
    if (readOptionalNumber(probability) && (probability > 1 || probability < 0)) {
        refuse(": probabilities must be a between 0 and 1 (both inclusive)");
    }
    consumeWhiteSpacesAndComments();
    if (!skip('>')) refuse(": '>' expected after probalility");
    if (minimum < 0 || maximum < -1) return body;

    // "<3>" gives Times, "<3->" AtLeast, "<0-1>" Optional, "<2-5>" Between, "<0->" ZeroOrMore and
    // "<1->" OnceOrMore.
    int kind = isRange ? IRuleCount::AtLeast : IRuleCount::Times;
    if (maximum >= 0) {
        kind = minimum == 0 && maximum == 1 ? IRuleCount::Optional : IRuleCount::Between;
    } else if (isRange && minimum < 2) {
        kind = minimum == 0 ? IRuleCount::ZeroOrMore : IRuleCount::OnceOrMore;
    }
    // A missing maximum is passed as 0, since converting -1.0 to unsigned short is undefined.
    return built(new RuleCount(body.rule.get(), kind, static_cast<unsigned short>(minimum),
                               static_cast<unsigned short>(std::max(maximum, 0.0))),
                 body.height + 1);
}

// A null rule tells readRuleAlternative that the sequence ends here.
BuiltRule AbnfReader::readSubExpension() {
    // Called behind the opening quote. The text may run over line ends, and there are no escapes:
    // the next quote of the same kind ends it.
    const auto readToken = [this](Character quote, const char* message) -> BuiltRule {
        const Character* const begin = next_;
        while (next_ != end_ && *next_ != quote) ++next_;
        const String text = textBetween(begin, next_);
        if (!skip(quote)) refuse(message);
        return {*text.utf8() ? new RuleToken(text) : nullptr, 1};
    };
    switch (peek()) {
        case -1:
            // Doesn't return, so control can't fall into the next case.
            refuseEnd();
        case '$':
            return readRuleRef();
        case '{': {
            ++next_;
            const String tag = readUntil("}");
            if (!skip('}')) refuse(": '}' expected at the end of a tag");
            // NULL holds the place until readRuleAlternative puts in the element before the tag.
            // Tag and NULL make a height of 2.
            return {new RuleTag(special("NULL").get(), tag), 2};
        }
        case '[': {
            ++next_;
            const BuiltRule body = readRuleExpension();
            consumeWhiteSpaces();
            if (!skip(']')) refuse(": ']' expected");
            return built(new RuleCount(body.rule.get(), IRuleCount::Optional), body.height + 1);
        }
        case '(': {
            ++next_;
            consumeWhiteSpacesAndComments();
            if (skip(')')) return {special("NULL"), 1};
            if (peek() < 0) return {nullptr, 0};
            // Brackets add no rule of their own: "(a)" gives the same rule and height as "a".
            const BuiltRule body = readRuleExpension();
            consumeWhiteSpacesAndComments();
            if (!skip(')')) refuse(": ')' expected");
            if (skip('!')) readNmtoken();  // The language of the group.
            return body;
        }
        case '"':
            ++next_;
            return readToken('"', ": \" expected at the end of a double quote section");
        case '\'':
            ++next_;
            return readToken('\'', ": ' expected at the end of a signle quote section");
        default: {
            const Character* const begin = next_;
            if (readNmtoken().isNull()) return {nullptr, 1};
            // An apostrophe behind a letter, as in "don't", begins no quoted text: that would
            // swallow the rule up to the next such word.
            while (next_ != end_ && (*next_ == '\'' || isNmtokenPart(*next_))) ++next_;
            return {new RuleToken(textBetween(begin, next_)), 1};
        }
    }
}

// Called with the place at the "$". "$name" refers to a rule without a URI, while "$<uri#name>"
// has both and "$<uri>" leaves the name null.
BuiltRule AbnfReader::readRuleRef() {
    const auto refuseReference = [this](const String& detail) {
        QEL_THROW(IOException, describe(detail));
    };
    ++next_;
    if (!skip('<')) {
        const String name = readNmtoken();
        if (name.isNull()) refuseReference(": Rule reference expected");
        return {new RuleName(String(), name), 1};
    }
    static constexpr char kMissingEnd[] = ": '>' expected at the end of an external rule reference";
    const String uri = readUntil("#>");
    const String name = skip('#') ? readNmtoken() : String();
    if (!skip('>')) refuse(kMissingEnd);
    if (RuleName::isSpecial(name)) refuseReference(": can't externally refence " + name);
    if (skip('~')) {
        if (!skip('<')) refuse(": media type must be like ~<type>");
        const W3cGrammar::GrammarType type = W3cGrammar::typeOf(readUntil(">"));
        if (!skip('>')) refuse(kMissingEnd);
        // Types are recorded by URI, so a reference without one has nothing to record its type
        // under.
        if (*uri.utf8() && type != W3cGrammar::TYPE_UNSPECIFIED) {
            reading_->setReferenceType(uri, type);
        }
    }
    return {new RuleName(uri, name), 1};
}

}  // namespace QEL
