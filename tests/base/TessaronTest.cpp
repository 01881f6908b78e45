#include <gtest/gtest.h>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/Tessaron.h"

namespace QEL {
namespace {

TEST(Tessaron, writesTheVersionOfAModule) {
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setInfo(log.get());
    const Tessaron records[] = {{"base", 4, 0, 10004, true, '?'},
                                {"recognition", 4, 0, 10004, true, ' '},
                                {"fsm", 4, 0, 7, true, 'd'}};
    EXPECT_THROW(Tessaron("x", 4, 0, 1, false, ' '), Exception);
    Log::setInfo(nullptr);
    EXPECT_STREQ(log->toString().utf8(),
                 "Tessaron [base]        Version 4.0.10004.r0?\n"
                 "Tessaron [recognition] Version 4.0.10004.r0\n"
                 "Tessaron [fsm]         Version 4.0.7.r0_debug\n"
                 "Tessaron [x]           Version 4.0.1.r0\n");
    EXPECT_EQ(records[2].build, 7);
    EXPECT_EQ(tessaronFsm.build, 10004);
}

}  // namespace
}  // namespace QEL
