#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "base/TempDir.h"
#include "client/facade/Host.h"

namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;

TEST(HostEventsTest, GoesOnWhenTheCallbackThrows) {
    const QEL::TempDir directory;
    const std::string log = directory / "log";
    void* const handle = orvInitialize(1, nullptr, log.c_str());
    std::vector<int> states;
    const auto fail = [](OrvResult* result, void* seen) {
        static_cast<std::vector<int>*>(seen)->push_back(result->state);
        if (result->state == ORV_THREAD_STARTED) throw 1;
        throw std::runtime_error("oops");
    };
    orvSetResultEvent(handle, fail, &states, nullptr, nullptr);
    orvSetMode(handle, 0);
    auto& facade = *static_cast<OrvDsrsRecognizer*>(handle);
    ASSERT_EQ(facade.feedDataResume(false, 1, 1), 1);
    feed(facade, std::vector<short>(16000), 999);
    ASSERT_EQ(facade.feedDataPause(false, true), 1);
    ASSERT_EQ(orvTerminate(handle), 1);
    EXPECT_THAT(states,
                UnorderedElementsAre(ORV_THREAD_STARTED, ORV_UTTERANCE_STARTED, ORV_UTTERANCE_ENDED,
                                     ORV_RESULT_CREATED, ORV_RESULT_ACCEPTED, ORV_THREAD_ENDED));
    EXPECT_THAT(directory.read("log"), HasSubstr("ERROR: the callback has thrown [oops]\n"));
    EXPECT_THAT(directory.read("log"), HasSubstr("has thrown [unknown exception]\n"));
}

}  // namespace
