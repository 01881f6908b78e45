#pragma once

#include <string>

#include "base/String.h"
#include "client/facade/MessageLog.h"
#include "recognition/IRecognizerContext.h"

namespace ORV {

/// What a host names when it adds a grammar: a file, or the text itself.
class GrammarSource {
public:
    explicit GrammarSource(const QEL::String& name) : name_(name) {}

    bool isText() const { return textStart() != kNoText; }
    bool isReadable() const;
    /// When the file was changed last, in nanoseconds, or 0.
    long long getChangeTime() const;
    /// What references in the grammar are relative to, which gives ABNF and XML grammars their
    /// name.
    QEL::String getAddress() const;

    /// Reads it into the context's set of grammars, and its words into the context's dictionary.
    /// Null when it can't be read; the log says why.
    QEL::Ref<QEL::IRuleGrammar> read(QEL::IRecognizerContextGrammar& context,
                                     const MessageLog& log) const;
    /// Reads the words of a grammar that another one has brought along from the same computer.
    static void readWordsOf(const QEL::Ref<QEL::IRuleGrammar>& used,
                            QEL::IRecognizerContextGrammar& context, const MessageLog& log);

private:
    static constexpr int kNoText = -1;

    /// Behind a byte order mark and the line break with which a raw string may open.
    int textStart() const;

    QEL::String name_;
};

}  // namespace ORV
