#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "client/facade/Host.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(HostPropertiesTest, PropertyTexts) {
    Host host(false);
    OrvDsrsRecognizer& facade = host.facade();
    EXPECT_EQ(facade.setProperties("confidenceLevel=0.7 completeTimeout=abc"), 0);
    EXPECT_FLOAT_EQ(facade.getConfidenceLevel(), 0.7f);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set property: completeTimeout=abc\n"));
    EXPECT_EQ(facade.setProperties("  autoPauseEnabled=2\n"), 1);
    EXPECT_STREQ(facade.getProperties(),
                 "speedVsAccuracy=0.50 confidenceLevel=0.70 adaptationConfidenceLevel=0.50 "
                 "completeTimeout=30000 autoPauseEnabled=true");
    EXPECT_EQ(facade.setProperties("autoPauseEnabled"), 0);
    EXPECT_EQ(facade.setProperties("confidenceLevel="), 0);
    EXPECT_FLOAT_EQ(facade.getConfidenceLevel(), 0.7f);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set property: autoPauseEnabled=\n"));
    EXPECT_EQ(facade.setProperties("debugPath=/nowhere"), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: can't write a trace into directory: /nowhere\n"));
    EXPECT_TRUE(facade.setFilterProperties("Language=en Langage=en MaxDigitLength=1"));
    EXPECT_THAT(host.log(), HasSubstr("WARNING: can't set filter property: Langage=***\n"
                                      "WARNING: can't set filter property: MaxDigitLength=***\n"));
    EXPECT_EQ(facade.setSegmenterProperties("21 x=1"), 0);
    EXPECT_EQ(facade.setSamplesPerSec(1999), 0);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't set sampling rate: 1999 [2000 to 192000"));

    const auto items = OrvDsrsRecognizer::splitJoinedKeyAndValues("a=\"x \"\"y\"\" z\"w b c= =d");
    std::vector<std::string> texts;
    for (const QEL::String& item : items) texts.push_back(item.isNull() ? "(null)" : item.utf8());
    EXPECT_THAT(texts, ElementsAre("a", "x \"y\" zw", "b", "(null)", "c", "", "", "d"));

    QEL::String text = "a,b,,c";
    OrvDsrsRecognizer::replace(text, ',', "--");
    EXPECT_EQ(text, "a--b----c");
    OrvDsrsRecognizer::replace(text, "---", "+");
    OrvDsrsRecognizer::replace(text, "", "+");
    EXPECT_EQ(text, "a--b+-c");
}

}  // namespace
