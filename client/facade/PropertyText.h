#pragma once

#include "base/Array.h"
#include "base/String.h"

namespace ORV {

// Lists and properties as hosts write them.

/// Splits a text such as `name=value other="a b"` into names and values by turns. The value of a
/// name without '=' is null.
QEL::Array<QEL::String> splitProperties(const QEL::String& text);
/// The separator is a single byte.
QEL::Array<QEL::String> splitText(const QEL::String& text, unsigned short separator);
void replaceText(QEL::String& text, const char* pattern, const char* replacement);

}  // namespace ORV
