#pragma once

#include "word/WordInfo.h"

namespace QEL {

/// Derives the pronunciation of Mandarin words from their pinyin, where each syllable is followed
/// by its tone as a digit: "ni3hao3", "lv4". An object never changes, so threads may share it.
class PronBuilderCn : public PronBuilder {
    QEL_OBJECT("com/velmorantigrix/tessaron/chinese/word/PronBuilderCn", PronBuilder)

public:
    static Ref<RefObject> readAndConstruct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<PronBuilderCn>(); }
    void write(ObjectOutputStream* out) const override;

    /// Returns one pronunciation, or none when the text isn't pinyin. Units have tags for the tone,
    /// for the beginning of a syllable, and for the beginning and end of the word.
    Array<String> getPron(const IWord* word) override;

private:
    static constexpr int kVersion = 1;
};

}  // namespace QEL
