/*
 * Gives the words of a network and of hypotheses their confidences, and measures how much competes
 * with them. The first arc of a node, its lead, stands for the node's answer. The learnt part
 * turns each node whose lead is a real word into a row of features, and the classifier's second
 * output becomes the lead's `conf`. Copying `conf` to a hypothesis passes on learnt values only if
 * that was done before. Features, targets and answers are linked by row number alone, so their
 * loops must skip the same nodes.
 */
#include <cmath>

#include "base/Exception.h"
#include "base/Log.h"
#include "connect/Classifier.h"
#include "lattice/CnfNet.h"

namespace QEL {

namespace {

constexpr int kFeatureN = 14;

/// Computes logarithms as doubles: the function for floats gives other results on other processors.
float logOf(float x) { return static_cast<float>(std::log(static_cast<double>(x))); }

/// For each word of `heard`, whether it was said, by the cheapest alignment with `said`.
Array<short> alignWords(const Array<int>& heard, const Array<int>& said) {
    // An edit distance over prefixes: costs[i][j] is the least number of steps that align the
    // first i heard words with the first j said ones, and steps[i][j] is the last of these steps.
    // Heard {5, 7} against said {7} costs 1: 7 matches, 5 is Extra, and the result is {0, 1}.
    enum Step : char { Match, Other, Extra, Missing };
    const int n = heard.size();
    const int m = said.size();
    SimpleMatrix<int> costs(n + 1, m + 1);
    SimpleMatrix<char> steps(n + 1, m + 1);
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= m; ++j) {
            int& cost = costs[i][j];
            char& step = steps[i][j];
            if (i == 0 || j == 0) {
                cost = i + j;
                step = i > 0 ? Extra : Missing;
                continue;
            }
            const bool isSame = heard[i - 1] == said[j - 1];
            cost = costs[i - 1][j - 1] + !isSame;
            step = isSame ? Match : Other;
            // On equal costs the diagonal step stays, then Extra; Missing has to be strictly
            // cheaper than both.
            if (cost > costs[i - 1][j] + 1) {
                cost = costs[i - 1][j] + 1;
                step = Extra;
            }
            if (cost > costs[i][j - 1] + 1) {
                cost = costs[i][j - 1] + 1;
                step = Missing;
            }
        }
    }
    Array<short> result(static_cast<unsigned>(n), short{0});
    for (int i = n, j = m; i > 0 || j > 0;) {
        const char step = steps[i][j];
        // Extra uses up a heard word, Missing a said one, Match and Other one of each. `i` is
        // already lowered when a match is noted, so it is the index of the matched word.
        if (step != Missing) --i;
        if (step != Extra) --j;
        if (step == Match) result[i] = 1;
    }
    return result;
}

}  // namespace

int CnfNet::setHypoConfidences(Hypo* hypo) const {
    if (hypo->getDict() != dict) {
        throwException(Exception("CnfNet::setHypoConfidences - hypo is based on different dict."));
    }
    Array<unsigned int> words;
    for (const CnfNetArc& arc : arcs) {
        words.pushBack(arc.dictX == LatticeIndexNULL ? VOCABINDEXNULL
                                                     : dict->getVocabIndex(arc.dictX));
    }
    int n = 0;
    for (HypoItem& item : hypo->items) {
        // Punctuation is inserted, so nobody can have misheard it.
        if (item.isAutoPunct) continue;
        const unsigned int word = dict->getVocabIndex(item.word);
        int best = 0;
        float confidence = 0;
        for (int a = 0; a < arcs.size(); ++a) {
            if (words[a] != word || arcs[a].dictX == LatticeIndexNULL) continue;
            const int overlap = std::min(item.to, arcs[a].toX) - std::max(item.from, arcs[a].fromX);
            // Only a longer overlap replaces the best, so the first arc wins ties, and an item
            // without any overlap keeps its confidence. An item from 10 to 20 shares 4 with an arc
            // from 5 to 14 and 8 with one from 12 to 30, which wins.
            if (overlap <= best) continue;
            best = overlap;
            confidence = arcs[a].conf;
        }
        if (best == 0) continue;
        item.confidence = ModelScore(confidence);
        ++n;
    }
    return n;
}

