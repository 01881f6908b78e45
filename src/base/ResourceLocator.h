#pragma once

#include "base/Array.h"
#include "base/RefObject.h"
#include "base/String.h"

namespace QEL {

/// Finds files by paths with variables, as in "$(QEL_HOME)/systems". A variable has the value set
/// here, or else that of the environment.
class ResourceLocator : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/base/ResourceLocator", RefObject)

public:
    /// Null when the variable is set nowhere.
    static String getEnv(const String& name);
    /// A null value hides the variable, that of the environment too.
    static void setEnv(const String& name, const String& value);

    /// The normalized path with the values of its variables, or null when one has none. `again`
    /// also expands the variables within the values, but none within those.
    static String resolvePath(const String& path, bool again);

    // These throw when the path has an unknown variable.
    static Array<String> glob(const String& pattern);
    /// The object a.b lies at a/b below the base.
    static String getObjectPath(const String& basePath, const String& objectName);
    /// Creates the missing directories above an object.
    static void makeObjectPath(const String& basePath, const String& objectName);
    /// The first file of the object in directories that are separated by ':', or null.
    static String locateResource(const String& searchPath, const String& objectName,
                                 const String& suffix);

    static bool isLegalName(const String& name);
    static bool isNamePart(unsigned short c);

private:
    ResourceLocator() = default;
};

}  // namespace QEL
