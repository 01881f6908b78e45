/*
 * Stores recognizers as bytes, builds new ones from those bytes and checks what survives. The
 * usual path goes from `tinyRecognizer` through `storedForm` to `readFrom`, after which getters or
 * the bytes themselves are compared. Older layouts are written field by field instead, and damaged
 * bytes are read, stored and decoded to see that they can be handled. The tests near the end leave
 * storage aside: they check how an acoustic engine derives its beam from the choice between speed
 * and accuracy, and which arguments are refused.
 */
#include <gtest/gtest.h>

#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "recognition/TinyRecognizer.h"

namespace QEL {
namespace {

// With `withoutContexts` set, a recognizer read from the result has no contexts, so `dictionaryOf`
// can't be used on it.
std::string storedForm(const RecognizerSync& recognizer, bool withoutContexts = false) {
    return written([&](ObjectOutputStream* out) { recognizer.write(out, withoutContexts); });
}

// The stream is a temporary that ends with the return statement, so the recognizer must have read
// all it needs by then.
Ref<RecognizerSync> readFrom(const std::string& bytes) {
    return RecognizerSync::readAndConstruct(streamOver(bytes).get());
}

TEST(RecognizerStorage, comesBackAsItWas) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    // Store it twice, since the HMMs of words are stored in another order than they were found in.
    const std::string bytes = storedForm(*readFrom(storedForm(*recognizer)));
    const Ref<RecognizerSync> back = readFrom(bytes);
    // The strings are compared inside EXPECT_TRUE because EXPECT_EQ would print both binary forms
    // on a failure.
    EXPECT_TRUE(storedForm(*back) == bytes);
    EXPECT_EQ(back->getCompleteTimeout(), 251);
    EXPECT_EQ(back->getSpeedVsAccuracy(), 0.25f);
    EXPECT_EQ(back->getWildcardModelPenalty(), ModelScore(2.5f));
    // This must stop the test when it fails, because the next line takes element 0.
    ASSERT_EQ(back->getContexts().size(), 1);
    const Ref<IRecognizerContext> context = back->getContexts()[0];
    // Whether a context is active is not carried over: it comes back inactive and has to be
    // switched on before it takes part in decoding.
    EXPECT_FALSE(context->isActive());
    context->setActive(true);
    EXPECT_EQ(dynamicCast<IRecognizerContextGrammar>(context)->getProblemWords().size(), 0);
    EXPECT_EQ(readFrom(storedForm(*recognizer, true))->getContexts().size(), 0);
}

TEST(RecognizerStorage, leavesOutWhatASpeakerHasSet) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<Properties> settings(new Properties);
    settings->setProperty("speedVsAccuracy", 0.75f);
    settings->setProperty("completeTimeout", 0.25f);
    const Ref<DbUserProfile> ann(new DbUserProfile("ann", false));
    ann->setEngineProperties(settings.get());
    recognizer->setProfile(ann.get());
    const Ref<RecognizerSync> back = readFrom(storedForm(*recognizer));
    EXPECT_EQ(back->getSpeedVsAccuracy(), 0.25f);
    EXPECT_EQ(back->getCompleteTimeout(), 251);
}

// The recognizer needs at least one context. The result is a plain reference that owns nothing, so
// the recognizer has to outlive it and keep that context.
Dictionary& dictionaryOf(const RecognizerSync& recognizer) {
    return *checkedCast<Dictionary>(recognizer.getContexts()[0]->getDictionary().get());
}

TEST(RecognizerStorage, canLeaveOutTheHmmsOfWords) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    dictionaryOf(*recognizer).leaveOutHmms();
    const std::string bytes = storedForm(*recognizer);
    // The name of a stored class appears as text in the bytes, so a search for it shows whether
    // such an object was written.
    EXPECT_EQ(bytes.find("HmmDict"), bytes.npos);
    const Ref<RecognizerSync> back = readFrom(bytes);
    Dictionary& words = dictionaryOf(*back);
    // A word that came without its HMMs is still defined, but it must not be counted as one that
    // was added.
    EXPECT_EQ(words.getAddedWords().size(), 0);
    EXPECT_TRUE(words.isDefined("go"));
    back->getContexts()[0]->setActive(true);
    const int go = words.getDict()->findEntry("go");
    // The bytes had no HMMs, so the sequence for "go" was made after reading. It is looked up once
    // the context is active, since that is when a search needs it.
    EXPECT_TRUE(words.getHmmDictForSearch()->hasSequence(go));
    // When it is stored again, the file has all HMMs.
    EXPECT_NE(storedForm(*back).find("HmmDict"), bytes.npos);
}

