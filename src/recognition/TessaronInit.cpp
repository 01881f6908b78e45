#include "recognition/TessaronInit.h"

#include "audio/VoiceActivityDetectorGsm.h"
#include "decoder/GrammarDecoder.h"
#include "feature/FeatAdc.h"
#include "feature/FeatCep.h"
#include "feature/FeatDelta.h"
#include "feature/FeatFeatureVector.h"
#include "feature/FeatFft.h"
#include "feature/FeatFilter.h"
#include "feature/FeatFixedCep.h"
#include "feature/FeatGaussianize.h"
#include "feature/FeatLinear.h"
#include "feature/FeatMel.h"
#include "feature/FeatMerge.h"
#include "feature/FeatNormMass.h"
#include "feature/FeatNormPower.h"
#include "feature/FeatSelector.h"
#include "fsm/CompactFsmZeroCosts.h"
#include "fsm/FsmGraph.h"
#include "fsm/FsmZeroCosts.h"
#include "grammar/FsmGrammarSet.h"
#include "grammar/RuleGrammarJsgf.h"
#include "hmm/DurModel.h"
#include "hmm/HmmMap.h"
#include "hmm/InstProjector.h"
#include "hmm/TopoDur.h"
#include "hmm/TopoMap.h"
#include "inducer/Attrib.h"
#include "inducer/Dict.h"
#include "inducer/DictExt.h"
#include "inducer/DictZeroCost.h"
#include "inducer/ImmutableInducerTree.h"
#include "inducer/ImmutableInstMap.h"
#include "inducer/InducerTree.h"
#include "inducer/InstMap.h"
#include "modeler/BbiTree.h"
#include "modeler/FastMatch.h"
#include "modeler/GaussAdaptTree.h"
#include "modeler/MixGaussDiagAccu.h"
#include "modeler/MixGaussDiagMap32.h"
#include "modeler/MixGaussDiagMap8Linear.h"
#include "modeler/MixGaussRadMap8LinearNoAdapt.h"
#include "modeler/XTree.h"
#include "recognition/DbUserProfile.h"
#include "recognition/Dictionary.h"
#include "recognition/DictionaryBase.h"
#include "recognition/EngineAcousticNoAdapt.h"
#include "recognition/ObjectDescriptor.h"
#include "recognition/RecognizerContextConfig.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResultFilter.h"
#include "recognition/WordActivation.h"
#include "tools/RejectionModel.h"
#include "util/InterpolatedArray.h"
#include "util/Properties.h"
#include "util/Property.h"
#include "word/Vocab.h"
#include "word/WordInfo.h"

namespace QEL {

// One line a class, in the order of the headers above.
void TessaronInit() {
    AdcSegmenterGsmVad::registerClassForDeserialization();
    VoiceActivityDetectorGsm::registerClassForDeserialization();
    GrammarDecoder::registerClassForDeserialization();
    HmmMultiplexerCopy::registerClassForDeserialization();
    InactiveTrellisTree::registerClassForDeserialization();
    FeatAdc::registerClassForDeserialization();
    FeatCep::registerClassForDeserialization();
    FeatDelta::registerClassForDeserialization();
    FeatFeatureVector::registerClassForDeserialization();
    FeatFft::registerClassForDeserialization();
    FeatFilter::registerClassForDeserialization();
    FeatFixedCep::registerClassForDeserialization();
    FeatGaussianize::registerClassForDeserialization();
    FeatLinear::registerClassForDeserialization();
    FeatMel::registerClassForDeserialization();
    FeatMerge::registerClassForDeserialization();
    FeatNormMass::registerClassForDeserialization();
    FeatNormPower::registerClassForDeserialization();
    FeatSelector::registerClassForDeserialization();
    CompactFsmZeroCosts::registerClassForDeserialization();
    FsmGraph::registerClassForDeserialization();
    FsmZeroCosts::registerClassForDeserialization();
    FsmGrammarSet::registerClassForDeserialization();
    CFGTokenVocab::registerClassForDeserialization();
    GrammarSet::registerClassForDeserialization();
    RuleData::registerClassForDeserialization();
    RuleGrammarJsgf::registerClassForDeserialization();
    DurModelExp::registerClassForDeserialization();
    DurModelMap::registerClassForDeserialization();
    Hmm::registerClassForDeserialization();
    HmmMap::registerClassForDeserialization();
    InstProjector::registerClassForDeserialization();
    TopoDurFwd::registerClassForDeserialization();
    TopoDurSkip::registerClassForDeserialization();
    TopoFwd::registerClassForDeserialization();
    TopoMap::registerClassForDeserialization();
    TopoSkip::registerClassForDeserialization();
    AttribBinary::registerClassForDeserialization();
    AttribClass::registerClassForDeserialization();
    AttribMap::registerClassForDeserialization();
    DictBase::registerClassForDeserialization();
    DictExt::registerClassForDeserialization();
    DictZeroCost::registerClassForDeserialization();
    ImmutableInducerTree::registerClassForDeserialization();
    ImmutableInstMap::registerClassForDeserialization();
    InducerTable::registerClassForDeserialization();
    InducerTree::registerClassForDeserialization();
    InducerTreeLeaf::registerClassForDeserialization();
    InducerTreePartition::registerClassForDeserialization();
    InducerTreeTable::registerClassForDeserialization();
    InstMap::registerClassForDeserialization();
    InstSet::registerClassForDeserialization();
    InstSymbol::registerClassForDeserialization();
    BbiTree::registerClassForDeserialization();
    FastMatch::registerClassForDeserialization();
    GaussAdaptTree::registerClassForDeserialization();
    GaussAdaptTreeNode::registerClassForDeserialization();
    MixGaussDiagAccu::registerClassForDeserialization();
    MixGaussDiagMap32::registerClassForDeserialization();
    MixGaussDiagMap8Linear::registerClassForDeserialization();
    MixGaussRadMap8LinearNoAdapt::registerClassForDeserialization();
    XTree8Linear::registerClassForDeserialization();
    DbUserProfile::registerClassForDeserialization();
    Dictionary::registerClassForDeserialization();
    DictionaryBase::registerClassForDeserialization();
    EngineAcousticNoAdapt::registerClassForDeserialization();
    ObjectDescriptor::registerClassForDeserialization();
    RecognizerContextConfig::registerClassForDeserialization();
    RecognizerContextGrammar::registerClassForDeserialization();
    RecognizerSync::registerClassForDeserialization();
    ResultFilter::registerClassForDeserialization();
    ResultFilterAll::registerClassForDeserialization();
    WordActivation::registerClassForDeserialization();
    RejectionModel::registerClassForDeserialization();
    InterpolatedArray::registerClassForDeserialization();
    Properties::registerClassForDeserialization();
    PropertyBoolean::registerClassForDeserialization();
    PropertyFloat::registerClassForDeserialization();
    PropertyInt::registerClassForDeserialization();
    PropertyString::registerClassForDeserialization();
    PropertyVectorFloat::registerClassForDeserialization();
    VocabBase::registerClassForDeserialization();
    VocabZeroSize::registerClassForDeserialization();
    WordInfo::registerClassForDeserialization();
}

}  // namespace QEL
