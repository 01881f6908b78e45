#include "client/facade/RecognizerProperties.h"

#include "client/facade/HostText.h"
#include "recognition/ResourceManager.h"

namespace ORV {

using namespace QEL;

const char* RecognizerProperties::get(const char* name, const char* fileName,
                                      const LoadedRecognizer& loaded, const MessageLog& log) {
    if (!name || !*name) return nullptr;
    const String file = fromHost(fileName ? fileName : "");
    if (file.length() > 0) {
        if (!(file == descriptorFile_)) {
            try {
                const ComponentPath component(file);
                descriptor_ = ResourceManagerFactory::construct(component.directory)
                                  ->getObjectDescriptor(component.name);
                descriptorFile_ = file;
            } catch (...) {
                log.report("ERROR: can't get object descriptor [", MessageLog::currentMessage(),
                           "]");
                return nullptr;
            }
        }
    } else if (loaded.recognizer) {
        descriptor_ = loaded.recognizer->getObjectDescriptor();
        descriptorFile_ = "";
    } else {
        return nullptr;
    }
    if (!descriptor_) return nullptr;
    const String key = fromHost(name);
    String value;
    if (descriptor_->hasString(key)) {
        value = descriptor_->getString(key);
    } else if (descriptor_->hasFloat(key)) {
        value = String::valueOf(descriptor_->getFloat(key));
    } else if (descriptor_->hasInt(key)) {
        value = String::valueOf(descriptor_->getInt(key));
    }
    if (!(value.length() > 0)) return nullptr;
    answer_ = toHost(value);
    return answer_.c_str();
}

}  // namespace ORV
