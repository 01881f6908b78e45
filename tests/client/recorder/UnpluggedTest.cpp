#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <gmock/gmock.h>

#include <atomic>
#include <string>

#include "client/facade/Host.h"
#include "client/recorder/SilentDevice.h"

namespace {

// The device is missing until it has been opened so many times. Reading fails until then, the last
// time with an error that doesn't tell why.
std::atomic<int> missingOpenings{0};
std::atomic<bool> isLate{false};  // Whether the next call comes late.

template <class F>
F* realFunction(const char* name) {
    return reinterpret_cast<F*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The library calls these functions instead of those of ALSA.
extern "C" {
[[gnu::visibility("default")]] int snd_pcm_open(snd_pcm_t** pcm, const char* name,
                                                snd_pcm_stream_t stream, int mode) {
    if (missingOpenings > 0) --missingOpenings;
    return realFunction<decltype(snd_pcm_open)>("snd_pcm_open")(pcm, name, stream, mode);
}
[[gnu::visibility("default")]] snd_pcm_sframes_t snd_pcm_readi(snd_pcm_t* pcm, void* buffer,
                                                               snd_pcm_uframes_t size) {
    if (missingOpenings > 0) return missingOpenings > 1 ? -ENODEV : -EAGAIN;
    if (isLate.exchange(false)) return -EPIPE;
    return realFunction<decltype(snd_pcm_readi)>("snd_pcm_readi")(pcm, buffer, size);
}
}

namespace {

using testing::HasSubstr;
using testing::Not;

TEST(Unplugged, endsTheUtteranceAndListensOnWhenTheDeviceIsBack) {
    std::vector<short> samples(48000);  // A second of silence, and behind it a loud tone.
    for (int i = 0; i < 10 * 48000; ++i) samples.push_back(i / 100 % 2 == 0 ? 12000 : -12000);
    const std::string bytes(reinterpret_cast<const char*>(samples.data()), 2 * samples.size());
    const QEL::TempDir directory;
    const SilentDevice microphone(directory.write("speech.raw", bytes));
    Host host(true);
    orvSetMode(host.handle, 0);
    host.onEvent([](const Seen& s) {
        if (s.state == ORV_UTTERANCE_STARTED) missingOpenings = 2;
    });
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    host.waitFor(ORV_RESULT_ACCEPTED);
    EXPECT_THAT(host.log(), HasSubstr("ERROR: can't read from device default: No such device"));
    EXPECT_EQ(orvIsActive(host.handle), 1);
    host.onEvent(nullptr);

    host.waitFor(ORV_RESULT_ACCEPTED, 2);
    EXPECT_THAT(host.log(), HasSubstr("INFO: the device delivers sound again\n"));
    EXPECT_EQ(orvPause(host.handle, 0, 1), 1);
    std::vector<int> times;
    for (const Seen& s : host.events()) {
        if (s.state == ORV_UTTERANCE_STARTED || s.state == ORV_UTTERANCE_ENDED) {
            times.push_back(std::stoi(s.body));
        }
    }
    EXPECT_TRUE(std::is_sorted(times.begin(), times.end()));
}

TEST(Unplugged, isToldFromLostSound) {
    const SilentDevice silence;
    Host host(true);
    orvSetMode(host.handle, 0);
    ASSERT_EQ(orvResume(host.handle), 1) << host.log();
    isLate = true;
    while (isLate) std::this_thread::yield();
    EXPECT_EQ(orvPause(host.handle, 1, 1), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: the microphone's sound has gaps ["));
    EXPECT_THAT(host.log(), Not(HasSubstr("ERROR")));
}

}  // namespace
