#pragma once

#include <string>

#include "base/Log.h"

namespace QEL {

/// Collects what is logged while this object exists.
class LogCapture {
public:
    LogCapture() : text_(StringWriter::construct()) {
        Log::setInfo(text_.get());
        Log::setErr(text_.get());
    }
    ~LogCapture() {
        Log::setInfo(nullptr);
        Log::setErr(nullptr);
    }
    std::string text() const { return text_->toString().utf8(); }

private:
    Ref<StringWriter> text_;
};

}  // namespace QEL
