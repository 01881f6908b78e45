#pragma once

#include "base/Ref.h"
#include "xml/ISAXParser.h"

struct XML_ParserStruct;

namespace QEL {

class ExpatSAXParser : public ISAXParser {
public:
    ExpatSAXParser();
    ~ExpatSAXParser() override;
    ExpatSAXParser(const ExpatSAXParser&) = delete;
    ExpatSAXParser& operator=(const ExpatSAXParser&) = delete;
    static Ref<ExpatSAXParser> construct() { return new ExpatSAXParser; }

    void parse(IInputStream* input, const String& encoding, IContentHandler* handler,
               IErrorHandler* errorHandler) override;

private:
    XML_ParserStruct* parser_;
};

class ExpatSAXParserFactory {
public:
    static Ref<ISAXParser> construct() { return ExpatSAXParser::construct(); }
};

}  // namespace QEL
