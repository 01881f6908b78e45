#include "client/facade/OrvDsrsRecognizerTools.h"

#include <strings.h>

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "client/facade/AlternativesWriter.h"
#include "client/facade/ResultTextFilter.h"
#include "filter/IResultFilter.h"
#include "grammar/FsmGrammarSet.h"
#include "lattice/Hypo.h"
#include "recognition/RecognizerContextGrammar.h"

using namespace QEL;

namespace ORV {

namespace {

constexpr char kFieldEnd[] = "\x01";

std::string join(const Array<String>& texts) {
    std::string joined;
    for (const String& text : texts) {
        if (&text != texts.begin()) joined += '|';
        joined += text.utf8();
    }
    return joined;
}

std::string signedTime(long long ms, int offset) { return std::to_string(shiftedTime(ms, offset)); }
std::string unsignedTime(long long ms, int offset) {
    return std::to_string(static_cast<std::uint32_t>(shiftedTime(ms, offset)));
}

bool isPercentForm(const std::string& text) {
    return text.size() > 2 && text.front() == '%' && text.back() == '%';
}

Ref<CharSet> declaredCharSet(std::string_view name) {
    const auto isNameChar = [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               c == '-' || c == '_';
    };
    const std::string text(name.begin(), std::find_if_not(name.begin(), name.end(), isNameChar));
    if (strcasecmp(text.c_str(), "SJIS") == 0 || strcasecmp(text.c_str(), "MS932") == 0) {
        try {
            return CharSetProvider::charSetForName("MS932");
        } catch (const Exception&) {
            // Without its table the text is at least readable where it is ASCII.
        }
    }
    return CharSetProvider::getUtf8CharSet();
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
    const TokenText shown{.hasConfidence = confidence,
                          .hasTimes = times,
                          .hasSpokenForm = spokenForm,
                          .blanksSeparate = false,
                          .offset = offset};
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
        put(out, TokenText::join(token.utf8(), confidence ? numberText(c) : "",
                                 shown.suffix(context, i, path)));
    }
    return reached;
}

void OrvDsrsRecognizerTools::getAlternative(const Array<StringBuffer>& words,
                                            const Array<float>& confidences,
                                            Array<StringBuffer> suffixes, unsigned int index,
                                            float cap, StringBuffer& out) {
    const float c = confidences[index];
    put(out, TokenText::join(words[index]->utf8(), c == -1.0f ? "" : numberText(std::min(c, cap)),
                             suffixes[index]->utf8()));
}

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
    const TokenText shown{.hasConfidence = confidence,
                          .hasTimes = times,
                          .hasSpokenForm = spokenForm,
                          .blanksSeparate = true,
                          .offset = offset};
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
        put(out, numberText(context->getConfidence()));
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
    Ref<IRuleParse> parse;
    try {
        parse = machine->getRuleParse(states, words);
    } catch (const IllegalArgumentException&) {
        // The words so far may be half a phrase.
    }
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
    const TokenText shown{.hasConfidence = confidence,
                          .hasTimes = times,
                          .hasSpokenForm = spokenForm,
                          .blanksSeparate = false,
                          .offset = offset};
    out->setLength(0);
    out->append("U ");
    for (unsigned int i = 0; i < tokenN; ++i) {
        if (i > 0) out->append(&_delimiter, 1);
        if (finalizationMarks && i < previousFinalizedN) {
            out->append("\xE3\x80\x8B");  // 》
        } else if (finalizationMarks && i < finalizedN) {
            out->append("\xE3\x80\x89");  // 〉
        }
        put(out, TokenText::join(
                     normalizeToken(context->getWrittenForm(i), filler, cutAttributes).utf8(),
                     confidence ? numberText(context->getConfidence(i)) : "",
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
        "A \x01" + numberText(context ? context->getConfidence() : 0.0f) + '\x01' +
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

Ref<CharSet> OrvDsrsRecognizerTools::checkGrammarFileCharSet(const char* bytes, int count,
                                                             int& skip) {
    skip = 0;
    const Ref<CharSet> utf8 = CharSetProvider::getUtf8CharSet();
    std::string_view text(bytes, static_cast<std::size_t>(std::max(count, 0)));
    if (text.empty()) return utf8;
    if (text.size() >= 2) {
        const auto first = static_cast<unsigned char>(text[0]);
        const auto second = static_cast<unsigned char>(text[1]);
        if (text.starts_with("\xEF\xBB\xBF")) {
            skip = 3;
            return utf8;
        }
        if ((first == 0xFE && second == 0xFF) || (first == 0xFF && second == 0xFE)) {
            skip = 2;
            return first == 0xFE ? CharSetProvider::getUtf16BeCharSet()
                                 : CharSetProvider::getUtf16LeCharSet();
        }
        if (first == 0 && second != 0) return CharSetProvider::getUtf16BeCharSet();
        if (first != 0 && second == 0) return CharSetProvider::getUtf16LeCharSet();
    }
    const auto skipBlanks = [&] {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    };
    if (text[0] == '#') {
        text.remove_prefix(1);
        skipBlanks();
        if (!text.starts_with("JSGF V1.0 ") && !text.starts_with("ABNF 1.0 ")) return utf8;
        text.remove_prefix(text.find("1.0 ") + 4);
        skipBlanks();
        return declaredCharSet(text);
    }
    if (text[0] == '<') {
        static constexpr std::string_view kEncoding = " encoding=";
        text = text.substr(0, text.find_first_of("\r\n"));
        const std::size_t at = text.find(kEncoding);
        if (at == std::string_view::npos) return utf8;
        text.remove_prefix(at + kEncoding.size());
        if (text.starts_with('"') || text.starts_with('\'')) text.remove_prefix(1);
        return declaredCharSet(text);
    }
    return utf8;
}

}  // namespace ORV
