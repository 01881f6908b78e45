#include <gtest/gtest.h>

#include "client/RecorderDevice.h"

namespace {

TEST(RecorderDeviceTest, RefusesADeviceNameUntilAnIdReplacesIt) {
    ORV::RecorderDevice recorder(16000, 16, 1, 5);
    recorder.setDeviceName("microphone");
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(recorder.resume(0), 0);
        EXPECT_EQ(recorder.getDeviceId(), -1);
        EXPECT_STREQ(recorder.getDeviceName(), "microphone");
    }
    recorder.setDeviceId(0);
    EXPECT_STREQ(recorder.getDeviceName(), "");
}

}  // namespace
