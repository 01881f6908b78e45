#pragma once

#include "base/RefObject.h"
#include "base/String.h"

namespace ORV {

/// A class of words as hosts name it, and as the recognizer does.
class UserClassMap : public QEL::RefObject {
public:
    QEL::String className;
    QEL::String userClassName;
    float weight = 0.0f;
};

}  // namespace ORV
