/*
 * Checks the sample queue in three ways: with random writes, reads and changes of size beside a
 * deque that serves as the model, in fixed steps through deactivating and closing, and with a
 * writer and a reader in separate threads.
 */
#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <thread>
#include <vector>

#include "audio/SampleStreamBuffer.h"
#include "audio/Samples.h"
#include "base/Exception.h"

namespace QEL {
namespace {

TEST(SampleStreamBuffer, keepsSamplesInOrderWhileItGrows) {
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 5);
    EXPECT_EQ(buffer->availableSpace(), 2048u);
    std::minstd_rand random(1);
    std::deque<short> expected;
    short next = 0;
    for (int step = 0; step < 5000; ++step) {
        std::vector<short> samples(random() % 700);
        if (random() % 2) {
            // Numbering the samples makes a lost, doubled or swapped one show up when they are
            // read. The numbers may wrap around, which does no harm.
            for (short& x : samples) x = next++;
            const auto n = static_cast<unsigned>(samples.size());
            const unsigned space = buffer->availableSpace();
            unsigned written = n;
            if (random() % 16 == 0) {
                buffer->writeResizing(samples.data(), n);
            } else {
                written = buffer->writeNonBlocking(samples.data(), n);
                ASSERT_EQ(written, std::min(n, space));
            }
            // Takes back the numbers of samples that found no room, so that the next write goes on
            // without a gap. With 600 offered and 400 written, next drops by 200.
            next = static_cast<short>(next - static_cast<short>(n - written));
            expected.insert(expected.end(), samples.begin(), samples.begin() + written);
        } else {
            // Asks for no more than there is: the buffer is still active, so a longer read would
            // wait forever in this single thread.
            const auto n = std::min(samples.size(), expected.size());
            ASSERT_EQ(buffer->read(samples.data(), static_cast<unsigned>(n)), n);
            ASSERT_TRUE(std::equal(samples.begin(),
                                   samples.begin() + static_cast<std::ptrdiff_t>(n),
                                   expected.begin()));
            expected.erase(expected.begin(), expected.begin() + static_cast<std::ptrdiff_t>(n));
        }
        ASSERT_EQ(buffer->available(), expected.size());
        // The new size may be smaller than what the buffer holds. The samples must survive that,
        // as the following reads check.
        if (random() % 50 == 0) buffer->setBufferSize(static_cast<unsigned>(random() % 3000));
    }
}

TEST(SampleStreamBuffer, endsWithWhatIsLeft) {
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 0);
    const std::vector<short> samples = count(3000);
    EXPECT_EQ(buffer->writeNonBlocking(samples.data(), 3000), 2048u);
    buffer->setBufferSize(10);
    // The 2048 samples stay although the size is now 10, so there is no room rather than a
    // negative amount.
    EXPECT_EQ(buffer->availableSpace(), 0u);
    buffer->deactivate();
    EXPECT_FALSE(buffer->isActive());
    EXPECT_THROW(buffer->writeBlocking(samples.data(), 0), Exception);
    std::vector<short> read(5000);
    EXPECT_EQ(buffer->skipFrames(48), 48u);
    // Of 2048 samples 48 were skipped. Since the buffer is deactivated, the read returns the 2000
    // that are left instead of waiting for 5000.
    EXPECT_EQ(buffer->read(read.data(), 5000), 2000u);
    EXPECT_EQ(read[0], 48);
    EXPECT_EQ(buffer->read(read.data(), 1), 0u);
    // Deactivating stops writeBlocking, even for no samples, but not writeResizing. Closing stops
    // this too, and drops the 3000 samples just written.
    buffer->writeResizing(samples.data(), 3000);
    EXPECT_EQ(buffer->availableSpace(), 1500u);
    buffer->close();
    EXPECT_EQ(buffer->read(read.data(), 1), 0u);
    EXPECT_THROW(buffer->writeNonBlocking(samples.data(), 1), Exception);
    EXPECT_THROW(buffer->writeResizing(samples.data(), 1), Exception);
}

TEST(SampleStreamBuffer, connectsTwoThreads) {
    const Ref<SampleStreamBuffer> buffer = new SampleStreamBuffer(16000, 0);
    buffer->setBufferSize(100);
    const std::vector<short> samples = count(30000);
    std::thread writer([&] {
        // One block of 75 fits into the size of 100 but two don't, so the writer depends on the
        // reader all the time.
        for (unsigned i = 0; i < 30000; i += 75) buffer->writeBlocking(samples.data() + i, 75);
        // Waits, since the buffer has less room than that.
        buffer->writeBlocking(samples.data(), 1000);
        buffer->deactivate();
    });
    std::vector<short> read(40000);
    // Only deactivate ends this read, after 30000 and 1000 samples. The comparison below covers
    // the first 30000.
    EXPECT_EQ(buffer->read(read.data(), 40000), 31000u);
    EXPECT_TRUE(std::equal(samples.begin(), samples.end(), read.begin()));
    writer.join();

    // Closing wakes a reader and a writer.
    const Ref<SampleStreamBuffer> full = new SampleStreamBuffer(16000, 0);
    const Ref<SampleStreamBuffer> empty = new SampleStreamBuffer(16000, 0);
    full->writeNonBlocking(samples.data(), 2048);
    std::thread waitingWriter(
        [&] { EXPECT_THROW(full->writeBlocking(samples.data(), 1), Exception); });
    std::thread waitingReader([&] {
        short x;
        EXPECT_EQ(empty->read(&x, 1), 0u);
    });
    // Closing may come before the threads begin to wait or after. Both calls must end the same way
    // in either case.
    full->close();
    empty->close();
    waitingWriter.join();
    waitingReader.join();
}

}  // namespace
}  // namespace QEL
