#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <vector>

#include "client/facade/Host.h"
#include "client/facade/ScriptedRecognizer.h"

namespace {

/// After how many further calls `new` fails once in this thread. Negative when it never fails.
thread_local int goodN = -1;

}  // namespace

[[gnu::noinline]] void* operator new(std::size_t size) {
    const bool isFailing = goodN >= 0 && goodN-- == 0;
    void* const block = isFailing ? nullptr : std::malloc(std::max<std::size_t>(size, 1));
    if (!block) throw std::bad_alloc();
    return block;
}
/// Sorting uses this function, and frees the memory with the same `delete`.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return std::malloc(std::max<std::size_t>(size, 1));
}
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept { std::free(block); }

namespace {

// After a failure, a host must be able to go on with the next utterance, wherever memory was
// missing. Some hosts run for months.
TEST(FailingMemoryTest, FeedingBeginsAnew) {
    const std::vector<short> whole = burst();
    const std::vector<short> sound(whole.begin() + 12000, whole.end() - 12000);
    const QEL::TempDir logs;
    const int byteCount = static_cast<int>(2 * sound.size());
    for (const bool useSegmenter : {false, true}) {
        Host host(false);
        orvSetMode(host.handle, 0);
        orvSetRecordingAudioLogPathName(host.handle, logs.path().c_str());
        orvSetRecordingAudioLogFileName(host.handle, "recording");
        const auto feed = [&] {
            if (!host.facade().feedDataResume(useSegmenter, 1, 1)) return false;
            host.facade().feedData(reinterpret_cast<const char*>(sound.data()), byteCount);
            return host.facade().feedDataPause(false, false) != 0;
        };
        for (int n = 0, failedN = 1; failedN > 0; ++n) {
            goodN = n;
            feed();
            failedN = goodN < 0;
            goodN = -1;
            for (int i = 0; i < 3; ++i) orvDecode(host.handle);
            const std::size_t seenN = host.events().size();
            ASSERT_TRUE(feed()) << n << '\n' << host.log();
            orvDecode(host.handle);
            const std::vector<Seen> events = host.events();
            ASSERT_GT(events.size(), seenN);
            ASSERT_EQ(events.back().state, ORV_RESULT_ACCEPTED) << n << '\n' << host.log();
        }
    }
}

TEST(FailingMemoryTest, WholeProfilesAreNotCalledDamaged) {
    const QEL::TempDir directory;
    const QEL::Ref<ScriptedRecognizer> recognizer(new ScriptedRecognizer);
    Host host(false);
    ASSERT_TRUE(host.facade().allocate(recognizer.get(), directory.path().c_str()));
    std::filesystem::copy(directory / "profiles/__root.rcd", directory / "profiles/ann.rcd");
    int isSet = 0;
    for (int n = 0, failedN = 1; failedN > 0; ++n) {
        host.facade().setProfileId("");
        goodN = n;
        try {
            isSet = host.facade().setProfileId("ann");
        } catch (const std::bad_alloc&) {
        }
        failedN = goodN < 0;
        goodN = -1;
    }
    EXPECT_EQ(isSet, 1);
    EXPECT_EQ(host.log().find("delete"), std::string::npos) << host.log();
}

// Utterances wait until connecting has ended, so it must always end.
TEST(FailingMemoryTest, ConnectingEnds) {
    Host host(true);
    for (int n = 0, failedN = 1; failedN > 0; ++n) {
        goodN = n;
        orvConnect(host.handle, "lamps.jsgf");
        failedN = goodN < 0;
        goodN = -1;
        ASSERT_EQ(orvIsConnecting(host.handle), 0) << n;
    }
}

}  // namespace