// The lambda has no expectations of its own. If a damaged form can be read at all, the result must
// also withstand being stored and decoded, first with the contexts as they were read and then with
// all of them active.
TEST(RecognizerStorage, damagedFormsGiveAnExceptionOrARecognizer) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    dictionaryOf(*recognizer).leaveOutHmms();
    // One form lacks the HMMs of words and the other has them, so both ways of reading a
    // dictionary meet damage.
    for (const std::string& bytes : {storedForm(*recognizer), storedForm(*tinyRecognizer())}) {
        forEachDamage(bytes, [](const std::string& damaged) {
            const Ref<RecognizerSync> back = readFrom(damaged);
            storedForm(*back);
            back->decode(-1, false);
            for (const Ref<IRecognizerContext>& context : back->getContexts()) {
                context->setActive(true);
            }
            back->decode(-1, false);
        });
    }
}

// Writes the layouts of versions 7 to 14 by hand. Versions 8 to 13 must be readable, and the
// numbers just outside that range must be refused. Each condition on `version` marks where a field
// was added or changed its form, so the order of the writes is the format itself and can't be
// rearranged.
TEST(RecognizerStorage, readsOldVersions) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    for (int version = 7; version <= 14; ++version) {
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write(version);
            out->writeReference(recognizer->getEngineAcoustic());
            out->writeReference(Ref<DbUserProfile>());
            if (version >= 11) {
                // From version 11 on the filler dictionary is an object reference; before that its
                // content stands directly in the stream.
                out->writeReference(recognizer->getFillerDict());
            } else {
                recognizer->getFillerDict()->saveShallow(out);
            }
            out->writeReference(recognizer->getDescriptor());
            // Version 8 has milliseconds here, later ones have seconds.
            out->write(version == 8 ? 300.0f : 299.0f);
            out->write(0.75f);
            out->writeReference(Ref<InterpolatedArray>());
            out->write(3);
            out->writeReference(Ref<InterpolatedArray>());
            out->write(0.5f);
            if (version >= 10) out->write(1.5f);
            if (version >= 13) {
                out->write(4);
                out->write(false);
            }
            for (int i = version >= 12 ? 5 : 4; i > 0; --i) {
                out->writeReference(Ref<InterpolatedArray>());
            }
            out->write(0);
            if (version >= 9) out->write(false);
        });
        if (version < 8 || version > 13) {
            EXPECT_THROW(readFrom(bytes), IOException) << version;
            continue;
        }
        const Ref<RecognizerSync> back = readFrom(bytes);
        // Version 8 gives 300.0 as 300, while later versions give 299.0 * 1000 = 299000. The
        // different inputs show which branch was taken.
        EXPECT_EQ(back->getCompleteTimeout(), version == 8 ? 300 : 299000) << version;
        EXPECT_EQ(back->getSpeedVsAccuracy(), 0.75f) << version;
        // Versions 8 and 9 have no such field, so the penalty must become 0 and not some leftover
        // value.
        EXPECT_EQ(back->getWildcardModelPenalty(), ModelScore(version >= 10 ? 1.5f : 0.0f));
        EXPECT_EQ(back->getFillerDict()->getSize(), 1) << version;
        // The version is an int at the very start with its lowest byte last, hence index 3. What
        // was read from version 13 is stored as 13 again, while anything older is raised to 12,
        // the lowest version still written here.
        EXPECT_EQ(storedForm(*back)[3], version == 13 ? 13 : 12);
    }
}

TEST(RecognizerStorage, contextsOfOneStreamShareWhatTheyShared) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<IRecognizerContextGrammar> other =
        RecognizerContextGrammar::construct(recognizer.get());
    const std::string bytes = written([&](ObjectOutputStream* out) {
        for (const auto& context : recognizer->getContexts()) context->saveObject(out);
    });
    // Both contexts have to be loaded from the same stream, in the order they were saved. With a
    // stream for each, the second could not refer to what was read with the first.
    const Ref<ObjectInputStream> in = streamOver(bytes);
    const auto first = RecognizerContextFactory::loadObject(in.get(), recognizer.get());
    const auto second = RecognizerContextFactory::loadObject(in.get(), recognizer.get());
    EXPECT_EQ(dynamicCast<RecognizerContext>(first)->getConfig(),
              dynamicCast<RecognizerContext>(second)->getConfig());
    // One context comes from `tinyRecognizer`, one was constructed above and two were loaded:
    // constructing and loading both add the context to the recognizer.
    EXPECT_EQ(recognizer->getContexts().size(), 4);
    EXPECT_EQ(
        messageOf([&] { RecognizerContextFactory::loadObject(streamOver(bytes).get(), nullptr); }),
        "(null)");
}

