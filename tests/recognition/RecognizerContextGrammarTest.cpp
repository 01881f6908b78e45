#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
#include "base/StreamBytes.h"
#include "grammar/RuleGrammarJsgf.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"
#include "training/SampleVector.h"

namespace QEL {
namespace {

/// The recognizer that is shipped.
class RecognizerContextGrammarTest : public testing::Test {
protected:
    static std::string path(const char* name) {
        const std::filesystem::path data(TEST_DATA);
        return (data.parent_path().parent_path().parent_path() / name).string();
    }

    RecognizerContextGrammarTest() {
        TessaronInit();
        const auto resources = ResourceManager::construct(path("recognizer").c_str());
        recognizer = RecognizerSync::construct("en", resources.get());
        context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
    }

    void loadNumbers() {
        const Ref<FileInputStream> file(
            new FileInputStream(path("training/data/numbers.jsgf").c_str()));
        const auto text =
            InputStreamReader::construct(file.get(), CharSetProvider::getUtf8CharSet().get());
        RuleGrammarJsgf::loadJsgf(text.get(), false, context->getGrammarSet().get())
            ->setEnabled(true);
    }

    Ref<RecognizerSync> recognizer;
    Ref<IRecognizerContextGrammar> context;
};

TEST_F(RecognizerContextGrammarTest, needsAnEnabledRule) {
    EXPECT_THROW(context->setActive(true), Exception);
    EXPECT_FALSE(context->isActive());
    // Nothing stayed locked.
    loadNumbers();
    context->setActive(true);
    EXPECT_TRUE(context->isActive());
    EXPECT_EQ(context->getProblemWords().size(), 0);
    EXPECT_THROW(context->setGrammarSet(context->getGrammarSet().get()), Exception);
    EXPECT_THROW(context->createAlignmentGrammar("late", "one"), Exception);
}

TEST_F(RecognizerContextGrammarTest, keepsItsTreeUntilAGrammarChanges) {
    loadNumbers();
    auto* grammar = dynamicCast<RecognizerContextGrammar>(context.get());
    context->setActive(true);
    const Ref<TrellisTree> tree = grammar->getTrellisTree();
    context->setActive(false);
    context->setActive(true);
    EXPECT_EQ(grammar->getTrellisTree().get(), tree.get());
    context->setActive(false);
    context->createAlignmentGrammar("align", "one two");
    context->setActive(true);
    EXPECT_NE(grammar->getTrellisTree().get(), tree.get());
}

TEST_F(RecognizerContextGrammarTest, silenceEndsWithoutWordsAndTheNextUtteranceFollows) {
    loadNumbers();
    context->setActive(true);
    for (int ms : {-1, 95}) {
        const Ref<training::SampleVector> silence(
            new training::SampleVector(std::vector<short>(16000, 0), 16000));
        recognizer->setAudioSource(silence.get());
        while (!recognizer->isFinished()) {
            for (const Ref<IRecognizerContext>& heard : recognizer->decode(ms, false)) {
                EXPECT_EQ(heard->getTokenN(), 0);
            }
        }
        EXPECT_EQ(recognizer->getState(), IRecognizer::IDLE);
        EXPECT_GE(recognizer->getProcessedAudioTime(), 900);
    }
}

TEST_F(RecognizerContextGrammarTest, hearsTheSameHoweverFramesAreScored) {
    // A buzz whose colour changes: something for the search to chew on.
    std::vector<short> samples(24000);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double t = static_cast<double>(i) / 16000;
        const double envelope = std::sin(t * 6) > 0 ? 3000 : 20;
        samples[i] =
            static_cast<short>(envelope * std::sin(t * 900) * std::sin(t * (3000 + i % 160)));
    }
    // The version comes first; how frames are scored follows the penalty.
    recognizer->setWildcardModelPenalty(ModelScore(1234.5f));
    const std::string stored =
        written([&](ObjectOutputStream* out) { recognizer->write(out, false); });
    const std::string penalty("\x44\x9a\x50\x00", 4);
    ASSERT_EQ(stored.find(penalty), stored.rfind(penalty));
    unsigned long long effort = 0;
    for (const auto& [ahead, kind] : {std::pair(0, ""), {0, "F"}, {7, "F"}, {0, "T"}, {7, "T"}}) {
        std::string bytes = stored;
        if (*kind) {
            bytes[3] = 13;
            bytes.insert(stored.find(penalty) + 4,
                         std::string{0, 0, 0, static_cast<char>(ahead)} + kind);
        }
        recognizer = RecognizerSync::readAndConstruct(streamOver(bytes).get());
        context = dynamicCast<IRecognizerContextGrammar>(recognizer->getContexts()[0]);
        loadNumbers();
        context->setActive(true);
        const Ref<training::SampleVector> source(new training::SampleVector(samples, 16000));
        recognizer->setAudioSource(source.get());
        while (!recognizer->isFinished()) recognizer->decode(95, false);
        if (!effort) effort = recognizer->getProcessingCyclesSpent();
        EXPECT_GT(effort, 1000u);
        EXPECT_EQ(recognizer->getProcessingCyclesSpent(), effort) << ahead << kind;
    }
}

}  // namespace
}  // namespace QEL
