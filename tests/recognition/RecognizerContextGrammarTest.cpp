#include <gtest/gtest.h>

#include <filesystem>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/FileInputStream.h"
#include "base/InputStreamReader.h"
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

}  // namespace
}  // namespace QEL
