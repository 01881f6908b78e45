#pragma once

#include "base/Exception.h"
#include "recognition/Dictionary.h"
#include "recognition/RecognizerSync.h"

namespace QEL {

/// How contexts of one kind are made, read and found. The context classes and their factories take
/// these functions from here.
template <class Context, class Interface>
class ContextFactory {
public:
    /// With a new dictionary.
    static Ref<Interface> construct(IRecognizer* recognizer) {
        const Ref<Dictionary> words = recognizer ? Dictionary::construct(recognizer) : nullptr;
        return construct(recognizer, words.get());
    }

    /// With the recognizer's default settings.
    static Ref<Interface> construct(IRecognizer* recognizer, IDictionary* dictionary) {
        Dictionary* words = requireWords(recognizer, dictionary);
        RecognizerSync& r = RecognizerSync::from(recognizer);
        Ref<RecognizerContextConfig> config = r.getDefaultConfiguration();
        if (!config) config = new RecognizerContextConfig;
        const Ref<Context> context(new Context(
            "DUMMY", words, nullptr, r.getDefaultRejectionModel().get(), config.get(), &r));
        context->setConfidenceGraphGenerator(r.getDefaultConfidenceGraphGenerator().get());
        return Ref<Interface>(context.get());
    }

    static Ref<Interface> construct(const String& name, IRecognizer* recognizer,
                                    IResourceManager* resources) {
        if (!resources) QEL_THROW(IllegalArgumentException, "A component needs its resources.");
        return loadObject(resources->getObjectInputStream(name, Context::classInfo()->name).get(),
                          recognizer, resources);
    }

    static Ref<Interface> loadObject(ObjectInputStream* in, IRecognizer* recognizer,
                                     IResourceManager* resources = nullptr) {
        if (resources) in->setResourceCache(resources->getResourceCache().get());
        Ref<Interface> context;
        read<Interface, RecognizerSync*>(in, context, checkedCast<RecognizerSync>(recognizer));
        return context;
    }

    static Array<String> listAvailable(const IResourceManager* resources) {
        return resources->listAvailable(Context::classInfo()->name);
    }

protected:
    /// The dictionary, when the recognizer can work with it.
    static Dictionary* requireWords(IRecognizer* recognizer, IDictionary* dictionary) {
        if (!recognizer || !dictionary) {
            QEL_THROW(IllegalArgumentException, "A context needs a recognizer and a dictionary.");
        }
        RecognizerSync& r = RecognizerSync::from(recognizer);
        auto* words = checkedCast<Dictionary>(dictionary);
        if (!words->isCompatible(&r)) {
            QEL_THROW(IllegalArgumentException, "Recognizer doesn't like dictionary.");
        }
        return words;
    }
};

}  // namespace QEL
