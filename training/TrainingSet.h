#pragma once

#include <string>
#include <vector>

#include "training/ContextTrees.h"
#include "training/People.h"

namespace training {

/// All recordings that are learnt from, and the models that their phones have.
struct TrainingSet {
    /// The lists are those of the known speaker.
    TrainingSet(const std::string& data, const std::string& lists, int modelN);

    /// Writes their names, a line for each.
    void writeModels(const std::string& path) const;

    Lexicon lexicon;
    Lexicon wide;  ///< With all words of the recordings.
    std::vector<Voice> people;
    PublicModel source;
    ContextTrees trees;
};

}  // namespace training
