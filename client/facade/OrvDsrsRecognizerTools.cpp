#include "client/facade/OrvDsrsRecognizerTools.h"

#include <algorithm>
#include <climits>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "base/Exception.h"
#include "client/facade/ResultTextFilter.h"
#include "filter/IResultFilter.h"
#include "grammar/FsmGrammarSet.h"
#include "lattice/Hypo.h"
#include "recognition/RecognizerContextGrammar.h"

using namespace QEL;

namespace ORV {

namespace {

constexpr char kFieldEnd[] = "\x01";

std::string number(float x) { return String::valueOf(x).utf8(); }

/// The low 32 bits of a time, on the host's time line.
std::int32_t shifted(long long ms, int offset) {
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(ms) +
                                     static_cast<std::uint32_t>(offset));
}

std::string signedTime(long long ms, int offset) { return std::to_string(shifted(ms, offset)); }
std::string unsignedTime(long long ms, int offset) {
    return std::to_string(static_cast<std::uint32_t>(shifted(ms, offset)));
}

void put(StringBuffer& out, const std::string& text) {
    out->append(text.data(), static_cast<int>(text.size()));
}

/// Joins fields and leaves out the empty ones at the end.
std::string joinFields(std::initializer_list<std::string> fields, char delimiter) {
    std::string text;
    std::string pending;
    for (const std::string& field : fields) {
        if (!field.empty()) {
            text += pending;
            pending.clear();
            text += field;
        }
        pending += delimiter;
    }
    return text;
}

std::string join(const Array<String>& texts) {
    std::string joined;
    for (const String& text : texts) {
        if (&text != texts.begin()) joined += '|';
        joined += text.utf8();
    }
    return joined;
}

void replaceAll(std::string& text, char c, const char* replacement) {
    std::string result;
    for (const char x : text) {
        if (x == c) {
            result += replacement;
        } else {
            result += x;
        }
    }
    text = std::move(result);
}

/// A spoken form must not end its field.
std::string spokenText(const String& form, bool blanksSeparate) {
    std::string text = form.utf8();
    replaceAll(text, '|', "\xEF\xBD\x9C");
    replaceAll(text, ':', "\xEF\xBC\x9A");
    if (blanksSeparate) replaceAll(text, ' ', "_");
    return text;
}

bool isPercentForm(const std::string& text) {
    return text.size() > 2 && text.front() == '%' && text.back() == '%';
}

std::string stateAt(const OrvDsrsRecognizerTools::Path& path, unsigned int token, unsigned int i) {
    // A path that is too short tells no states.
    if (static_cast<unsigned int>(path.size()) < token + 2) return {};
    return std::to_string(path[static_cast<int>(token + i)]);
}

/// What result texts tell of tokens.
struct Shown {
    bool confidence;
    bool times;
    bool spokenForm;
    bool blanksSeparate;
    int offset;

    /// The sub-fields behind the confidence.
    std::string suffix(long long start, long long end, const String& spoken,
                       const std::string& firstState = {},
                       const std::string& lastState = {}) const {
        return joinFields(
            {times ? signedTime(start, offset) : "", times ? signedTime(end, offset) : "",
             spokenForm ? spokenText(spoken, blanksSeparate) : "", firstState, lastState},
            ':');
    }
    std::string suffix(const OrvDsrsRecognizerTools::Context* context, unsigned int token,
                       const OrvDsrsRecognizerTools::Path& path) const {
        return suffix(context->getStartTime(token), context->getEndTime(token),
                      context->getSpokenForm(token), stateAt(path, token, 0),
                      stateAt(path, token, 1));
    }
};

std::string withSubFields(const std::string& word, const std::string& confidence,
                          const std::string& suffix) {
    std::string text = word;
    if (!confidence.empty() || !suffix.empty()) text += ':' + confidence;
    if (!suffix.empty()) text += ':' + suffix;
    return text;
}

}  // namespace

