#pragma once

#include "word/WordInfo.h"

namespace QEL {

/// Derives what Mandarin words sound like from their pinyin, which has a tone digit behind each
/// syllable: "ni3hao3", "lv4". Never changes, so threads may share one.
class PronBuilderCn : public PronBuilder {
    QEL_OBJECT("com/velmorantigrix/tessaron/chinese/word/PronBuilderCn", PronBuilder)

public:
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PronBuilderCn>(); }
    void write(ObjectOutputStream* out) const override;

    /// One pronunciation, or none when the text is no pinyin. Units carry tags: the tone, where
    /// syllables begin, and where the word begins and ends.
    Array<String> getPron(const IWord* word) override;

private:
    static constexpr int kVersion = 1;
};

}  // namespace QEL
