/*
 * Copies a lattice of words and puts a chain of arcs for the sounds in place of each word's arc.
 * make goes through the frames, addWord divides a word's time and costs among its sounds, and
 * nodeOf_ remembers the copied nodes, so that words which meet in a node still meet there. Both
 * lattices use the same dictionary, which the given lattice must have and to which entryOf adds
 * missing sounds.
 */
#include "recognition/SubwordLattice.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/Scoped.h"

namespace QEL {

namespace {

class SubwordLatticeMaker {
public:
    SubwordLatticeMaker(const Lattice& words, const RecognizerContextConfig& config)
        : words_(words),
          config_(config),
          dict_(*words.dict),
          units_(*words.dict->getInstMap()),
          subwords_(new Lattice(words.dict.get())),
          nodeOf_(static_cast<unsigned>(words.getNodeN()), LatticeIndexNULL) {}

    // Meant for one call per object: a second one would find the nodes copied and add the arcs
    // again.
    Ref<Lattice> make() {
        // The start nodes are copied first, without an arc that leads to them. Other nodes get
        // their copy when an arc to them is followed, so the frames have to be visited in rising
        // order.
        forEachNode(words_.getStartFrameX(), [&](int node) { putNode(node); });
        for (int frame = 0; frame < words_.getFrameN(); ++frame) {
            forEachNode(frame, [&](int node) {
                if (nodeOf_[node] == LatticeIndexNULL) {
                    QEL_THROW(NoSuchElementException, "Lattice: nothing leads to a node");
                }
                for (int a = words_.nodeAt(node).firstArc; a != LatticeIndexNULL;
                     a = words_.arcAt(a).next) {
                    addWord(node, words_.arcAt(a));
                }
            });
        }
        return subwords_;
    }

private:
    template <class F>
    void forEachNode(int frame, F f) const {
        for (int i = words_.getFirstNode(frame); i != LatticeIndexNULL; i = words_.nodeAt(i).next) {
            f(i);
        }
    }

    int putNode(int node) {
        int& copy = nodeOf_[node];
        if (copy != LatticeIndexNULL) return copy;
        const LatticeNode& n = words_.nodeAt(node);
        copy = subwords_->putNode(n.frame, n.state, n.inst, n.final, LatticeIndexNULL);
        subwords_->nodeAt(copy).cost = n.cost;
        return copy;
    }

    /// Adds a chain of arcs, one for each sound of the word. The word's frames and costs are
    /// divided among them.
    void addWord(int from, const LatticeArc& word) {
        const Array<unsigned short> pron = dict_.getPron(word.word);
        const int n = pron.size();
        if (n == 0) return;
        auto end = static_cast<float>(words_.nodeAt(from).frame);
        const float step =
            (static_cast<float>(words_.nodeAt(word.to).frame) - end) / static_cast<float>(n);
        const ModelScore score(word.score.toFloat() / static_cast<float>(n));
        const ModelScore cost = unitCost(word, n);
        int node = nodeOf_[from];
        ModelScore carriedScore(0);
        ModelScore carriedCost(0);
        for (int k = 0; k < n; ++k) {
            carriedScore += score;
            carriedCost += cost;
            int to;
            if (k + 1 == n) {
                // The last sound always gets an arc, so nothing carried is lost, and the chain
                // ends at the copy of the word's own end node.
                to = putNode(word.to);
            } else {
                end += step;
                // For a word from frame 10 to 12 with 4 sounds, step is 0.5. The first sound ends
                // at 10.5, cut to 10, and gets no arc; the second reaches 11 and carries the score
                // of both. The third is skipped in the same way, and the fourth ends in frame 12.
                const int frame = static_cast<int>(end);
                // A sound without frames gets no arc. The next one gets its cost.
                if (frame == subwords_->nodeAt(node).frame) continue;
                to = subwords_->putNode(frame, words_.nodeAt(from).state, InstIndexNULL,
                                        InstIndexNULL, LatticeIndexNULL);
            }
            subwords_->putArc(node, entryOf(pron[k]), word.isFiller, carriedScore, carriedCost, to,
                              false);
            carriedScore = carriedCost = ModelScore(0);
            node = to;
        }
    }

    /// Each sound costs the whole penalty of a word, and a part of the language model's cost.
    ModelScore unitCost(const LatticeArc& word, int unitN) const {
        const float penalty =
            word.isFiller ? config_.lmWeight * config_.fillerCost : config_.lmPenalty;
        // Keeps the next line from dividing by zero.
        if (config_.lmWeight == 0.0f) return ModelScore(penalty);
        // With a penalty of 2, a weight of 5 and a word cost of 32, language is 6. Three sounds
        // then cost 2 + 6 / 3 * 5 = 12 each, 36 in all, which is the word's cost plus two more
        // penalties. If the cost is below the penalty, the language part counts as 0.
        const float language = std::max((word.cost.toFloat() - penalty) / config_.lmWeight, 0.0f);
        return ModelScore(penalty + language / static_cast<float>(unitN) * config_.lmWeight);
    }

    /// The dictionary's entry of the word that stands for this sound. Tags behind a colon are left
    /// out of its name.
    int entryOf(unsigned short unit) {
        const String name = units_.toString(unit);
        const int colon = name.indexOf(':');
        const String token = colon < 0 ? name : name.substring(0, colon);
        const int known = dict_.findEntry(token);
        if (known != INDEXNULL) return known;
        Vocab& vocab = *dict_.getVocab();
        // The vocabulary is extendable only while this is in scope, and gets its former setting
        // back on return.
        const Scoped<bool> extendable(vocab.extendable, true);
        return dict_.append(vocab.put(token), units_.getIndices(token), ModelScore(0));
    }

    const Lattice& words_;
    const RecognizerContextConfig& config_;
    Dict& dict_;
    AbstractInstMap& units_;
    Ref<Lattice> subwords_;
    Array<int> nodeOf_;  // For each node of `words_` the node in the new lattice.
};

}  // namespace

Ref<Lattice> makeSubwordLattice(const Lattice& words, const RecognizerContextConfig& config) {
    return SubwordLatticeMaker(words, config).make();
}

}  // namespace QEL
