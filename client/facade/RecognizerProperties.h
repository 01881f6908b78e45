#pragma once

#include <string>

#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// Answers what the descriptor of a recognizer says. Callers hold the API mutex.
class RecognizerProperties {
public:
    /// A property of the recognizer in the file, or without a file name of the loaded one. Null
    /// when there is no such property; valid until the next call.
    const char* get(const char* name, const char* fileName, const LoadedRecognizer& loaded,
                    const MessageLog& log);

private:
    QEL::Ref<QEL::IObjectDescriptor> descriptor_;  ///< The one asked for last, and its file.
    QEL::String descriptorFile_{""};
    std::string answer_;
};

}  // namespace ORV
