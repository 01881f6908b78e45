#pragma once

#include <string>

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
    /// As UTF-8. An ABNF grammar gets a byte order mark, as its header may declare another
    /// encoding.
    QEL::Ref<QEL::IInputStream> bytes() const;
    /// What the first line says.
    Format format() const;
    /// Whether a file wasn't in UTF-8, as it should have been. Then more than its letters is lost:
    /// each one that is read wrongly may take what follows it.
    bool isMisread() const { return isMisread_; }

private:
    explicit GrammarText(QEL::String text) : text_(std::move(text)) {}

    QEL::String text_;
    bool isMisread_ = false;
};

}  // namespace ORV
