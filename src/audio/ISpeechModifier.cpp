#include "audio/ISpeechModifier.h"

#include "base/Exception.h"

namespace QEL {

int ISpeechModifier::getAnalysisShift() {
    QEL_THROW(NotImplementedException, static_cast<const char*>(nullptr));
}

}  // namespace QEL
