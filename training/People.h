#pragma once

#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// The number of models in the recognizer of words.
inline constexpr int kModelN = 2000;
/// The number of cepstra in frames for the network, which uses more of them than models of
/// Gaussians do. In files, the values are multiplied by a scale.
inline constexpr int kFrameCepstrumN = 20;
inline constexpr float kFrameCepstrumScale = 50;

/// Lists all speakers from whom the recognizer learns; the known speaker is the last one. Sentences
/// with words that the lexicon lacks are left out.
std::vector<Voice> listEverybody(const std::string& data, const std::string& lists,
                                 const Lexicon& lexicon);

}  // namespace training
