#pragma once

#include "lattice/TokenMapper.h"
#include "recognition/IConfidenceGraphGenerator.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// Finds alternatives and their probabilities through a confusion network.
class ConfidenceGraphGeneratorCnfNet : public IConfidenceGraphGenerator {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ConfidenceGraphGeneratorCnfNet",
               IConfidenceGraphGenerator)

public:
    /// Confidences are the probabilities themselves.
    ConfidenceGraphGeneratorCnfNet();
    /// The map leads from probabilities to confidences; mappers may be null. Noises take part as
    /// alternatives when they are among `keepFillers`.
    ConfidenceGraphGeneratorCnfNet(const InterpolatedArray* confidenceMap,
                                   TokenMapper* latticeMapper, TokenMapper* synonymMapper,
                                   const Array<String>& keepFillers, bool skipInterWordClustering,
                                   bool secondFlag);
    static Ref<ConfidenceGraphGeneratorCnfNet> readAndConstruct(ObjectInputStream* in,
                                                                AbstractInstMap* units);
    static void registerClassForDeserialization() {
        registerReader<ConfidenceGraphGeneratorCnfNet>();
    }
    void write(ObjectOutputStream* out) const override;

    /// Null when the result has no words.
    Ref<IConfidenceGraphIterator> createGraph(EngineResultContainer* result) override;
    void setRecognizerContextConfig(RecognizerContextConfig* config) override { config_ = config; }
    void setDictExt(DictExt* ext) override { dictExt = ext; }
    Ref<IConfidenceGraphGenerator> copy() const override;

    Ref<const InterpolatedArray> confidenceMap;
    Ref<TokenMapper> latticeMapper;
    Ref<TokenMapper> synonymMapper;
    Ref<DictExt> dictExt;
    Array<String> keepFillers;
    bool skipInterWordClustering = false;
    bool secondFlag = false;  ///< Only stored.

private:
    static constexpr int kVersion = 4;
    static constexpr float kMinPosterior = 1e-5f;

    /// A mapper in the words of this context.
    struct Translation {
        TokenMapper* of(const Ref<TokenMapper>& mapper, const Ref<Vocab>& vocab);

        Ref<TokenMapper> source;
        Ref<TokenMapper> result;
        unsigned int wordN = 0;
    };

    Ref<RecognizerContextConfig> config_;
    Translation latticeTranslation_;
    Translation synonymTranslation_;
};

}  // namespace QEL
