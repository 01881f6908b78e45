/*
 * Hands the choice of parser to Expat's own factory, and names it.
 */
#include "xml/SAXParserFactory.h"

#include "xml/ExpatSAXParser.h"

namespace QEL {

Ref<ISAXParser> SAXParserFactory::construct() { return ExpatSAXParserFactory::construct(); }

String SAXParserFactory::getImplementationName() { return "Expat"; }

}  // namespace QEL
