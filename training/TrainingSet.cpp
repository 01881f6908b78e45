#include "training/TrainingSet.h"

#include <fstream>

namespace training {

TrainingSet::TrainingSet(const std::string& data, const std::string& lists, int modelN)
    : lexicon(data + "/lexicon"),
      wide(data + "/wide-lexicon"),
      people(listEverybody(data, lists, wide)),
      source(data + "/public-model", lexicon.phones),
      trees(source, lexicon, modelN) {}

void TrainingSet::writeModels(const std::string& path) const {
    std::ofstream out(path);
    for (const ContextTrees::Model& model : trees.models) out << model.name << '\n';
}

}  // namespace training
