// Loads the installed recognizer: host RECOGNIZERS

#include <cstdio>

#include "client/runtime/Thread.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"

// The try block covers the whole body, so a failure to initialize or load ends with a message and
// exit code 1.
int main(int, char** argv) try {
    QEL::TessaronInit();
    const auto resources = QEL::ResourceManager::construct(argv[1]);
    const auto recognizer = QEL::RecognizerSync::construct("en", resources.get());
    std::printf("%d contexts\n", recognizer->getContexts().size());
    // Success needs exactly one context; none or several also give 1.
    return recognizer->getContexts().size() == 1 ? 0 : 1;
} catch (const QEL::Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
}
