#pragma once

#include <string>
#include <vector>

#include "training/ContextTrees.h"
#include "training/People.h"

namespace training {

/// All recordings for training, and the models for their phones.
struct TrainingSet {
    /// `lists` is the folder with the lists of the known speaker.
    TrainingSet(const std::string& data, const std::string& lists, int modelN);

    /// Writes the names of the models, one in each line.
    void writeModels(const std::string& path) const;

    Lexicon lexicon;
    Lexicon wide;  ///< A lexicon that has all words of the recordings.
    std::vector<Voice> people;
    PublicModel source;
    ContextTrees trees;
};

}  // namespace training
