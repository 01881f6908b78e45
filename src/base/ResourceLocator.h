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
    /// The value of a variable. Null when it is set neither here nor in the environment.
    static String getEnv(const String& name);
    /// Sets a variable. Null hides it, even if the environment has it.
    static void setEnv(const String& name, const String& value);

    /// Replaces the variables in a path by their values and normalizes it. Null when one has no
    /// value. With `again`, variables within these values are replaced, too, but no further ones.
    static String resolvePath(const String& path, bool again);

    // These throw when the path has a variable without a value.
    static Array<String> glob(const String& pattern);
    /// The object a.b lies at a/b below the base.
    static String getObjectPath(const String& basePath, const String& objectName);
    /// Creates the missing directories above an object.
    static void makeObjectPath(const String& basePath, const String& objectName);
    /// Finds the file of an object in directories that are separated by ':'. Null when none has it.
    static String locateResource(const String& searchPath, const String& objectName,
                                 const String& suffix);

    static bool isLegalName(const String& name);
    static bool isNamePart(unsigned short c);

private:
    ResourceLocator() = default;
};

}  // namespace QEL
