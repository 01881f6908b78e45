/*
 * Keeps a map from names to functions, each with the type that it was registered under. `put`
 * fills the map and throws when a name is given to a second, different function. The typed `get`
 * searches for the name as it stands and, if that fails, once more for its present form from
 * `currentName`, while the untyped `get` translates first. Both throw when nothing fits; `find`
 * answers null instead and translates nothing.
 */
#include "base/String2VoidFunc.h"

#include <cstring>

#include "base/Exception.h"
#include "base/Log.h"

namespace QEL::detail {

namespace {

// One renaming. `note` goes to the error log when the row is used; null means no message.
struct OldName {
    const char* old;
    const char* current;
    const char* note;
};

// The two rows without a note give the same names as the prefix rule in `currentName` would. They
// take these names out of its reach, so no message is logged for them.
constexpr OldName kOldNames[] = {
    {"com/velmorantigrix/tessaron/engine/DbUserProfile",
     "com/velmorantigrix/tessaron/recognition/DbUserProfile",
     "deserializing old format DbUserProfile (update file!)"},
    {"com/velmorantigrix/tessaron/engine/WordActivation",
     "com/velmorantigrix/tessaron/recognition/WordActivation",
     "deserializing old format WordActivation (update file!)"},
    {"com/velmorantigrix/tessaron/base/PropertyFloat",
     "com/velmorantigrix/tessaron/util/PropertyFloat", nullptr},
    {"com/velmorantigrix/tessaron/base/PropertyString",
     "com/velmorantigrix/tessaron/util/PropertyString", nullptr},
    {"com/velmorantigrix/tessaron/engine/PropertyLm",
     "com/velmorantigrix/tessaron/recognition/PropertyLm",
     "deserializing old format PropertyLm (update file!)"},
    {"com/velmorantigrix/tessaron/engine/PropertyMllrData",
     "com/velmorantigrix/tessaron/recognition/PropertyMllrData",
     "deserializing old format PropertyMllrData (update file!)"},
    {"com/velmorantigrix/tessaron/base/DbSpeaker", "com/velmorantigrix/tessaron/util/DbSpeaker",
     "deserializing old format DbSpeaker (update file!)"},
    {"com/velmorantigrix/tessaron/base/DbSegment", "com/velmorantigrix/tessaron/util/DbSegment",
     "deserializing old format DbSegment (update file!)"},
    {"com/velmorantigrix/tessaron/engine/EngineProperties",
     "com/velmorantigrix/tessaron/util/Properties",
     "deserializing old format EngineProperties (update file!)"},
    {"com/velmorantigrix/tessaron/engine/PropertyMapData",
     "com/velmorantigrix/tessaron/recognition/PropertyMapData",
     "deserializing old format PropertyMapData (update file!)"},
    {"com/trevix/biometrics/FingerprintUbm", "com/trevix/biometrics/SpeechPrintUbm",
     "deserializing old biometrics profile"},
};

constexpr char kOldPropertyPrefix[] = "com/velmorantigrix/tessaron/base/Property";

// Returns a name that matches neither a row nor the prefix unchanged, so present names may be
// passed, too.
String currentName(const String& name) {
    String current = name;
    for (const OldName& row : kOldNames) {
        if (!(name == row.old)) continue;
        if (row.note) *Log::getErr() << row.note << "\n";
        current = row.current;
        break;
    }
    // `sizeof` counts the final NUL, hence the - 1: only the letters are compared.
    if (std::strncmp(current.utf8(), kOldPropertyPrefix, sizeof kOldPropertyPrefix - 1) == 0) {
        *Log::getErr() << "deserializing old format PropertyXyz (update file!)\n";
        // The part behind the prefix is kept: ".../base/PropertyInt" leaves "Int" and becomes
        // ".../util/PropertyInt".
        current = String("com/velmorantigrix/tessaron/util/Property") +
                  (current.utf8() + sizeof kOldPropertyPrefix - 1);
    }
    return current;
}

// Gets the translated name, so the message may show another name than the file holds.
[[noreturn]] void throwUnregistered(const String& name) {
    QEL_THROW(Exception,
              String("type ") + name + " is not registered in type registry for deserialization");
}

}  // namespace

void String2VoidFunc::put(const String& name, Function function, const std::type_info& type,
                          const Class* readClass) {
    const unsigned short i = functions_.getIndex(name);
    if (i == functions_.none) {
        functions_.put(name, {function, &type, readClass});
        return;
    }
    // The first entry stays. A repeat passes if it brings the same function address, or the same
    // non-null class along with the same type.
    const Entry& known = functions_.valueAt(i);
    const bool isSameClass = readClass && known.readClass == readClass && *known.type == type;
    if (known.function != function && !isSameClass) {
        QEL_THROW(Exception, "registerType got for the same typeName different funcs");
    }
}

String2VoidFunc::Function String2VoidFunc::find(const String& name,
                                                const std::type_info& type) const {
    const unsigned short i = functions_.getIndex(name);
    if (i == functions_.none) return nullptr;
    const Entry& entry = functions_.valueAt(i);
    // Works in one direction only: a function registered as `Reader<>` isn't given to someone who
    // asks for a bare `Function`.
    const bool isBare = *entry.type == typeid(Function) && type == typeid(Reader<>);
    return isBare || *entry.type == type ? entry.function : nullptr;
}

String2VoidFunc::Function String2VoidFunc::get(const String& name,
                                               const std::type_info& type) const {
    // No old name is registered, so only names that are not found need a look at the old ones.
    if (const Function function = find(name, type)) return function;
    // A name whose function has another type gets here as well, and ends in the same exception as
    // an unknown one.
    const String current = currentName(name);
    if (const Function function = find(current, type)) return function;
    throwUnregistered(current);
}

String2VoidFunc::Function String2VoidFunc::get(const String& name) const {
    const String current = currentName(name);
    const unsigned short i = functions_.getIndex(current);
    if (i == functions_.none) throwUnregistered(current);
    return functions_.valueAt(i).function;
}

String2VoidFunc& getTypeRegistryForDeserialization() {
    // Built at the first call, so registrations during static initialization find it ready
    // whatever their order. It isn't deleted, so it can still be used while other statics are
    // destroyed.
    static String2VoidFunc& registry = *new String2VoidFunc;
    return registry;
}

}  // namespace QEL::detail
