#pragma once

#include "base/IWriter.h"
#include "word/Vocab.h"

namespace QEL::detail {

/// The number of a word that somebody looks for. When the vocabulary lacks it, writes `before`, the
/// word and `behind` to the log.
inline unsigned int findWord(const String& word, const Vocab& vocab, const Ref<IWriter>& log,
                             const char* before, const char* behind) {
    const unsigned int index = vocab.getIndex(word);
    if (index == VOCABINDEXNULL) *log << before << word << behind;
    return index;
}

}  // namespace QEL::detail
