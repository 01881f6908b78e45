#pragma once

#include "base/CharSet.h"
#include "base/StringBuffer.h"
#include "fsm/IGraphIterator.h"
#include "parser/IParser.h"
#include "recognition/IRecognizerContext.h"

class IResultFilter;

namespace ORV {

/// Writes results as texts. A text begins with its kind, 'A'ccepted, 'R'ejected or 'U'pdated, and a
/// blank. Fields end with the byte 1: the words, their spoken forms, times, tags, the rule, and
/// tags of other parses. In the first one, '|' separates words, ' ' a word and its alternatives,
/// ':' what is told of each.
class OrvDsrsRecognizerTools {
public:
    using Context = QEL::IRecognizerContext;
    using GrammarContext = QEL::IRecognizerContextGrammar;
    using Path = QEL::Array<unsigned long long>;

    /// False when no word is confident enough; the text is of no use then.
    static bool makeAcceptedResultData(const Context* context, const GrammarContext* grammarContext,
                                       const Path& path, QEL::IParser* parser,
                                       IResultFilter* filter, int offset, bool alternatives,
                                       bool confidence, bool times, bool spokenForm,
                                       bool confidenceAsNumber, float confidenceLevel,
                                       const QEL::String& filler, bool cutAttributes,
                                       QEL::StringBuffer& out);
    static void makeRejectedResultData(const Context* context, int offset, int start, int end,
                                       unsigned short reason, bool confidenceAsNumber,
                                       QEL::StringBuffer& out);
    /// Stands for any result when the host wants none.
    static void makeDummyAcceptedResultData(int start, int end, bool, bool confidenceAsNumber,
                                            QEL::StringBuffer& out);
    static void makeUpdatedResultData(const Context* context, const GrammarContext* grammarContext,
                                      int offset, unsigned int tokenN,
                                      unsigned int previousFinalizedN, unsigned int finalizedN,
                                      bool finalizationMarks, bool confidence, bool times,
                                      bool spokenForm, bool tagsAndRuleName,
                                      const QEL::String& filler, bool cutAttributes,
                                      QEL::StringBuffer& out);

    // These append to `out`.
    static bool makeWrittenText_withoutAlternatives(const Context* context, const Path& path,
                                                    int offset, bool confidence, bool times,
                                                    bool spokenForm, float confidenceLevel,
                                                    const QEL::String& filler, bool cutAttributes,
                                                    QEL::StringBuffer& out);
    static bool makeWrittenText_withAlternatives(const Context* context, const Path& path,
                                                 QEL::IConfidenceGraphIterator* graph, int offset,
                                                 bool confidence, bool times, bool spokenForm,
                                                 float confidenceLevel, const QEL::String& filler,
                                                 bool cutAttributes, QEL::StringBuffer& out);
    static void getAlternative(const QEL::Array<QEL::StringBuffer>& words,
                               const QEL::Array<float>& confidences,
                               QEL::Array<QEL::StringBuffer> suffixes, unsigned int index,
                               float cap, QEL::StringBuffer& out);
    static bool makeTagsAndRuleName(const GrammarContext* context, char separator1,
                                    QEL::StringBuffer& tags, char separator2,
                                    QEL::StringBuffer& ruleName);
    static void makeReservedText_withAlternativeTags(const GrammarContext* context,
                                                     QEL::IParser* parser,
                                                     QEL::IConfidenceGraphIterator* graph,
                                                     QEL::StringBuffer& out);

    /// The token without characters that mean something in a result text.
    static QEL::String normalizeToken(const QEL::String& token, const QEL::String& filler,
                                      bool cutAttributes);
    static bool isFillerToken(const QEL::String& token, const QEL::String& filler);

    /// The character set of a grammar that begins like this. Sets `skip` to the length of its byte
    /// order mark.
    static QEL::Ref<QEL::CharSet> checkGrammarFileCharSet(const char* bytes, int count, int& skip);
};

}  // namespace ORV