String OrvDsrsRecognizerTools::normalizeToken(const String& token, const String& filler,
                                              bool cutAttributes) {
    if (token.isNull()) return "<->";
    std::string text = token.utf8();
    if (text == "%wildcard") {
        text = "%wildcard%";
    } else {
        const std::size_t backslash = text.rfind('\\');
        if (cutAttributes && backslash != std::string::npos && backslash > 0)
            text.resize(backslash);
        replaceAll(text, _delimiter, "\xEF\xBD\x9C");
        replaceAll(text, _delimiter2, "_");
        replaceAll(text, _delimiter3, "\xEF\xBC\x9A");
    }
    if (isPercentForm(text) && filler.length() > 0) return filler == " " ? String("<->") : filler;
    return text.c_str();
}

bool OrvDsrsRecognizerTools::isFillerToken(const String& token, const String& filler) {
    if (token == "<->") return true;
    return filler.length() > 0 && !(filler == " ") && token == filler.utf8();
}

bool OrvDsrsRecognizerTools::makeWrittenText_withoutAlternatives(
    const Context* context, const Path& path, int offset, bool confidence, bool times,
    bool spokenForm, float confidenceLevel, const String& filler, bool cutAttributes,
    StringBuffer& out) {
    const Shown shown{confidence, times, spokenForm, false, offset};
    const int lengthAtEntry = out->getByteLength();
    bool reached = false;
    const auto tokenN = static_cast<unsigned int>(context->getTokenN());
    for (unsigned int i = 0; i < tokenN; ++i) {
        const String token = normalizeToken(context->getWrittenForm(i), filler, cutAttributes);
        const float c = context->getConfidence(i);
        if (!isFillerToken(token, filler)) {
            // Inserted punctuation is always certain, whatever was said.
            reached |= c >= confidenceLevel && !context->isAutoPunctToken(i);
        } else if (filler == " ") {
            continue;
        }
        if (out->getByteLength() > lengthAtEntry) out->append(&_delimiter, 1);
        put(out, withSubFields(token.utf8(), confidence ? number(c) : "",
                               shown.suffix(context, i, path)));
    }
    return reached;
}

void OrvDsrsRecognizerTools::getAlternative(const Array<StringBuffer>& words,
                                            const Array<float>& confidences,
                                            Array<StringBuffer> suffixes, unsigned int index,
                                            float cap, StringBuffer& out) {
    const float c = confidences[index];
    put(out, withSubFields(words[index]->utf8(), c == -1.0f ? "" : number(std::min(c, cap)),
                           suffixes[index]->utf8()));
}

namespace {

/// Walks the slots of a confusion network and the tokens of the best path side by side.
class AlternativesWriter {
public:
    AlternativesWriter(const OrvDsrsRecognizerTools::Context* context,
                       const OrvDsrsRecognizerTools::Path& path, IConfidenceGraphIterator* graph,
                       const Shown& shown, float confidenceLevel, const String& filler,
                       bool cutAttributes, StringBuffer& out)
        : context_(context),
          path_(path),
          graph_(graph),
          shown_(shown),
          level_(confidenceLevel),
          filler_(filler),
          cut_(cutAttributes),
          out_(out),
          lengthAtEntry_(out->getByteLength()) {}

    bool write() {
        advance();
        if (token_.word.empty()) return false;
        graph_->seekState(0);
        for (unsigned long long slot = 0; !graph_->isStateFinal(); graph_->seekState(++slot)) {
            if (graph_->getState() != slot) continue;
            while (writeSlot() == Again) {
            }
        }
        while (!token_.word.empty()) writeTokenAlone();
        return reached_;
    }

private:
    static constexpr std::size_t kMaxEntries = 10;
    static constexpr std::size_t kNone = ~std::size_t{0};
    static constexpr long long kTolerance = 20;
    enum Outcome { Done, Again };

    struct Entry {
        std::string word;
        float confidence = 0.0f;
        std::string suffix;
    };

    /// The next token of the best path that is no filler; without a word there is none.
    struct Token : Entry {
        long long end = INT_MAX;
    };

