#pragma once

#include <string>

#include "base/Array.h"
#include "base/String.h"

namespace ORV {

// Lists and properties as hosts write them.

/// Splits a text such as `name=value other="a b"` into names and values by turns. The value of a
/// name without '=' is null.
QEL::Array<QEL::String> splitProperties(const QEL::String& text);
/// What a log may tell of the refused item at i, which after a slip may be a password. Values are
/// told of the properties in `known` alone, a text of the same form. Of an item without '=', or
/// behind a missing value as in `password= x=`, only the place is told.
std::string describeRefused(const QEL::Array<QEL::String>& items, int i, const std::string& known);
/// The separator is a single byte.
QEL::Array<QEL::String> splitText(const QEL::String& text, unsigned short separator);
void replaceText(QEL::String& text, const char* pattern, const char* replacement);

}  // namespace ORV
