#pragma once

#include "connect/Classifier.h"
#include "tools/AcousticRejectionModel.h"

namespace QEL {

/// Judges words by how much surer a classifier is of other phones than of theirs. It sees more of
/// the sound around each frame than the models do, and so errs for different words.
class RejectionModelClassifier : public AcousticRejectionModel {
    QEL_OBJECT("com/velmorantigrix/tessaron/tools/RejectionModelClassifier", RejectionModel)

public:
    /// `phones` are the names of the classifier's classes, in order: the beginnings of model names,
    /// up to ":". The classifier sees the frames that are so far from the judged one, one behind
    /// the other. Levels are costs in nats.
    RejectionModelClassifier(const Modeler* modeler, Classifier* classifier, const String& phones,
                             const Array<int>& distances, const Array<float>& confidences,
                             const Array<float>& rejectionLevels);
    static Ref<RejectionModel> readAndConstruct(ObjectInputStream* in, AbstractInstMap* instMap);
    static void registerClassForDeserialization() { registerReader<RejectionModelClassifier>(); }
    void write(ObjectOutputStream* out) const override;

    /// Writes the confidences of the words. That of the whole is lower when one of them hardly
    /// fits.
    float acceptHypo(ResultContainer* result, ModelScore finalWeight) override;

    /// It judges every third frame: that takes a third of the time, and tells as much.
    static constexpr int kStep = 3;

private:
    struct Span {
        int first;
        int last;
    };
    /// The sum of the phones' means.
    struct Excess {
        float level() const { return sum / static_cast<float>(phoneN); }

        float sum = 0;
        int phoneN = 0;
    };

    RejectionModelClassifier() : AcousticRejectionModel("RejectionModelClassifier") {}
    /// Whether the parts belong together.
    bool isWhole() const;
    Excess excessOf(const HypoItem& item, Span heard, LabelItemIterator& alignment,
                    const ScoreCache& cache);
    /// How much less the classifier's best class costs than this one.
    float costOf(int phone, int frame, Span heard, const ScoreCache& cache);

    Ref<Classifier> classifier_;
    Array<int> distances_;
    Array<int> phoneOfModel_;  // -1 for none.
    Matrix<Fixed16> input_;
    Matrix<Fixed16> costs_;
};

}  // namespace QEL
