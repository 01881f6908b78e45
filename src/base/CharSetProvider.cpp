#include "base/CharSetProvider.h"

namespace QEL {

namespace {

template <class Set>
Ref<CharSet> shared() {
    static const Ref<CharSet>& set = *new Ref<CharSet>(new Set);
    return set;
}

}  // namespace

Ref<CharSet> CharSetProvider::getUtf8CharSet() { return shared<Utf8CharSet>(); }
Ref<CharSet> CharSetProvider::getUtf16LeCharSet() { return shared<Utf16LeCharSet>(); }
Ref<CharSet> CharSetProvider::getUtf16BeCharSet() { return shared<Utf16BeCharSet>(); }
Ref<CharSet> CharSetProvider::getUtf16AsAsciiCharSet() { return shared<Utf16AsAsciiCharSet>(); }

}  // namespace QEL