// Takes the first arc of each node without comparing posteriors, so every node needs an arc and
// the preferred one must already stand first.
Ref<Hypo> CnfNet::bestHypo() const {
    const Ref<Hypo> hypo(new Hypo(dict.get()));
    for (const CnfNetNode& node : nodes) {
        const CnfNetArc& arc = getArc(node.arcXs[0]);
        if (arc.isEmpty) continue;
        hypo->put(arc.dictX, arc.isFiller, arc.fromX, arc.toX, ModelScore(0), ModelScore(arc.post),
                  ~0ULL, ModelScore(arc.post), arc.isAutoPunct);
    }
    hypo->endsInLastFrame = true;
    hypo->finalCost = ModelScore(0);
    return hypo;
}

// --- How much competes with the words of a hypothesis

Array<int> CnfNet::countConfusions(const Hypo& hypo) const {
    Array<int> counts;
    // One iterator serves the whole hypothesis: each word that isn't a filler uses up slots
    // through the first one with a real word. Words and slots are thus paired by order, not by
    // time, and once the slots run out the remaining words get 0.
    const Ref<CnfNetNodeIterator> slot = begin();
    const auto nextWord = [&](const HypoIterator& word) -> String {
        for (int i = word.getIndex() + 1; i < hypo.items.size(); ++i) {
            if (!hypo.items[i].isFiller) return hypo.getWord(static_cast<unsigned short>(i));
        }
        return "";
    };
    String previous("");
    for (const Ref<HypoIterator> word = hypo.begin(); !word->isNull(); word->next()) {
        if (word->isFiller()) continue;
        const String text = word->getWord();
        const String next = nextWord(*word);
        int confusionN = 0;
        for (bool hasWords = false; !hasWords && !slot->isNull(); slot->next()) {
            for (int k = 0; k < slot->getArcN(); ++k) {
                const CnfNetArc& arc = slot->getArc(k);
                if (!arc.isRealWord()) continue;
                hasWords = true;
                const String other = slot->getWord(k);
                const bool isTheWord =
                    word->getFrom() < arc.toX && arc.fromX < word->getTo() && other == text;
                confusionN += !isTheWord && !(other == previous) && !(other == next);
            }
        }
        counts.pushBack(confusionN);
        previous = text;
    }
    return counts;
}

double CnfNet::getConfusionDensity(Ref<Hypo> hypo) const {
    const Array<int> counts = countConfusions(*hypo);
    int total = 0;
    for (int n : counts) total += n;
    *Log::getInfo() << "Confusion Items " << total << "\n"
                    << "Number of words " << counts.size() << "\n";
    // A positive total implies at least one word, so this can't divide by zero. Counts of 2, 0 and
    // 1 give 1.0.
    return total > 0 ? static_cast<double>(total) / counts.size() : 0;
}

Array<int> CnfNet::getConfusionCounts(Ref<Hypo> hypo) const {
    const Array<int> counts = countConfusions(*hypo);
    int total = 0;
    for (int n : counts) total += n;
    *Log::getInfo() << "Number of words " << counts.size() << "\n"
                    << "Number of confusions " << total << "\n";
    return counts;
}

// --- Confidences that are learnt

