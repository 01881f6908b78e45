#pragma once

#include <cstdio>
#include <string>
#include <utility>

#include "base/FileInputStream.h"
#include "recognition/RecognizerContextDictation.h"
#include "recognition/RecognizerContextGrammar.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "training/Corpus.h"
#include "training/SampleVector.h"

namespace training {

/// A recognizer that was read from a file, with a single context: a grammar or dictation.
class Listener {
public:
    /// If a lexicon is given, words that the recognizer lacks get their pronunciations from it.
    Listener(const std::string& recognizers, const std::string& grammar,
             const std::string& lexicon = "")
        : resources_(QEL::ResourceManager::construct(recognizers.c_str())),
          recognizer_(QEL::RecognizerSync::construct("en", resources_.get())) {
        using namespace QEL;
        const auto context = dynamicCast<IRecognizerContextGrammar>(recognizer_->getContexts()[0]);
        if (!lexicon.empty()) addWords(*context->getDictionary(), Lexicon(lexicon));
        addGrammar(*context, Ref(new FileInputStream(grammar.c_str())).get());
        context->setActive(true);
        for (const String& word : context->getProblemWords()) {
            std::fprintf(stderr, "no pronunciation: %s\n", word.utf8());
        }
    }

    explicit Listener(const std::string& recognizers)
        : resources_(QEL::ResourceManager::construct(recognizers.c_str())),
          recognizer_(QEL::RecognizerSync::construct("en-dictation", resources_.get())) {
        for (const auto& context : recognizer_->getContexts()) {
            context->setActive(QEL::dynamicCast<QEL::IRecognizerContextDictation>(context));
        }
    }

    /// The lowest confidence of results that hosts accept by default.
    static constexpr float kAccepted = 0.5f;

    /// Returns the words of a recording at 16 kHz, if their confidence is high enough. Whatever is
    /// returned, the recognizer only learns the speaker's voice from what hosts accept by default.
    std::string hear(std::vector<short> recording, float leastConfidence = kAccepted) {
        const QEL::Ref<SampleVector> samples(new SampleVector(std::move(recording), 16000));
        recognizer_->setAudioSource(samples.get());
        std::string text;
        bool isAccepted = false;
        while (!recognizer_->isFinished()) {
            for (const auto& context : recognizer_->decode(-1, false)) {
                const float confidence = context->getConfidence();
                isAccepted |= confidence >= kAccepted;
                if (confidence < leastConfidence) continue;
                for (int i = 0; i < context->getTokenN(); ++i) {
                    if (!text.empty()) text += ' ';
                    text += context->getWrittenForm(static_cast<unsigned>(i)).utf8();
                }
            }
            if (recognizer_->getState() == QEL::IRecognizer::PROCESSING) continue;
            if (!std::exchange(isAccepted, false)) recognizer_->forgetUtterance();
        }
        return text;
    }

private:
    QEL::Ref<QEL::ResourceManager> resources_;
    QEL::Ref<QEL::RecognizerSync> recognizer_;
};

}  // namespace training
