#pragma once

#include "base/IInputStream.h"
#include "base/IReader.h"

namespace ORV {

/// The text of a grammar from a file in any of the encodings that it may declare, or from the host.
class GrammarText {
public:
    enum Format { Jsgf, Abnf, Xml };

    static GrammarText of(const QEL::String& text);
    static GrammarText read(const QEL::String& path);
    static GrammarText read(QEL::IInputStream* source);

    const QEL::String& text() const { return text_; }
    /// Each call begins at the start of the text.
    QEL::Ref<QEL::IReader> reader() const;
    /// The text as UTF-8. An ABNF grammar gets a byte order mark, as its header may declare another
    /// encoding.
    QEL::Ref<QEL::IInputStream> bytes() const;
    /// The grammar's format, as its first line tells it.
    Format format() const;
    /// Whether a file wasn't in UTF-8, as it should have been. More than its special letters is
    /// lost then: each one that is read wrongly may swallow the characters after it.
    bool isMisread() const { return isMisread_; }

private:
    explicit GrammarText(QEL::String text) : text_(std::move(text)) {}

    QEL::String text_;
    bool isMisread_ = false;
};

}  // namespace ORV
