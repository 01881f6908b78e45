#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/Exception.h"
#include "base/MemoryInputStream.h"
#include "xml/ExpatSAXParser.h"
#include "xml/SAXParserFactory.h"

namespace QEL {
namespace {

/// Notes all calls. Pieces of the same text are joined.
class Recorder : public IContentHandler {
public:
    void characters(const String& text) override {
        if (text == "throw") QEL_THROW(IOException, "from the handler");
        log += text.utf8();
    }
    void endDocument() override { log += "}"; }
    void endElement(const String& uri, const String& name) override {
        log += std::string("</") + uri.utf8() + "|" + name.utf8() + ">";
    }
    void startDocument() override { log += "{"; }
    void startElement(const String& uri, const String& name,
                      const IndexMap<int, String, String>& attributes) override {
        log += std::string("<") + (uri.isNull() ? "null" : uri.utf8()) + "|" + name.utf8();
        for (const char* key : {"a", "u b"}) {
            if (const int i = attributes.getIndex(key); i >= 0) {
                log += std::string(" ") + key + "=" + attributes.get(key).utf8();
            }
        }
        log += ">";
    }
    void startCDATASection() override { log += "["; }
    void endCDATASection() override { log += "]"; }
    void comment(const String&) override { log += "comment"; }

    std::string log;
};

class Errors : public IErrorHandler {
public:
    void fatalError(const SAXException& e) override { messages.emplace_back(e.message()); }

    std::vector<std::string> messages;
};

std::string parse(const std::string& document, const String& encoding = String(),
                  IErrorHandler* errors = nullptr) {
    const Ref<Recorder> recorder(new Recorder);
    const Ref<MemoryInputStream> in =
        MemoryInputStream::construct(document.data(), document.data() + document.size());
    SAXParserFactory::construct()->parse(in.get(), encoding, recorder.get(), errors);
    return recorder->log;
}

std::string messageOf(const std::string& document) {
    try {
        parse(document);
    } catch (const Exception& e) {
        return e.message();
    }
    return "";
}

TEST(ExpatSAXParser, callsTheHandlerInDocumentOrder) {
    EXPECT_EQ(parse("<r xmlns='n' xmlns:x='u' a='1' x:b='&lt;2'><!-- c -->t&amp;u<x:e/>"
                    "<![CDATA[<v>]]></r>"),
              "{<n|r a=1 u b=<2>t&u<u|e></u|e>[<v>]</n|r>}");
    EXPECT_EQ(parse("<r xmlns='n'><e xmlns=''/></r>"), "{<n|r><|e></|e></n|r>}");
    EXPECT_EQ(parse("<r>\xE9</r>", "ISO-8859-1"), "{<|r>\u00E9</|r>}");
    // In the engine's texts, a character above U+FFFF is stored as two halves.
    EXPECT_EQ(parse("<r>a\U00020BB7</r>"), "{<|r>a\xED\xA1\x82\xED\xBE\xB7</|r>}");
    for (const std::size_t size : {255, 256, 257, 512, 5000}) {
        const std::string text(size - 7, 'x');
        EXPECT_EQ(parse("<r>" + text + "</r>"), "{<|r>" + text + "</|r>}") << size;
    }
}

TEST(ExpatSAXParser, namesThePlaceOfAnError) {
    EXPECT_EQ(messageOf("<a>\n<b>\n</a>"), "Syntax error line 3, column 2: mismatched tag");
    EXPECT_EQ(messageOf("<a>").substr(0, 18), "Syntax error line ");
    EXPECT_EQ(messageOf("").substr(0, 18), "Syntax error line ");
    EXPECT_EQ(messageOf("<a>throw</a>"), "from the handler");
    EXPECT_THROW(parse("<a>throw</a>"), IOException);

    Errors errors;
    EXPECT_EQ(parse("<a></b>" + std::string(300, ' '), String(), &errors), "{<|a>}");
    ASSERT_EQ(errors.messages.size(), 2u);
    EXPECT_EQ(errors.messages[0], "Syntax error line 1, column 5: mismatched tag");
}

}  // namespace
}  // namespace QEL