TEST(RecognizerStorage, losesItsNamesForGood) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    recognizer->removeInstMapAndNames();
    EXPECT_FALSE(recognizer->getEngineAcoustic()->getHmmSet()->getTopoMap()->getInstMap());
    // The entry itself stays, so the size is still 1, but its pronunciation can no longer be
    // spelled out.
    EXPECT_EQ(recognizer->getFillerDict()->getSize(), 1);
    EXPECT_THROW(recognizer->getFillerDict()->getPron(0), Exception);
}

TEST(EngineAcousticNoAdapt, followsTheChoiceBetweenSpeedAndAccuracy) {
    EngineAcousticNoAdapt engine(tinyHmms().get());
    // In the stored form, the flag for summing mixtures comes before the fast match, which is
    // missing.
    engine.setFeature(Ref(new FeatFeatureVector(2, 100)).get());
    // The flag is read from the stored bytes: true is stored as the character 'T', and the missing
    // fast match takes up just the last byte.
    const auto sumsAll = [&] {
        const std::string bytes = written([&](ObjectOutputStream* out) { engine.write(out); });
        return bytes[bytes.size() - 2] == 'T';
    };
    EXPECT_EQ(engine.getXTreeBeam(), 0);
    engine.setXTreeBeamRange({8, 6, 4});
    engine.setTopAllRange({0, 1});
    // The three beams lie at 0, 0.5 and 1, with straight lines between them: 0.25 is halfway from
    // 8 to 6 and gives 7. Values outside are moved to the nearest end, so -1 gives 8 and 1.3 gives
    // 4. The range {0, 1} for summing is rounded, which turns the flag on from 0.5.
    for (const auto& [s, beam] :
         {std::pair(-1.0f, 8.0f), {0.25f, 7.0f}, {0.5f, 6.0f}, {1.3f, 4.0f}}) {
        engine.setSpeedVsAccuracy(s);
        EXPECT_EQ(engine.getXTreeBeam(), beam);
        EXPECT_EQ(sumsAll(), s >= 0.5f);
    }
    EXPECT_EQ(messageOf([&] { engine.setXTreeBeamRange({}); }), "yVal empty.");
    // A refused range must leave the old one in force, so the beam is still that of the last step
    // of the loop.
    EXPECT_EQ(engine.getXTreeBeam(), 4);
    EXPECT_EQ(messageOf([&] { engine.enableAdaptation(true); }),
              "EngineAcousticNoAdapt::enableAdaptation disabled");
    // The call is refused before its null argument matters, so the message is about adaptation and
    // not about the argument.
    EXPECT_EQ(messageOf([&] { engine.accumulateAdaptationData(nullptr, 0, 1); }),
              "EngineAcousticNoAdapt::accumulateAdaptationData disabled");
    EXPECT_EQ(engine.getAccumulatedAdaptationN(), 0);
}

TEST(RecognizerSync, refusesWhatItCannotWorkWith) {
    const Ref<RecognizerSync> recognizer = tinyRecognizer();
    const Ref<AbstractEngineAcoustic>& engine = recognizer->getEngineAcoustic();
    EXPECT_THROW(Ref(new RecognizerSync(nullptr, nullptr, recognizer->getFillerDict().get())),
                 IllegalArgumentException);
    EXPECT_THROW(Ref(new RecognizerSync(engine.get(), nullptr, nullptr)), IllegalArgumentException);
    // The cast picks the constructor that takes an HmmSet, which a bare nullptr would not name.
    EXPECT_THROW(Ref(new EngineAcousticNoAdapt(static_cast<HmmSet*>(nullptr))),
                 IllegalArgumentException);
    EXPECT_THROW(dynamicCast<EngineAcousticNoAdapt>(engine)->setFeature(nullptr),
                 IllegalArgumentException);
    EXPECT_THROW(recognizer->setUserProfile(nullptr), IllegalArgumentException);
    EXPECT_THROW(RecognizerContextGrammar::construct(nullptr), IllegalArgumentException);
    EXPECT_THROW(RecognizerFactory::construct("en", nullptr), IllegalArgumentException);
    EXPECT_THROW(RecognizerFactory::listAvailable(nullptr), IllegalArgumentException);
    EXPECT_THROW(DictionaryFactory::construct("en", recognizer.get(), nullptr),
                 IllegalArgumentException);
    EXPECT_EQ(messageOf([&] {
                  // This reference keeps the context alive after the first removal, so the second
                  // call gets a valid pointer to a context the recognizer no longer knows.
                  const Ref<IRecognizerContext> context = recognizer->getContexts()[0];
                  recognizer->removeContext(context.get());
                  recognizer->removeContext(context.get());
              }),
              "Given context undefined.");
}

}  // namespace
}  // namespace QEL
