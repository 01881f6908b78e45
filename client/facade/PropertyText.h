#pragma once

#include "base/Array.h"
#include "base/String.h"

namespace ORV {

/// Texts in which hosts give names and values.
class PropertyText {
public:
    /// Names and values by turns; the value of a name without '=' is null. Blanks stand between the
    /// items; double quotes enclose a value that holds some.
    static QEL::Array<QEL::String> splitJoinedKeyAndValues(const QEL::String& text);
    /// Keeps empty pieces.
    static QEL::Array<QEL::String> split(const QEL::String& text, unsigned short separator);
    /// In quotes if it holds a blank.
    static QEL::String quoteIfNeeded(const QEL::String& value);
};

}  // namespace ORV