    void advance() {
        token_ = {};
        bool isInserted = false;
        const auto tokenN = static_cast<unsigned int>(context_->getTokenN());
        while (next_ < tokenN) {
            const unsigned int i = next_++;
            const String word =
                OrvDsrsRecognizerTools::normalizeToken(context_->getWrittenForm(i), filler_, cut_);
            if (OrvDsrsRecognizerTools::isFillerToken(word, filler_)) continue;
            token_.word = word.utf8();
            token_.confidence = context_->getConfidence(i);
            token_.end = context_->getEndTime(i);
            token_.suffix = shown_.suffix(context_, i, path_);
            isInserted = context_->isAutoPunctToken(i);
            break;
        }
        reached_ |= token_.confidence >= level_ && !isInserted;
    }

    Outcome writeSlot() {
        std::vector<Entry> entries;
        std::size_t head = kNone;
        std::size_t fillerEntry = kNone;
        bool hasAlternative = false;
        long long minStart = INT_MAX;
        long long maxEnd = 0;
        const bool showFillers = !(filler_ == " ");
        for (graph_->seekFirstArc(); graph_->hasArc(); graph_->nextArc()) {
            const bool isEmpty = graph_->isArcEmpty();
            const String word = isEmpty ? String("<->")
                                        : OrvDsrsRecognizerTools::normalizeToken(
                                              graph_->getArcWord(), filler_, cut_);
            const long long start = graph_->getArcStartTime();
            const long long end = graph_->getArcEndTime();
            minStart = std::min(minStart, start);
            maxEnd = std::max(maxEnd, end);
            const bool isFiller = isEmpty || OrvDsrsRecognizerTools::isFillerToken(word, filler_);
            if (!isFiller && head == kNone && !token_.word.empty() && word == token_.word.c_str()) {
                head = addHead(entries);
                continue;
            }
            if (entries.size() == kMaxEntries) continue;
            if (isFiller && (fillerEntry != kNone || !showFillers)) continue;
            if (isFiller) {
                fillerEntry = entries.size();
            } else {
                hasAlternative = true;
            }
            entries.push_back(
                {word.utf8(), graph_->getArcConfidence().toFloat(),
                 shown_.suffix(start, end, isEmpty ? String("") : graph_->getArcSpokenForm())});
        }

        if (token_.end > maxEnd + kTolerance) {  // A word that the best path lacks.
            if (!hasAlternative || !showFillers) return Done;
            separate();
            if (fillerEntry != kNone) {
                writeEntries(entries, fillerEntry, entries[fillerEntry].confidence);
            } else {
                put(out_, "<->");
                writeOthers(entries, kNone, 1.0f);
            }
            return Done;
        }
        if (token_.end > minStart + kTolerance) {
            if (head == kNone) head = addHead(entries);
            separate();
            writeEntries(entries, head, token_.confidence);
            advance();
            return Done;
        }
        writeTokenAlone();
        return Again;
    }

    std::size_t addHead(std::vector<Entry>& entries) const {
        if (entries.size() < kMaxEntries) {
            entries.push_back(token_);
        } else {
            entries.back() = token_;
        }
        return entries.size() - 1;
    }

    void writeTokenAlone() {
        separate();
        writeEntry(token_, token_.confidence);
        advance();
    }

    void separate() {
        if (out_->getByteLength() > lengthAtEntry_) out_->append("|");
    }

    void writeEntries(const std::vector<Entry>& entries, std::size_t first, float cap) {
        writeEntry(entries[first], cap);
        writeOthers(entries, first, cap);
    }

    void writeOthers(const std::vector<Entry>& entries, std::size_t first, float cap) {
        for (std::size_t i = 0; i < entries.size(); ++i) {
            if (i == first) continue;
            out_->append(" ");
            writeEntry(entries[i], cap);
        }
    }

    void writeEntry(const Entry& entry, float cap) {
        put(out_, withSubFields(entry.word,
                                shown_.confidence ? number(std::min(entry.confidence, cap)) : "",
                                entry.suffix));
    }

    const OrvDsrsRecognizerTools::Context* context_;
    const OrvDsrsRecognizerTools::Path& path_;
    IConfidenceGraphIterator* graph_;
    const Shown& shown_;
    const float level_;
    const String& filler_;
    const bool cut_;
    StringBuffer& out_;
    const int lengthAtEntry_;
    unsigned int next_ = 0;
    Token token_;
    bool reached_ = false;
};

}  // namespace

