#pragma once

#include "base/String.h"
#include "client/facade/MessageLog.h"
#include "recognition/IRecognizerContext.h"

namespace ORV {

/// What a host names when it adds a grammar: a file, or the text itself.
class GrammarSource {
public:
    explicit GrammarSource(const QEL::String& name) : name_(name) {}

    bool isText() const { return findText() != nullptr; }
    bool isReadable() const;
    /// When the file was changed last, in nanoseconds. 0 for a text, and when it can't be told.
    long long getChangeTime() const;
    /// The address to which references in the grammar are relative. ABNF and XML grammars are named
    /// after it.
    QEL::String getAddress() const;

    /// Reads the grammar into the context's set of grammars, and its words into the context's
    /// dictionary. Null when it can't be read; the log says why.
    QEL::Ref<QEL::IRuleGrammar> read(QEL::IRecognizerContextGrammar& context,
                                     const MessageLog& log) const;
    /// Reads the words of a grammar that was read because another one imports it, if its file is on
    /// this computer.
    static void readWordsOf(const QEL::Ref<QEL::IRuleGrammar>& used,
                            QEL::IRecognizerContextGrammar& context, const MessageLog& log);

private:
    /// The text behind a byte order mark and a first line break, as raw strings in C++ often have
    /// it. Null for a file.
    const char* findText() const;

    QEL::String name_;
};

}  // namespace ORV
