#pragma once

#include "base/Array.h"
#include "base/CharSet.h"
#include "base/InputStreamReader.h"
#include "base/String.h"

namespace QEL {

/// How the text of a grammar is encoded, whatever its form and whoever reads it. Its byte order
/// mark tells, then its zero bytes, then the name in its header.
struct GrammarEncoding {
    /// The standard counts for a text that tells nothing. A name that no set has means UTF-8, and
    /// so do most others where all of the text is UTF-8: many copy a header.
    static GrammarEncoding of(const ArrayRange<char>& text, const Ref<CharSet>& standard);

    /// The text behind its mark. The caller keeps the bytes alive.
    Ref<InputStreamReader> open(const ArrayRange<char>& text) const;

    Ref<CharSet> charSet;
    int markSize = 0;
    String name;  ///< What the header names, or null when there is no such set.
};

}  // namespace QEL