void OrvDsrsRecognizerTools::filterFirstField(IResultFilter& filter, bool alternatives,
                                              bool cutAttributes, StringBuffer& out) {
    filter.setProperty(L"Delimiter2InsertionEnabled", alternatives ? L"1" : L"0");
    filter.setProperty(L"KeepAttribute", cutAttributes ? L"0" : L"1");
    const String translated = ORV::translate(filter, String(out).substring(2));
    if (translated.isNull()) return;
    out->setLength(2);
    out->append(translated);
}

bool OrvDsrsRecognizerTools::makeWrittenText_withAlternatives(
    const Context* context, const Path& path, IConfidenceGraphIterator* graph, int offset,
    bool confidence, bool times, bool spokenForm, float confidenceLevel, const String& filler,
    bool cutAttributes, StringBuffer& out) {
    const Shown shown{confidence, times, spokenForm, true, offset};
    return AlternativesWriter(context, path, graph, shown, confidenceLevel, filler, cutAttributes,
                              out)
        .write();
}

bool OrvDsrsRecognizerTools::makeAcceptedResultData(
    const Context* context, const GrammarContext* grammarContext, const Path& path, IParser* parser,
    IResultFilter* filter, int offset, bool alternatives, bool confidence, bool times,
    bool spokenForm, bool confidenceAsNumber, float confidenceLevel, const String& fillerText,
    bool cutAttributes, StringBuffer& out) {
    out->setLength(0);
    out->append("A ");
    const auto tokenN = static_cast<unsigned int>(context->getTokenN());
    if (tokenN > 0) {
        Ref<IConfidenceGraphIterator> graph;
        if (alternatives) graph = context->getConfidenceGraph();
        const bool reached =
            graph ? makeWrittenText_withAlternatives(context, path, graph.get(), offset, confidence,
                                                     times, spokenForm, confidenceLevel, fillerText,
                                                     cutAttributes, out)
                  : makeWrittenText_withoutAlternatives(context, path, offset, confidence, times,
                                                        spokenForm, confidenceLevel, fillerText,
                                                        cutAttributes, out);
        if (!reached) return false;
        if (filter) filterFirstField(*filter, alternatives, cutAttributes, out);
    }
    out->append(kFieldEnd);

    if (confidenceAsNumber) {
        put(out, number(context->getConfidence()));
    } else {
        for (unsigned int i = 0; i < tokenN; ++i) {
            if (i > 0) out->append(&_delimiter, 1);
            out->append(normalizeToken(context->getSpokenForm(i), fillerText, false));
        }
    }
    out->append(kFieldEnd);

    const auto time = confidenceAsNumber ? unsignedTime : signedTime;
    put(out, time(context->getStartTime(), offset) + '-' + time(context->getEndTime(), offset));
    for (unsigned int i = 0; i < tokenN && !confidenceAsNumber; ++i) {
        put(out, '|' + time(context->getStartTime(i), offset) + '-' +
                     time(context->getEndTime(i), offset));
    }
    out->append(kFieldEnd);

    if (grammarContext) put(out, join(grammarContext->getTags()));
    out->append(kFieldEnd);
    if (grammarContext) {
        if (const Ref<IRuleName> rule = grammarContext->getRuleName()) {
            out->append(rule->getSimpleRuleName());
        }
    }
    out->append(kFieldEnd);

    if (tokenN > 0 && parser && grammarContext) {
        if (const Ref<IConfidenceGraphIterator> graph = context->getConfidenceGraph()) {
            makeReservedText_withAlternativeTags(grammarContext, parser, graph.get(), out);
        }
    }
    return true;
}

void OrvDsrsRecognizerTools::makeReservedText_withAlternativeTags(const GrammarContext* context,
                                                                  IParser* parser,
                                                                  IConfidenceGraphIterator* graph,
                                                                  StringBuffer& out) {
    try {
        parser->setGrammarSet(context->getGrammarSet().get());
        parser->setActive(true);
        bool isFirst = true;
        for (const Ref<IRuleParse>& parse : parser->parse(graph, 10)) {
            if (!parse) continue;
            if (!isFirst) out->append("\x02");
            isFirst = false;
            put(out, join(parse->getTags()));
        }
    } catch (const Exception&) {
        // The result itself is good; it only goes without these tags.
    }
    try {
        parser->setActive(false);
    } catch (const Exception&) {
    }
}

