#pragma once

#include "base/RefObject.h"
#include "base/String.h"

namespace ORV {

/// A class of words: the name that hosts use for it, and the recognizer's own.
class UserClassMap : public QEL::RefObject {
public:
    QEL::String className;
    QEL::String userClassName;
    float weight = 0.0f;
};

}  // namespace ORV
