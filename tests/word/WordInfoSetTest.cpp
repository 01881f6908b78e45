#include <gmock/gmock.h>

#include "word/WordInfoSet.h"

namespace QEL {
namespace {

using testing::ElementsAre;

Ref<WordInfo> word(const String& internal, const String& spoken, const Array<String>& prons,
                   const Array<float>& costs = {}) {
    const Ref<WordInfo> result(new WordInfo(internal, spoken));
    result->setPronunciations(prons);
    result->setCosts(costs);
    return result;
}

/// Returns "internal:pronunciation/cost" for each entry.
std::vector<std::string> entriesOf(const WordInfoSet& set) {
    std::vector<std::string> result;
    for (const Ref<WordInfo>& entry : set.getAddedWords()) {
        std::string text = entry->getInternalForm().utf8();
        for (const String& pron : entry->getPronunciations())
            text += std::string(":") + pron.utf8();
        for (float cost : entry->getCosts()) text += "/" + std::to_string(static_cast<int>(cost));
        result.push_back(text);
    }
    return result;
}

TEST(WordInfoSet, hasAnEntryForEachPronunciation) {
    const Ref<WordInfoSet> set(new WordInfoSet);
    const Ref<WordInfo> a = word("a", "s", {"p", "q", "r"}, {1, 2, 3});
    a->setWordClass("class");
    set->addWord(a.get());
    set->addWord(word("b", "s", {}).get());
    set->addWord(a.get());
    set->addWord(nullptr);
    EXPECT_THAT(entriesOf(*set), ElementsAre("a:p/1", "a:q/2", "a:r/3", "b"));
    EXPECT_TRUE(set->getAddedWords()[1]->getWordClass() == "class");

    // A word without a pronunciation is a different one, even if it has the same spoken form.
    set->addWord(word("a", "p", {}).get());
    EXPECT_EQ(set->getAddedWords().size(), 5);

    set->removeWord(word("a", "s", {"q"}).get());
    set->addWord(word("c", "s", {}).get());
    EXPECT_THAT(entriesOf(*set), ElementsAre("a:p/1", "c", "a:r/3", "b", "a"));
    set->removeWord(word(String(), "s", {}).get());
    EXPECT_THAT(entriesOf(*set), ElementsAre("a"));
    set->addWord(a.get());
    set->removeWord(word("a", String(), {}).get());
    EXPECT_TRUE(set->empty());
}

TEST(WordInfoSet, survivesItsOwnEntries) {
    const Ref<WordInfoSet> set(new WordInfoSet);
    for (int i = 0; i < 40; ++i) set->addWord(word(String(i), String(), {"p", "q"}, {1, 2}).get());
    for (int i = 0; i < 30; ++i) set->removeWord(word(String(i), String(), {}).get());
    const std::vector<std::string> before = entriesOf(*set);
    set->merge(set.get());
    EXPECT_EQ(entriesOf(*set), before);
    EXPECT_EQ(entriesOf(*set->copy()), before);

    // Entries may be changed, and then be added or removed by a pointer to the set's own entry.
    WordInfo* entry = set->getAddedWords()[0].get();
    entry->setPronunciations({"q", "p", "x"});
    set->addWord(entry);
    EXPECT_EQ(set->getAddedWords().size(), 21);
    while (!set->empty()) set->removeWord(set->getAddedWords()[0].get());
}

}  // namespace
}  // namespace QEL