bool OrvDsrsRecognizerTools::makeTagsAndRuleName(const GrammarContext* context, char separator1,
                                                 StringBuffer& tags, char separator2,
                                                 StringBuffer& ruleName) {
    const auto* grammar = dynamicCast<RecognizerContextGrammar>(context);
    if (!grammar) return false;
    const Ref<FsmGrammarSet>& machine = grammar->getFsmGrammarSet();
    const Ref<Hypo> hypo = machine ? grammar->getHypo() : Ref<Hypo>();
    if (!hypo) return false;
    Array<unsigned long long> states;
    Array<String> words;
    states.pushBack(machine->initial());
    for (int i = 0; i < hypo->items.size(); ++i) {
        if (hypo->items[i].isFiller) continue;
        states.pushBack(hypo->items[i].toState);
        words.pushBack(hypo->getWord(static_cast<unsigned short>(i)));
    }
    if (words.size() == 0) return false;
    const Ref<IRuleParse> parse = machine->getRuleParse(states, words);
    if (!parse) return false;
    if (separator1 > 0) tags->append(&separator1, 1);
    put(tags, join(parse->getTags()));
    if (separator2 > 0) tags->append(&separator2, 1);
    if (const Ref<IRuleName> rule = parse->getRuleName())
        ruleName->append(rule->getSimpleRuleName());
    return true;
}

void OrvDsrsRecognizerTools::makeUpdatedResultData(
    const Context* context, const GrammarContext* grammarContext, int offset, unsigned int tokenN,
    unsigned int previousFinalizedN, unsigned int finalizedN, bool finalizationMarks,
    bool confidence, bool times, bool spokenForm, bool tagsAndRuleName, const String& filler,
    bool cutAttributes, StringBuffer& out) {
    const Shown shown{confidence, times, spokenForm, false, offset};
    out->setLength(0);
    out->append("U ");
    for (unsigned int i = 0; i < tokenN; ++i) {
        if (i > 0) out->append(&_delimiter, 1);
        if (finalizationMarks && i < previousFinalizedN) {
            out->append("\xE3\x80\x8B");  // 》
        } else if (finalizationMarks && i < finalizedN) {
            out->append("\xE3\x80\x89");  // 〉
        }
        put(out,
            withSubFields(normalizeToken(context->getWrittenForm(i), filler, cutAttributes).utf8(),
                          confidence ? number(context->getConfidence(i)) : "",
                          shown.suffix(context, i, {})));
    }
    if (tagsAndRuleName && grammarContext) {
        out->append("\x01\x01");
        makeTagsAndRuleName(grammarContext, 1, out, 1, out);
    }
}

void OrvDsrsRecognizerTools::makeRejectedResultData(const Context* context, int offset, int start,
                                                    int end, unsigned short reason,
                                                    bool confidenceAsNumber, StringBuffer& out) {
    out->setLength(0);
    if (!confidenceAsNumber) {
        out->append("R ");
        out->utfAppend_(reason);
        return;
    }
    put(out,
        "A \x01" + number(context ? context->getConfidence() : 0.0f) + '\x01' +
            (context ? unsignedTime(context->getStartTime(), offset) : unsignedTime(start, 0)) +
            '-' + (context ? unsignedTime(context->getEndTime(), offset) : unsignedTime(end, 0)) +
            "\x01\x01\x01");
    out->utfAppend_(reason);
    out->append(kFieldEnd);
}

void OrvDsrsRecognizerTools::makeDummyAcceptedResultData(int start, int end, bool,
                                                         bool confidenceAsNumber,
                                                         StringBuffer& out) {
    out->setLength(0);
    put(out, std::string("A dummy\x01") + (confidenceAsNumber ? "0.000000" : "dummy") + '\x01' +
                 std::to_string(start) + '-' + std::to_string(end) + "\x01\x01\x01");
}

}  // namespace ORV
