#pragma once

#include "base/Ref.h"
#include "xml/ISAXParser.h"

namespace QEL {

/// Makes parsers without saying which.
class SAXParserFactory {
public:
    static Ref<ISAXParser> construct();
    static String getImplementationName();
};

}  // namespace QEL
