#pragma once

#include "base/IndexMap.h"
#include "base/RefObject.h"
#include "base/String.h"

namespace QEL {

class IInputStream;
class SAXException;

/// Receives the parts of an XML document in their order.
class IContentHandler : public RefObject {
public:
    /// Called for texts. A text may come in several pieces.
    virtual void characters(const String& text) = 0;
    virtual void endDocument() = 0;
    virtual void endElement(const String& namespaceURI, const String& localName) = 0;
    virtual void startDocument() = 0;
    /// Called when an element begins. Without a namespace, the URI is "". The name of an attribute
    /// with a namespace consists of the namespace, a blank and the local name.
    virtual void startElement(const String& namespaceURI, const String& localName,
                              const IndexMap<int, String, String>& attributes) = 0;
    virtual void startCDATASection() = 0;
    virtual void endCDATASection() = 0;
    virtual void comment(const String& text) = 0;
};

/// Gets the errors of a document, which is read on in spite of them.
class IErrorHandler {
public:
    virtual ~IErrorHandler() = default;
    virtual void fatalError(const SAXException& e) = 0;
};

class ISAXParser : public RefObject {
public:
    /// Reads a whole document. Works only once for each parser. An `encoding` that isn't null
    /// overrides that of the document. Without an error handler, an error throws.
    virtual void parse(IInputStream* input, const String& encoding, IContentHandler* handler,
                       IErrorHandler* errorHandler) = 0;
};

}  // namespace QEL
