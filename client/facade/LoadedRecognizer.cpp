#include "client/facade/LoadedRecognizer.h"

#include <algorithm>

#include "base/Exception.h"
#include "client/facade/PropertyText.h"

namespace ORV {

using namespace QEL;

ComponentPath::ComponentPath(const String& path) : name(path) {
    const int slash = std::max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
    if (slash >= 0) {
        directory = slash > 0 ? path.substring(0, slash) : String("/");
        name = path.substring(slash + 1);
    }
    const int dot = name.indexOf('.');
    if (dot >= 0) name = name.substring(0, dot);
}

void LoadedRecognizer::findContexts() {
    for (const Ref<IRecognizerContext>& context : recognizer->getContexts()) {
        if (auto* dictationContext = dynamicCast<IRecognizerContextDictation>(context)) {
            dictation = dictationContext;
        } else if (auto* grammarContext = dynamicCast<IRecognizerContextGrammar>(context)) {
            grammar = grammarContext;
        } else {
            fsm = context;
        }
    }
    if (!dictation && !grammar && !fsm) {
        QEL_THROW(IllegalStateException, "can't find decoders");
    }
    if (!fsm) return;
    const Array<unsigned long long>* starts = nullptr;
    if (const auto* machine = dynamicCast<IRecognizerContextFsm>(fsm)) {
        starts = &machine->getStartingPoints();
    } else if (const auto* machine2 = dynamicCast<IRecognizerContextFsm2>(fsm)) {
        starts = &machine2->getStartingPoints();
    }
    if (starts && starts->size() > 0) fsmInitialState = (*starts)[0];
}

void LoadedRecognizer::readClassMaps() {
    classMaps = {};
    const Ref<IObjectDescriptor> descriptor = recognizer->getObjectDescriptor();
    if (!descriptor || !descriptor->hasString("lm.userClassMaps")) return;
    for (const String& item : splitText(descriptor->getString("lm.userClassMaps"), ' ')) {
        const Array<String> parts = splitText(item, ':');
        if (parts.size() < 3) continue;
        const Ref<UserClassMap> map(new UserClassMap);
        map->className = parts[0];
        map->userClassName = parts[1];
        double weight = 0;
        parts[2].getDouble(weight);
        map->weight = static_cast<float>(weight);
        classMaps.pushBack(map);
    }
}

}  // namespace ORV
