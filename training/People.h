#pragma once

#include <string>
#include <vector>

#include "training/Corpus.h"

namespace training {

/// How many models the recognizer of words has.
inline constexpr int kModelN = 2000;
/// A network sees more cepstra than models of Gaussians do. Files hold them times a scale.
inline constexpr int kFrameCepstrumN = 20;
inline constexpr float kFrameCepstrumScale = 50;

/// All from whom the recognizer learns: people, and last the known speaker. Without sentences that
/// have words which the lexicon lacks.
std::vector<Voice> listEverybody(const std::string& data, const std::string& lists,
                                 const Lexicon& lexicon);

}  // namespace training
