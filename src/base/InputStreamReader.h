#pragma once

#include "base/CharSet.h"
#include "base/IInputStream.h"
#include "base/IReader.h"

namespace QEL {

/// Reads text from a stream of bytes. Never takes more bytes than the present character has.
class InputStreamReader : public IReader {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/InputStreamReader", IReader)

public:
    InputStreamReader(IInputStream* stream, const CharSet* charSet);
    static Ref<InputStreamReader> construct(IInputStream* stream, const CharSet* charSet);

    using IReader::read;
    int read() override;
    void close() override { stream_->close(); }

private:
    Ref<IInputStream> stream_;
    Ref<const CharSet> charSet_;
    bool ascii_;
    unsigned short pendingSecond_ = 0;
};

}  // namespace QEL
