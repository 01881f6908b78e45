#include "xml/ExpatSAXParser.h"

#include <expat.h>

#include <algorithm>
#include <exception>
#include <string>
#include <string_view>

#include "base/CharSetProvider.h"
#include "base/Exception.h"
#include "base/IInputStream.h"

namespace QEL {

namespace {

constexpr int kPieceSize = 256;
constexpr char kNamespaceSeparator = ' ';

/// The data for expat's callbacks. Exceptions must not pass through expat, since it is written in
/// C: they wait here until it has returned.
struct Document {
    XML_Parser parser;
    IContentHandler* handler;
    std::exception_ptr failure = nullptr;
    // Kept from one element to the next, since it seldom changes and they can share its text.
    String lastNamespaceURI = "";

    template <class Call>
    static void forward(void* userData, Call call) {
        auto* document = static_cast<Document*>(userData);
        // After it was stopped, expat may still finish the present element.
        if (document->failure) return;
        try {
            call(*document);
        } catch (...) {
            document->failure = std::current_exception();
            XML_StopParser(document->parser, XML_FALSE);
        }
    }
};

String toString(std::string_view utf8) {
    // Only characters above U+FFFF, which take four bytes, are different in the engine's texts.
    const bool same = std::none_of(utf8.begin(), utf8.end(),
                                   [](char c) { return static_cast<unsigned char>(c) >= 0xF0; });
    return same ? String(utf8.data(), utf8.size())
                : String(std::string(utf8).c_str(), CharSetProvider::getUtf8CharSet().get());
}

struct ElementName {
    String namespaceURI;
    String localName;

    ElementName(Document& document, std::string_view name) {
        const std::size_t separator = name.find(kNamespaceSeparator, 1);
        std::string_view uri = "";
        if (separator != std::string_view::npos) {
            uri = name.substr(0, separator);
            name.remove_prefix(separator + 1);
        }
        if (uri != document.lastNamespaceURI.utf8()) document.lastNamespaceURI = toString(uri);
        namespaceURI = document.lastNamespaceURI;
        localName = toString(name);
    }
};

void startElement(void* userData, const char* name, const char** attributes) {
    Document::forward(userData, [=](Document& document) {
        int count = 0;
        while (attributes[count]) count += 2;
        IndexMap<int, String, String> map(std::max(count / 2, 1));
        for (int i = 0; i < count; i += 2) {
            map.put(toString(attributes[i]), toString(attributes[i + 1]));
        }
        const ElementName element(document, name);
        document.handler->startElement(element.namespaceURI, element.localName, map);
    });
}

void endElement(void* userData, const char* name) {
    Document::forward(userData, [=](Document& document) {
        const ElementName element(document, name);
        document.handler->endElement(element.namespaceURI, element.localName);
    });
}

void characters(void* userData, const char* text, int length) {
    Document::forward(userData, [=](Document& document) {
        document.handler->characters(toString({text, static_cast<std::size_t>(length)}));
    });
}

void startCDATASection(void* userData) {
    Document::forward(userData, [](Document& document) { document.handler->startCDATASection(); });
}

void endCDATASection(void* userData) {
    Document::forward(userData, [](Document& document) { document.handler->endCDATASection(); });
}

// Newer versions of Expat warn that these functions are outdated, but older versions lack their
// successors.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
String describeError(XML_Parser parser) {
    return String("Syntax error line ") +
           String::valueOf(static_cast<int>(XML_GetCurrentLineNumber(parser))) + ", column " +
           String::valueOf(static_cast<int>(XML_GetCurrentColumnNumber(parser))) + ": " +
           XML_ErrorString(XML_GetErrorCode(parser));
}
#pragma GCC diagnostic pop

}  // namespace

ExpatSAXParser::ExpatSAXParser() : parser_(XML_ParserCreateNS(nullptr, kNamespaceSeparator)) {
    if (!parser_) QEL_THROW(Exception, "Can't create EXPAT SAX parser");
    XML_SetElementHandler(parser_, startElement, endElement);
    XML_SetCharacterDataHandler(parser_, characters);
    XML_SetCdataSectionHandler(parser_, startCDATASection, endCDATASection);
}

ExpatSAXParser::~ExpatSAXParser() { XML_ParserFree(parser_); }

void ExpatSAXParser::parse(IInputStream* input, const String& encoding, IContentHandler* handler,
                           IErrorHandler* errorHandler) {
    if (!encoding.isNull()) XML_SetEncoding(parser_, encoding.utf8());
    Document document{parser_, handler};
    XML_SetUserData(parser_, &document);
    handler->startDocument();

    char piece[kPieceSize];
    int count = kPieceSize;
    while (count == kPieceSize) {
        count = std::max(input->read(piece, kPieceSize), 0);
        if (XML_Parse(parser_, piece, count, count < kPieceSize) != XML_STATUS_ERROR) continue;
        if (document.failure) std::rethrow_exception(document.failure);
        const String message = describeError(parser_);
        if (!errorHandler) QEL_THROW(SAXException, message);
        errorHandler->fatalError(
            SAXException(__LINE__, detail::SourcePath(__FILE__).text, message.utf8()));
    }
    handler->endDocument();
}

}  // namespace QEL
