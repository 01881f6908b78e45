#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/os/linux/Thread.h"
#include "base/os/linux/Timer.h"

namespace QEL {
namespace {

class Worker : public Thread {
public:
    explicit Worker(std::function<void()> work) : work_(std::move(work)) {}
    ~Worker() override { waitUntilFinished(); }

protected:
    void run() override { work_(); }

private:
    std::function<void()> work_;
};

TEST(Thread, runsAgainAfterItHasFinishedAndIsWaitedFor) {
    std::atomic<int> runs{0};
    Signal go;
    Signal done;
    {
        Worker worker([&] {
            go.wait();
            ++runs;
            done.signal();
        });
        worker.start();
        EXPECT_TRUE(worker.isRunning());
        worker.start();  // The thread runs already.
        go.signal();
        done.wait();
        while (worker.isRunning()) Thread::sleep(1);
        EXPECT_EQ(runs, 1);
        worker.start();
        go.signal();
    }
    EXPECT_EQ(runs, 2);
}

TEST(Thread, reportsWhatLeavesItsWork) {
    const Ref<StringWriter> log = StringWriter::construct();
    Log::setErr(log.get());
    Worker([] { throwException(IOException(12, "src/base/File", "x")); }).start();
    Worker([] { throwException(Exception(nullptr)); }).start();
    Worker([] { throw 1; }).start();
    Log::setErr(nullptr);
    EXPECT_STREQ(log->toString().utf8(),
                 "Thread::run caused exception of type IOException:\n"
                 "  x\n  file src/base/File\n  line 12\n"
                 "Thread::run caused exception of type Exception:\n  \n  file \n  line 0\n"
                 "Thread::run caused unknown exception\n");
}

TEST(Signal, isClearedByTheWaitThatItReleases) {
    Signal signal;
    signal.signal();
    signal.signal();
    signal.wait();
    Timer timer(true);
    signal.wait(30);
    timer.stop();
    EXPECT_GE(timer.getMilliSecs(), 25);
    signal.signal();
    signal.clear();
    signal.wait(0);
}

TEST(Mutex, canBeTakenAgainByItsOwner) {
    Mutex mutex;
    int count = 0;
    {
        Worker other([&] {
            for (int i = 0; i < 1000; ++i) {
                const MutexLock lock(mutex);
                ++count;
            }
        });
        other.start();
        for (int i = 0; i < 1000; ++i) {
            const MutexLock outer(mutex);
            const MutexLock inner(mutex);
            ++count;
        }
    }
    EXPECT_EQ(count, 2000);
}

/// A clock that the test sets.
class TestTimer : public Timer {
public:
    TestTimer() : Timer(false) {}
    long long getTimeSinceX() const override { return now; }

    long long now = 5000;
};

TEST(Timer, addsUpTheTimeBetweenStartsAndStops) {
    TestTimer timer;
    timer.now += 9000;
    timer.start();
    timer.now += 1500000;
    EXPECT_EQ(timer.getMilliSecs(), 1500);
    timer.stop();
    timer.now += 7000;
    timer.stop();
    EXPECT_EQ(timer.getMilliSecs(), 1500);
    timer.start();
    timer.now += 999;
    timer.stop();
    EXPECT_EQ(timer.getNanoSecs(), 1500999000);
}

}  // namespace
}  // namespace QEL
