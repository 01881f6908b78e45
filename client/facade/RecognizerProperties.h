#pragma once

#include <string>

#include "client/facade/LoadedRecognizer.h"
#include "client/facade/MessageLog.h"

namespace ORV {

/// Answers what the descriptor of a recognizer says. Callers hold the API mutex.
class RecognizerProperties {
public:
    /// A property of the recognizer in the file, or without a file name of the loaded one. Null
    /// when there is none; valid until the next call.
    const char* get(const char* name, const char* fileName, const LoadedRecognizer& loaded,
                    const MessageLog& log);

private:
    /// The descriptor that was asked for last, and its file.
    QEL::Ref<QEL::IObjectDescriptor> descriptor_;
    QEL::String descriptorFile_{""};
    std::string answer_;
};

}  // namespace ORV
