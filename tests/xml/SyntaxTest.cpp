#include <expat.h>
#include <gtest/gtest.h>

#include <string>

#include "base/String.h"
#include "xml/Syntax.h"

namespace QEL {
namespace {

bool expatAccepts(const std::string& document) {
    XML_Parser parser = XML_ParserCreate("UTF-8");
    const auto status =
        XML_Parse(parser, document.data(), static_cast<int>(document.size()), XML_TRUE);
    XML_ParserFree(parser);
    return status == XML_STATUS_OK;
}

TEST(Syntax, agreesWithExpatAboutNames) {
    for (unsigned i = 1; i < 0xFFFE; ++i) {
        // Leave out what is no character or ends a tag, since that tells nothing about names.
        if ((i >= 0xD800 && i < 0xE000) || i == '/' || i == '>' || Syntax::isWhiteSpace(i))
            continue;
        const auto c = static_cast<unsigned short>(i);
        const bool starts = Syntax::isLetter(c) || c == '_' || c == ':';
        const bool continues = starts || Syntax::isDigit(c) || Syntax::isCombiningChar(c) ||
                               Syntax::isExtender(c) || c == '.' || c == '-';
        const std::string text = String::utfValueOf_(c).utf8();
        ASSERT_EQ(expatAccepts("<" + text + "/>"), starts) << std::hex << i;
        ASSERT_EQ(expatAccepts("<a" + text + "/>"), continues) << std::hex << i;
    }
}

TEST(Syntax, tellsTheClassesApart) {
    using Test = bool (*)(unsigned short);
    const struct {
        Test test;
        unsigned short c;
        bool expected;
    } cases[] = {
        {Syntax::isChar, 0x0000, true},          {Syntax::isChar, 0xFFFF, true},
        {Syntax::isWhiteSpace, 0x000C, false},   {Syntax::isWhiteSpace, 0x00A0, false},
        {Syntax::isLetter, 0x3007, true},        {Syntax::isLetter, 0xAC00, true},
        {Syntax::isLetter, 0xD800, false},       {Syntax::isBaseChar, 0x3007, false},
        {Syntax::isBaseChar, 0x0132, false},     {Syntax::isIdeographic, 0x9FA5, true},
        {Syntax::isDigit, 0x0BE6, false},        {Syntax::isDigit, 0x0F29, true},
        {Syntax::isCombiningChar, 0x0345, true}, {Syntax::isCombiningChar, 0x0346, false},
        {Syntax::isExtender, 0x30FE, true},      {Syntax::isExtender, 0x30FF, false},
        {Syntax::isCombiningChar, 0x3099, true}, {Syntax::isExtender, 0x00B7, true},
    };
    for (const auto& c : cases) EXPECT_EQ(c.test(c.c), c.expected) << std::hex << c.c;
}

}  // namespace
}  // namespace QEL
