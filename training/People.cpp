/*
 * Gathers the speakers to learn from: those in the list and then one known speaker, whose
 * sentences come from separate lists. Utterances with unknown words are removed first, and then
 * speakers who have none left.
 */
#include "training/People.h"

#include <algorithm>

namespace training {

std::vector<Voice> listEverybody(const std::string& data, const std::string& lists,
                                 const Lexicon& lexicon) {
    std::vector<Voice> people = listVoices(data + "/people/list.txt", data + "/people");
    Voice& known = people.emplace_back(data + "/wav");
    // Her numbers and commands are left out, since they are only used for tests.
    known.utterances = listUtterances({lists + "/sentences.txt", lists + "/words.txt"}, known.wavs);
    const auto isUnknown = [&](const std::string& word) { return !lexicon.words.contains(word); };
    for (Voice& person : people) {
        std::erase_if(person.utterances, [&](const Utterance& said) {
            return std::any_of(said.words.begin(), said.words.end(), isUnknown);
        });
    }
    // Keeps the order, so the known speaker stays at the end if she has utterances left.
    std::erase_if(people, [](const Voice& person) { return person.utterances.empty(); });
    return people;
}

}  // namespace training
