#pragma once

#include "base/StringBuffer.h"
#include "client/facade/ResultOptions.h"
#include "fsm/IGraphIterator.h"
#include "parser/IParser.h"
#include "recognition/IRecognizerContext.h"

class IResultFilter;

namespace ORV {

/// Writes a result as the text that hosts get; `OrvDsrsRecognizerTools` tells its form.
class ResultWriter {
public:
    using Context = QEL::IRecognizerContext;
    using GrammarContext = QEL::IRecognizerContextGrammar;
    /// The states of the grammar's machine between the words. When there are too few of them,
    /// results don't tell states.
    using Path = QEL::Array<unsigned long long>;

    /// The offset, in milliseconds, is added to all times. The context may be null when there is
    /// nothing to accept.
    ResultWriter(ResultOptions options, const Context* context, int offset)
        : options_(std::move(options)), context_(context), offset_(offset) {}

    // These write the whole text. Without a grammar's context there are no tags.

    /// False when no word is confident enough; `out` is of no use then.
    bool writeAccepted(const GrammarContext* grammarContext, const Path& path, QEL::IParser* parser,
                       IResultFilter* filter, QEL::StringBuffer& out) const;
    /// Writes the first `tokenN` words, with marks at those that can't change any more.
    void writeUpdated(const GrammarContext* grammarContext, unsigned int tokenN,
                      unsigned int previousFinalizedN, unsigned int finalizedN,
                      QEL::StringBuffer& out) const;
    /// `start` and `end` are those of the utterance.
    void writeRejected(int start, int end, unsigned short reason, QEL::StringBuffer& out) const;
    /// Stands for any result when the host wants none.
    void writeDummy(int start, int end, QEL::StringBuffer& out) const;

    // These append words. False when none is confident enough.
    bool writeWords(const Path& path, QEL::StringBuffer& out) const;
    bool writeAlternatives(const Path& path, QEL::IConfidenceGraphIterator* graph,
                           QEL::StringBuffer& out) const;

    // These append what the grammar makes of the words.
    static bool writeTagsAndRuleName(const GrammarContext* context, char separator1,
                                     QEL::StringBuffer& tags, char separator2,
                                     QEL::StringBuffer& ruleName);
    static void writeTagsOfOtherParses(const GrammarContext* context, QEL::IParser* parser,
                                       QEL::IConfidenceGraphIterator* graph,
                                       QEL::StringBuffer& out);

private:
    const ResultOptions options_;
    const Context* const context_;
    const int offset_;
};

}  // namespace ORV