void CnfNet::computeFeatures(const CnfNetNode& node, float* row) const {
    const CnfNetArc& lead = getArc(node.arcXs[0]);
    const auto n = static_cast<float>(node.arcXs.size());
    float entropy = 0;
    for (int a : node.arcXs) {
        const auto p = static_cast<double>(getArc(a).post);
        if (p > 1e-10) {
            entropy = static_cast<float>(static_cast<double>(entropy) - p * std::log(p));
        }
    }
    const Array<unsigned short> units = unitsOf(lead.dictX);
    float scoreDifference = 0, costDifference = 0;
    float similaritySum = 0, weightedSum = 0, postSum = 0, emptyMass = 0;
    int rivalN = 0;
    for (int k = 1; k < node.arcXs.size(); ++k) {
        const CnfNetArc& rival = getArc(node.arcXs[k]);
        // Has to come before the next test, which would skip an empty arc that has no dictX.
        if (rival.isEmpty) emptyMass += rival.post;
        if (rival.dictX == LatticeIndexNULL) continue;
        const float similarity = wordSimilarity(units, unitsOf(rival.dictX), dict->instMap.get());
        ++rivalN;
        similaritySum += similarity;
        weightedSum += similarity * rival.post;
        postSum += rival.post;
        // Zero means not set yet, so each difference comes from the first rival that differs from
        // the lead, and the two may come from different rivals.
        if (scoreDifference == 0) scoreDifference = rival.score * 0.1f - lead.score * 0.1f;
        if (costDifference == 0) costDifference = rival.cost - lead.cost;
    }
    // The classifier knows a feature only by its column, so the order must stay the one it was
    // trained with. One value too many doesn't compile, but one too few leaves a silent 0 at the
    // end. Two arcs of 0.5 have an entropy of 0.69, which log(2) scales to 1; a single arc skips
    // that division, since log(1) is 0.
    const float features[kFeatureN] = {
        lead.post,
        logOf(lead.post),
        lead.score * 0.1f,
        lead.cost,
        scoreDifference,
        costDifference,
        entropy,
        n >= 2 ? static_cast<float>(static_cast<double>(entropy) / std::log(static_cast<double>(n)))
               : entropy,
        rivalN > 0 ? similaritySum / static_cast<float>(rivalN) : 1,
        rivalN > 0 ? weightedSum / postSum : 1,
        emptyMass,
        logOf(n),
        logOf(static_cast<float>(units.size())),
        logOf(static_cast<float>(lead.toX - lead.fromX + 1)),
    };
    std::copy_n(features, kFeatureN, row);
}

void CnfNet::computeConfidenceFeatures(Matrix<float>& features) const {
    features.resize(nodes.size(), kFeatureN);
    int rowN = 0;
    for (const CnfNetNode& node : nodes) {
        if (getArc(node.arcXs[0]).isRealWord()) computeFeatures(node, features[rowN++]);
    }
    features.adjust(rowN, kFeatureN);
}

void CnfNet::computeConfidenceTargets(const String& reference, Vector<short>& targets) const {
    Array<int> said;
    for (int entry : entriesOf(reference, *dict)) {
        // A word without an entry keeps its place as -1. If it were dropped, the alignment
        // couldn't count it as a step.
        said.pushBack(entry == INDEXNULL ? -1 : static_cast<int>(dict->getVocabIndex(entry)));
    }
    Array<int> heard;
    for (const CnfNetNode& node : nodes) {
        const CnfNetArc& lead = getArc(node.arcXs[0]);
        if (lead.isRealWord()) heard.pushBack(static_cast<int>(dict->getVocabIndex(lead.dictX)));
    }
    const Array<short> isRight = alignWords(heard, said);
    targets.resize(isRight.size());
    std::copy(isRight.begin(), isRight.end(), targets.begin());
}

Array<float> CnfNet::estimateConfidences(Classifier* classifier) {
    Matrix<float> features;
    computeConfidenceFeatures(features);
    Matrix<float> answers;
    classifier->eval(answers, features);
    // Checked before any `conf` changes, so a failure here leaves the network as it was. Without
    // rows, the number of columns doesn't matter.
    if (answers.rows() != features.rows() || (answers.rows() > 0 && answers.cols() < 2)) {
        QEL_THROW(IllegalArgumentException,
                  "CnfNet: the classifier must have two outputs for each word");
    }
    Array<float> confidences;
    for (const CnfNetNode& node : nodes) {
        CnfNetArc& lead = arcs[node.arcXs[0]];
        lead.conf = 0;
        if (!lead.isRealWord()) continue;
        // The size of the list so far is the row of this word, so it must be read before the push.
        // Nodes without a real word in the lead have no row.
        lead.conf = answers[confidences.size()][1];
        confidences.pushBack(lead.conf);
    }
    return confidences;
}

}  // namespace QEL
