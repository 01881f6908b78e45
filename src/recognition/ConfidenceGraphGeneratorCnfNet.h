#pragma once

#include "lattice/TokenMapper.h"
#include "recognition/IConfidenceGraphGenerator.h"
#include "recognition/RecognizerContextConfig.h"

namespace QEL {

/// Computes alternatives and their probabilities with a confusion network.
class ConfidenceGraphGeneratorCnfNet : public IConfidenceGraphGenerator {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ConfidenceGraphGeneratorCnfNet",
               IConfidenceGraphGenerator)

public:
    /// With this constructor, confidences are the probabilities themselves.
    ConfidenceGraphGeneratorCnfNet();
    /// `confidenceMap` turns probabilities into confidences. Mappers may be null. Only those noises
    /// take part as alternatives that are listed in `keepFillers`.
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

    /// Returns null when the result has no words.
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
    bool secondFlag = false;  ///< Has no effect. It is only kept for storing.

private:
    static constexpr int kVersion = 4;
    static constexpr float kMinPosterior = 1e-5f;

    /// A mapper translated to the vocabulary of this context. It is made anew when the vocabulary
    /// grows.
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
