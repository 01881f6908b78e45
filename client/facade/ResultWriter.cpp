#include "client/facade/ResultWriter.h"

#include <cstdint>

#include "base/Exception.h"
#include "client/facade/AlternativesWriter.h"
#include "client/facade/ResultTextFilter.h"
#include "client/facade/TokenText.h"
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

}  // namespace

bool ResultWriter::writeAccepted(const GrammarContext* grammarContext, const Path& path,
                                 IParser* parser, IResultFilter* filter, StringBuffer& out) const {
    out->setLength(0);
    out->append("A ");
    const auto tokenN = static_cast<unsigned int>(context_->getTokenN());
    if (tokenN > 0) {
        Ref<IConfidenceGraphIterator> graph;
        if (options_.hasAlternatives) graph = context_->getConfidenceGraph();
        if (!(graph ? writeAlternatives(path, graph.get(), out) : writeWords(path, out))) {
            return false;
        }
        if (filter) {
            filterFirstField(*filter, options_.hasAlternatives, options_.cutsAttributes, out);
        }
    }
    out->append(kFieldEnd);

    const bool isBrief = options_.confidenceAsNumber;
    if (isBrief) {
        put(out, numberText(context_->getConfidence()));
    } else {
        for (unsigned int i = 0; i < tokenN; ++i) {
            if (i > 0) out->append("|");
            out->append(normalizeToken(context_->getSpokenForm(i), options_.filler, false));
        }
    }
    out->append(kFieldEnd);

    const auto time = isBrief ? unsignedTime : signedTime;
    put(out, time(context_->getStartTime(), offset_) + '-' + time(context_->getEndTime(), offset_));
    for (unsigned int i = 0; i < tokenN && !isBrief; ++i) {
        put(out, '|' + time(context_->getStartTime(i), offset_) + '-' +
                     time(context_->getEndTime(i), offset_));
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

    if (tokenN > 0 && options_.hasTagsOfOtherParses && grammarContext) {
        if (const Ref<IConfidenceGraphIterator> graph = context_->getConfidenceGraph()) {
            writeTagsOfOtherParses(grammarContext, parser, graph.get(), out);
        }
    }
    return true;
}

bool ResultWriter::writeWords(const Path& path, StringBuffer& out) const {
    const TokenText shown{options_, false, offset_};
    const String& filler = options_.filler;
    const int lengthAtEntry = out->getByteLength();
    bool reached = false;
    const auto tokenN = static_cast<unsigned int>(context_->getTokenN());
    for (unsigned int i = 0; i < tokenN; ++i) {
        const String token =
            normalizeToken(context_->getWrittenForm(i), filler, options_.cutsAttributes);
        const float c = context_->getConfidence(i);
        if (!isFillerToken(token, filler)) {
            // Inserted punctuation is always certain, whatever was said.
            reached |= c >= options_.confidenceLevel && !context_->isAutoPunctToken(i);
        } else if (filler == " ") {
            continue;
        }
        if (out->getByteLength() > lengthAtEntry) out->append("|");
        put(out, TokenText::join(token.utf8(), options_.hasConfidence ? numberText(c) : "",
                                 shown.suffix(context_, i, path)));
    }
    return reached;
}

bool ResultWriter::writeAlternatives(const Path& path, IConfidenceGraphIterator* graph,
                                     StringBuffer& out) const {
    return AlternativesWriter(context_, path, graph, {options_, true, offset_}, out).write();
}

void ResultWriter::writeUpdated(const GrammarContext* grammarContext, unsigned int tokenN,
                                unsigned int previousFinalizedN, unsigned int finalizedN,
                                StringBuffer& out) const {
    const TokenText shown{options_, false, offset_};
    out->setLength(0);
    out->append("U ");
    for (unsigned int i = 0; i < tokenN; ++i) {
        if (i > 0) out->append("|");
        if (options_.marksFinalized && i < previousFinalizedN) {
            out->append("\xE3\x80\x8B");  // 》
        } else if (options_.marksFinalized && i < finalizedN) {
            out->append("\xE3\x80\x89");  // 〉
        }
        const String token =
            normalizeToken(context_->getWrittenForm(i), options_.filler, options_.cutsAttributes);
        put(out,
            TokenText::join(token.utf8(),
                            options_.hasConfidence ? numberText(context_->getConfidence(i)) : "",
                            shown.suffix(context_, i, {})));
    }
    if (options_.hasTags && grammarContext) {
        out->append("\x01\x01");
        writeTagsAndRuleName(grammarContext, 1, out, 1, out);
    }
}

void ResultWriter::writeRejected(int start, int end, unsigned short reason,
                                 StringBuffer& out) const {
    out->setLength(0);
    if (!options_.confidenceAsNumber) {
        out->append("R ");
        out->utfAppend_(reason);
        return;
    }
    const auto* const c = context_;
    put(out, "A \x01" + numberText(c ? c->getConfidence() : 0.0f) + '\x01' +
                 (c ? unsignedTime(c->getStartTime(), offset_) : unsignedTime(start, 0)) + '-' +
                 (c ? unsignedTime(c->getEndTime(), offset_) : unsignedTime(end, 0)) +
                 "\x01\x01\x01");
    out->utfAppend_(reason);
    out->append(kFieldEnd);
}

void ResultWriter::writeDummy(int start, int end, StringBuffer& out) const {
    out->setLength(0);
    put(out, std::string("A dummy\x01") + (options_.confidenceAsNumber ? "0.000000" : "dummy") +
                 '\x01' + std::to_string(start) + '-' + std::to_string(end) + "\x01\x01\x01");
}

void ResultWriter::writeTagsOfOtherParses(const GrammarContext* context, IParser* parser,
                                          IConfidenceGraphIterator* graph, StringBuffer& out) {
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
        // The result is good. It goes without the tags of other parses.
    }
    try {
        parser->setActive(false);
    } catch (const Exception&) {
    }
}

bool ResultWriter::writeTagsAndRuleName(const GrammarContext* context, char separator1,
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
        // No parse, since the words so far may be half a phrase.
    }
    if (!parse) return false;
    if (separator1 > 0) tags->append(&separator1, 1);
    put(tags, join(parse->getTags()));
    if (separator2 > 0) tags->append(&separator2, 1);
    if (const Ref<IRuleName> rule = parse->getRuleName())
        ruleName->append(rule->getSimpleRuleName());
    return true;
}

}  // namespace ORV
