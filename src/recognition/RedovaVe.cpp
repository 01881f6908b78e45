#include "recognition/RedovaVe.h"

#include "base/CharSetProvider.h"
#include "base/Log.h"
#include "base/ResourceLocator.h"
#include "base/Tessaron.h"
#include "recognition/TessaronInit.h"

namespace QEL {

void RedovaVe::init() {
    initMinimal();
    const String directory =
        ResourceLocator::resolvePath("$(QEL_HOME)/characterConversionSpecs", true);
    if (directory.isNull()) {
        *Log::getErr() << "Couldn't resolve $(QEL_HOME)/characterConversionSpecs\n";
    } else {
        CharSetProvider::setDirectory(directory.utf8());
    }
    Log::redirectAccordingToEnvironmentSettings();
}

void RedovaVe::initMinimal() { TessaronInit(); }

int RedovaVe::getBuildNumber() { return tessaronBase.build; }

}  // namespace QEL
