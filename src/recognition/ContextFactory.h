#pragma once

#include "base/Exception.h"
#include "recognition/Dictionary.h"
#include "recognition/RecognizerSync.h"

namespace QEL {

/// Functions that read and find stored contexts of one kind. The classes of contexts and their
/// factories inherit them.
template <class Context, class Interface>
class ContextLoader {
public:
    static Ref<Interface> construct(const String& name, IRecognizer* recognizer,
                                    IResourceManager* resources) {
        return loadObject(requireResources(resources)
                              .getObjectInputStream(name, Context::classInfo()->name)
                              .get(),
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
        return requireResources(resources).listAvailable(Context::classInfo()->name);
    }

protected:
    /// Returns the dictionary. Throws if it or the recognizer is missing.
    template <class Words>
    static Words* requireWords(IRecognizer* recognizer, IDictionary* dictionary) {
        if (!recognizer || !dictionary) {
            QEL_THROW(IllegalArgumentException, "A context needs a recognizer and a dictionary.");
        }
        RecognizerSync::from(recognizer);
        return checkedCast<Words>(dictionary);
    }

    /// Makes a context with make(judge, configuration, recognizer), where judge and configuration
    /// are the recognizer's defaults.
    template <class F>
    static Ref<Interface> makeWithDefaults(IRecognizer* recognizer, F make) {
        RecognizerSync& r = RecognizerSync::from(recognizer);
        Ref<RecognizerContextConfig> config = r.getDefaultConfiguration();
        if (!config) config = new RecognizerContextConfig;
        const Ref<Context> context(make(r.getDefaultRejectionModel().get(), config.get(), &r));
        context->setConfidenceGraphGenerator(r.getDefaultConfidenceGraphGenerator().get());
        return Ref<Interface>(context.get());
    }
};

/// The same for kinds of contexts that can also be made with any dictionary.
template <class Context, class Interface>
class ContextFactory : public ContextLoader<Context, Interface> {
public:
    using ContextLoader<Context, Interface>::construct;

    /// Makes a context with a new dictionary.
    static Ref<Interface> construct(IRecognizer* recognizer) {
        const Ref<Dictionary> words = recognizer ? Dictionary::construct(recognizer) : nullptr;
        return construct(recognizer, words.get());
    }

    static Ref<Interface> construct(IRecognizer* recognizer, IDictionary* dictionary) {
        Dictionary* words = requireCompatibleWords(recognizer, dictionary);
        return ContextFactory::makeWithDefaults(
            recognizer,
            [&](RejectionModel* judge, RecognizerContextConfig* config, RecognizerSync* r) {
                return new Context("DUMMY", words, nullptr, judge, config, r);
            });
    }

protected:
    static Dictionary* requireCompatibleWords(IRecognizer* recognizer, IDictionary* dictionary) {
        auto* words = ContextFactory::template requireWords<Dictionary>(recognizer, dictionary);
        if (!words->isCompatible(&RecognizerSync::from(recognizer))) {
            QEL_THROW(IllegalArgumentException, "Recognizer doesn't like dictionary.");
        }
        return words;
    }
};

}  // namespace QEL
