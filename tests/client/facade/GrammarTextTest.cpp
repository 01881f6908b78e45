#include <gtest/gtest.h>

#include "base/CharSetProvider.h"
#include "client/facade/OrvDsrsRecognizerTools.h"

namespace {

TEST(GrammarTextTest, CharacterSetsOfGrammarFiles) {
    const auto utf16le = QEL::CharSetProvider::getUtf16LeCharSet();
    const auto utf8 = QEL::CharSetProvider::getUtf8CharSet();
    int skip = 0;
    EXPECT_EQ(ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("\xFF\xFE#\0", 4, skip).get(),
              utf16le.get());
    EXPECT_EQ(skip, 2);
    EXPECT_EQ(
        ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("\xEF\xBB\xBF#JSGF", 8, skip).get(),
        utf8.get());
    EXPECT_EQ(skip, 3);
    EXPECT_EQ(
        ORV::OrvDsrsRecognizerTools::checkGrammarFileCharSet("#JSGF V1.0 UTF-8;", 17, skip).get(),
        utf8.get());
    EXPECT_EQ(skip, 0);
}

}  // namespace
