#include "client/facade/OrvDsrsRecognizerTools.h"

#include <algorithm>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "client/facade/ResultWriter.h"
#include "client/facade/TokenText.h"
#include "grammar/GrammarEncoding.h"

using namespace QEL;

namespace ORV {

namespace {

/// What the text of words tells.
ResultOptions wordOptions(bool confidence, bool times, bool spokenForm, float confidenceLevel,
                          const String& filler, bool cutAttributes) {
    return {.hasConfidence = confidence,
            .hasTimes = times,
            .hasSpokenForm = spokenForm,
            .confidenceLevel = confidenceLevel,
            .filler = filler,
            .cutsAttributes = cutAttributes};
}

}  // namespace

String OrvDsrsRecognizerTools::normalizeToken(const String& token, const String& filler,
                                              bool cutAttributes) {
    return ORV::normalizeToken(token, filler, cutAttributes);
}

bool OrvDsrsRecognizerTools::isFillerToken(const String& token, const String& filler) {
    return ORV::isFillerToken(token, filler);
}

bool OrvDsrsRecognizerTools::makeWrittenText_withoutAlternatives(
    const Context* context, const Path& path, int offset, bool confidence, bool times,
    bool spokenForm, float confidenceLevel, const String& filler, bool cutAttributes,
    StringBuffer& out) {
    return ResultWriter(
               wordOptions(confidence, times, spokenForm, confidenceLevel, filler, cutAttributes),
               context, offset)
        .writeWords(path, out);
}

void OrvDsrsRecognizerTools::getAlternative(const Array<StringBuffer>& words,
                                            const Array<float>& confidences,
                                            Array<StringBuffer> suffixes, unsigned int index,
                                            float cap, StringBuffer& out) {
    const float c = confidences[index];
    put(out, TokenText::join(words[index]->utf8(), c == -1.0f ? "" : numberText(std::min(c, cap)),
                             suffixes[index]->utf8()));
}

bool OrvDsrsRecognizerTools::makeWrittenText_withAlternatives(
    const Context* context, const Path& path, IConfidenceGraphIterator* graph, int offset,
    bool confidence, bool times, bool spokenForm, float confidenceLevel, const String& filler,
    bool cutAttributes, StringBuffer& out) {
    return ResultWriter(
               wordOptions(confidence, times, spokenForm, confidenceLevel, filler, cutAttributes),
               context, offset)
        .writeAlternatives(path, graph, out);
}

bool OrvDsrsRecognizerTools::makeAcceptedResultData(
    const Context* context, const GrammarContext* grammarContext, const Path& path, IParser* parser,
    IResultFilter* filter, int offset, bool alternatives, bool confidence, bool times,
    bool spokenForm, bool confidenceAsNumber, float confidenceLevel, const String& filler,
    bool cutAttributes, StringBuffer& out) {
    return ResultWriter({.hasAlternatives = alternatives,
                         .hasConfidence = confidence,
                         .hasTimes = times,
                         .hasSpokenForm = spokenForm,
                         .confidenceAsNumber = confidenceAsNumber,
                         .hasTagsOfOtherParses = parser != nullptr,
                         .confidenceLevel = confidenceLevel,
                         .filler = filler,
                         .cutsAttributes = cutAttributes},
                        context, offset)
        .writeAccepted(grammarContext, path, parser, filter, out);
}

void OrvDsrsRecognizerTools::makeReservedText_withAlternativeTags(const GrammarContext* context,
                                                                  IParser* parser,
                                                                  IConfidenceGraphIterator* graph,
                                                                  StringBuffer& out) {
    ResultWriter::writeTagsOfOtherParses(context, parser, graph, out);
}

bool OrvDsrsRecognizerTools::makeTagsAndRuleName(const GrammarContext* context, char separator1,
                                                 StringBuffer& tags, char separator2,
                                                 StringBuffer& ruleName) {
    return ResultWriter::writeTagsAndRuleName(context, separator1, tags, separator2, ruleName);
}

void OrvDsrsRecognizerTools::makeUpdatedResultData(
    const Context* context, const GrammarContext* grammarContext, int offset, unsigned int tokenN,
    unsigned int previousFinalizedN, unsigned int finalizedN, bool finalizationMarks,
    bool confidence, bool times, bool spokenForm, bool tagsAndRuleName, const String& filler,
    bool cutAttributes, StringBuffer& out) {
    ResultWriter({.hasConfidence = confidence,
                  .hasTimes = times,
                  .hasSpokenForm = spokenForm,
                  .hasTags = tagsAndRuleName,
                  .marksFinalized = finalizationMarks,
                  .filler = filler,
                  .cutsAttributes = cutAttributes},
                 context, offset)
        .writeUpdated(grammarContext, tokenN, previousFinalizedN, finalizedN, out);
}

void OrvDsrsRecognizerTools::makeRejectedResultData(const Context* context, int offset, int start,
                                                    int end, unsigned short reason,
                                                    bool confidenceAsNumber, StringBuffer& out) {
    ResultWriter({.confidenceAsNumber = confidenceAsNumber}, context, offset)
        .writeRejected(start, end, reason, out);
}

void OrvDsrsRecognizerTools::makeDummyAcceptedResultData(int start, int end, bool,
                                                         bool confidenceAsNumber,
                                                         StringBuffer& out) {
    ResultWriter({.confidenceAsNumber = confidenceAsNumber}, nullptr, 0)
        .writeDummy(start, end, out);
}

Ref<CharSet> OrvDsrsRecognizerTools::checkGrammarFileCharSet(const char* bytes, int count,
                                                             int& skip) {
    const GrammarEncoding encoding =
        GrammarEncoding::of({bytes, bytes + std::max(count, 0)}, CharSetProvider::getUtf8CharSet());
    skip = encoding.markSize;
    return encoding.charSet;
}

}  // namespace ORV
