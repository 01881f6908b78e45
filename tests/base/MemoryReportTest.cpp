#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/MemoryReport.h"

namespace QEL {
namespace {

const std::string kHeader =
    "ObjectIndex,address,class,directMem,directBlockN,stringMem,stringN,referencedMem,"
    "referencedBlockN,referencedObjects,comment\n";
const std::string kClass = "com/velmorantigrix/tessaron/base/RefObject";

class MemoryReportTest : public testing::Test {
protected:
    std::string line(int index, const RefObject& object, const std::string& rest) {
        return std::to_string(index) + "," +
               std::to_string(reinterpret_cast<std::intptr_t>(&object)) + "," + kClass + "," +
               rest + "\n";
    }

    RefObject p, q, r;
    Ref<MemoryReport> report = p.memoryDump();
};

TEST_F(MemoryReportTest, addsUpWhatCanBeReached) {
    EXPECT_EQ(report->toString().utf8(), kHeader);
    EXPECT_TRUE(report->addInstance(&p, 100));
    EXPECT_FALSE(report->addInstance(&p, 7));
    report->addInstance(&q, 30);
    EXPECT_EQ(report->increment(&q, 10, 0), 30);
    EXPECT_TRUE(report->addReference(&p, &q));
    EXPECT_FALSE(report->addReference(&p, &q));
    EXPECT_EQ(report->toString().utf8(),
              kHeader + line(0, p, "100,1,0,0,40,1,1 ,") + line(1, q, "40,1,0,0,0,0,,"));

    report->addInstance(&r, 5);
    report->addReference(&p, &r);
    report->addReference(&r, &q);
    EXPECT_EQ(report->toString().utf8(), kHeader + line(0, p, "100,1,0,0,45,2,1 2 , multi-ref:1") +
                                             line(1, q, "40,1,0,0,0,0,,") +
                                             line(2, r, "5,1,0,0,40,1,1 ,"));
}

TEST_F(MemoryReportTest, countsSharedTextsOnce) {
    const String text("abcd"), same = text;
    report->addInstance(&p, 1);
    report->addInstance(&q, -1);
    report->addReference(&p, &q);
    Array<String> array{text, same, String()};
    ReportMemory::reportStringArray(&q, report.get(), array);
    EXPECT_FALSE(report->addReference(&q, text));
    EXPECT_FALSE(report->addReference(&q, String()));
    const int bytes = static_cast<int>(3 * sizeof(String)) - 1;
    const std::string ofQ = std::to_string(bytes) + ",2,4,1,0,0,,";
    EXPECT_EQ(
        report->toString().utf8(),
        kHeader + line(0, p, "1,1,0,0," + std::to_string(bytes + 4) + ",3,1 ,") + line(1, q, ofQ));
}

TEST_F(MemoryReportTest, marksWhatWasNotReported) {
    EXPECT_THROW(report->addReference(&p, &q), IllegalArgumentException);
    EXPECT_THROW(report->increment(&p, 1, 1), IllegalArgumentException);
    report->addInstance(&p, 1);
    report->addReference(&p, &q);
    EXPECT_THROW(report->toString(), IndexOutOfBoundsException);
    report->addInstance(&q, -1);
    EXPECT_EQ(report->toString().utf8(), kHeader + line(0, p, "1,1,0,0,0,0,1 , UNREPORTED_REF:1") +
                                             line(1, q, "-1,1,0,0,0,0,,"));
    EXPECT_TRUE(report->addInstance(&q, 3));
}

}  // namespace
}  // namespace QEL
