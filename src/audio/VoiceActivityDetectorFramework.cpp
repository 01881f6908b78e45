/*
 * Cuts a source into segments of speech, as decided by a plug-in, and hands each out as a stream.
 * Asking for a segment or reading one makes the plug-in read the next chunk, and it answers by
 * emitting or discarding ranges of samples. Positions count samples from the start of the source
 * and become milliseconds only for callers. Emitted ranges wait in a queue, and only its first
 * entry is read. Samples are kept until they are both decided on and read.
 */
#include "audio/VoiceActivityDetectorFramework.h"

#include <algorithm>
#include <limits>

#include "base/Exception.h"
#include "base/ObjectOutputStream.h"

namespace QEL {

VoiceActivityDetectorFramework::~VoiceActivityDetectorFramework() = default;

// plug-in
void VoiceActivityDetectorFramework::write(ObjectOutputStream* out) const {
    // Only the plug-in is stored. The source and the segments found so far are not.
    out->writeReference(plugin_);
}

Ref<VoiceActivityDetectorFramework> VoiceActivityDetectorFramework::readAndConstruct(
    ObjectInputStream* in) {
    Ref<VoiceActivityDetectorSPI> plugin;
    readNonNull(in, plugin);
    return new VoiceActivityDetectorFramework(plugin.get());
}

// The source

void VoiceActivityDetectorFramework::setAudioSource(IAudioStream* source) {
    // Must come first, as it gives the unread rest back to the queue. With a null source that rest
    // becomes the next segment; with a new one it is cleared below.
    if (current_) current_->cutSegmentTail();
    if (!source) return;
    const Ref<ISampleStream> samples = checkedCast<ISampleStream>(source);
    source_ = nullptr;  // Stays null if the plug-in refuses the source.
    sampleRate_ = samples->getFrameRate();
    sourceStart_ = samples->getStartTime();
    samples_.clear();
    dropped_ = 0;
    historyStart_ = chunkStart_ = firstNotDiscarded_ = 0;
    segments_.clear();
    plugin_->beginSegmentation(*this);
    source_ = samples;
}

Ref<IAudioStream> VoiceActivityDetectorFramework::getAudioSource() const { return source_; }

long long VoiceActivityDetectorFramework::timeOf(unsigned long long sample) const {
    // Rounds down. At 16000 samples per second, sample 24000 is 1500 ms after the start of the
    // source.
    return sourceStart_ + static_cast<long long>(sample * 1000 / sampleRate_);
}

long long VoiceActivityDetectorFramework::getEndTimeOfFinalizedAudio() const {
    if (isFinished()) {
        QEL_THROW(IllegalArgumentException,
                  "VoiceActivityDetectorFramework::getEndTimeOfFinalizedAudio");
    }
    // Audio that was emitted but not yet read doesn't count as finalized, hence the smaller of the
    // two positions.
    unsigned long long time = firstNotDiscarded_;
    if (!segments_.empty()) time = std::min(time, segments_.front().readPtrTime);
    return timeOf(time);
}

// For the plug-in

void VoiceActivityDetectorFramework::readChunk(unsigned int n) {
    // What was the chunk until now becomes history. This has to happen before new samples are
    // added, since the end of the chunk is computed from their number.
    chunkStart_ = getChunkEndTime();
    // Grows with the samples that come, since a damaged setting may ask for hours at once.
    constexpr unsigned int kBlock = 1 << 16;
    while (source_ && n > 0) {
        const unsigned int wanted = std::min(n, kBlock);
        const std::size_t size = samples_.size();
        samples_.resize(size + wanted);
        const unsigned int count = source_->read(samples_.data() + size, wanted);
        samples_.resize(size + count);
        samplesRead_ += count;
        // A short read is taken as the end of the source. This also ends the loop, so the chunk
        // may be smaller than asked for.
        if (count < wanted) source_ = nullptr;
        n -= count;
    }
}

void VoiceActivityDetectorFramework::emitSamples(unsigned long long startTime,
                                                 unsigned long long endTime) {
    if (startTime > endTime) {
        throwException("VoiceActivityDetectorFramework::emitSamples startTime>endTime");
    }
    if (startTime < getHistoryStartTime()) {
        throwException("VoiceActivityDetectorFramework::emitSamples startTime<getHistoryStartTime");
    }
    if (endTime > getChunkEndTime()) {
        throwException("VoiceActivityDetectorFramework::emitSamples endTime>getChunkEndTime");
    }
    if (startTime == endTime) return;
    // A range that continues the last one makes it longer: 100 to 200 and then 200 to 300 give one
    // segment. This is also how a segment grows while it is being read.
    if (!segments_.empty() && segments_.back().endTime == startTime) {
        segments_.back().endTime = endTime;
    } else {
        segments_.push_back({startTime, endTime, startTime});
    }
    // Later ranges can't start before this, which keeps the queue sorted and free of overlaps.
    firstNotDiscarded_ = endTime;
}

void VoiceActivityDetectorFramework::discardSamplesBefore(unsigned long long endTime) {
    if (endTime > getChunkEndTime()) {
        throwException(
            "VoiceActivityDetectorFramework::discardSamplesBefore endTime>getChunkEndTime()");
    }
    // Moving this past the end of the first segment closes it, see `isOpen`.
    firstNotDiscarded_ = std::max(firstNotDiscarded_, endTime);
    // Samples that the reader still needs stay. With a segment from 100 to 200 that was read up to
    // 150, discarding before 300 closes the segment but only drops what lies before 150.
    if (!segments_.empty()) endTime = std::min(endTime, segments_.front().readPtrTime);
    dropSamplesBefore(endTime);
}

void VoiceActivityDetectorFramework::dropSamplesBefore(unsigned long long time) {
    if (time <= historyStart_) return;
    // Entry `dropped_` of the vector is the sample at `historyStart_`. Both must move by the same
    // amount.
    dropped_ += static_cast<std::size_t>(time - historyStart_);
    historyStart_ = time;
    // Keeps the chunk from starting before the samples that are left, as `getChunkBegin` subtracts
    // the two.
    chunkStart_ = std::max(chunkStart_, time);
    // Not done each time, so that each sample is only moved about once.
    if (dropped_ < 4096 || dropped_ * 2 < samples_.size()) return;
    samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(dropped_));
    dropped_ = 0;
}

void VoiceActivityDetectorFramework::triggerReadChunk() {
    QEL_ASSERT(source_);
    plugin_->continueSegmentation(*this);
    // The source ended during this chunk, so the plug-in gets its one chance to emit what it held
    // back. Nothing can be added to a segment after that.
    if (!source_) plugin_->finishSegmentation(*this);
    chunkStart_ = getChunkEndTime();
}

// Segments

Ref<ISampleStream> VoiceActivityDetectorFramework::getNextSegment() {
    return findSegment(std::numeric_limits<long long>::max());
}

Ref<ISampleStream> VoiceActivityDetectorFramework::getNextSegment(int maxMs) {
    // Turns the time into samples: 500 ms at 16000 per second are 8000. With 0 the search doesn't
    // start, and the result is null.
    return findSegment(
        saturate<int>(static_cast<float>(sampleRate_) * 0.001f * static_cast<float>(maxMs)));
}

Ref<ISampleStream> VoiceActivityDetectorFramework::findSegment(long long maxSamples) {
    // Saves the rest of the previous segment in its own stream, which may read far into the
    // source. The count starts after this, so those samples don't use up the limit.
    if (current_) current_->bufferSegmentTail();
    samplesRead_ = 0;
    // The limit is only checked between chunks and can be exceeded by part of one. The plug-in has
    // to read in `continueSegmentation`, or the count never grows. Null means that either the
    // limit was reached or everything is finished, which `isFinished` tells apart.
    while (!isFinished() && samplesRead_ < maxSamples) {
        if (const Ref<ISampleStream> segment = continueSearchForSegmentStart()) return segment;
    }
    return nullptr;
}

Ref<ISampleStream> VoiceActivityDetectorFramework::continueSearchForSegmentStart() {
    QEL_ASSERT(wasCurrentSegmentDrained());
    // A segment whose reader has taken all samples so far may still go on.
    const bool isEmpty =
        !segments_.empty() && segments_.front().startTime == segments_.front().endTime;
    // Nothing is left in this segment and nothing can follow, so no stream is made for it.
    if (isEmpty && !canGrow()) {
        segments_.pop_front();
        return nullptr;
    }
    if (isEmpty || segments_.empty()) {
        if (source_) triggerReadChunk();
        return nullptr;
    }
    // Makes the history begin at the segment, as `readSegment` expects.
    dropSamplesBefore(segments_.front().startTime);
    const Ref<SampleStreamFromVAD> stream =
        new SampleStreamFromVAD(this, timeOf(segments_.front().startTime));
    // A plain pointer is enough: the stream detaches itself in its destructor, and holds a
    // reference to the detector until then.
    current_ = stream.get();
    return stream;
}

/// Reads from the first segment. Returns fewer than n samples only at its end.
unsigned int VoiceActivityDetectorFramework::readSegment(short* buffer, unsigned int n) {
    unsigned int done = 0;
    for (;;) {
        QEL_ASSERT(!segments_.empty());
        SegmentBoundaries& segment = segments_.front();
        QEL_ASSERT(historyStart_ == segment.readPtrTime);
        const auto count = static_cast<unsigned>(
            std::min<unsigned long long>(n - done, segment.endTime - historyStart_));
        std::copy_n(samples_.data() + dropped_, count, buffer + done);
        done += count;
        segment.readPtrTime += count;
        dropSamplesBefore(segment.readPtrTime);
        // Checked before asking for more, so the source is read no further than this call needs.
        if (done == n) return done;
        // The segment is complete, and the short count tells the stream so. If 600 of 1000 samples
        // were there, it gets 600; an open segment would read another chunk and go on with the
        // missing 400.
        if (!canGrow()) {
            current_ = nullptr;
            segments_.pop_front();
            return done;
        }
        triggerReadChunk();
    }
}

/// The reader of a segment has gone before its end. The rest becomes the next segment.
void VoiceActivityDetectorFramework::detachStream() {
    current_ = nullptr;
    // If everything was read, the segment is now empty. It stays in the queue, because it may
    // still grow.
    if (!segments_.empty()) segments_.front().startTime = segments_.front().readPtrTime;
}

unsigned int SampleStreamFromVAD::available() const {
    return static_cast<unsigned>(tail_.size() - tailPosition_);
}

bool SampleStreamFromVAD::isActive() const {
    // While attached, the stream is active as long as its segment may get longer. Later it depends
    // on the saved samples.
    return detector_ ? detector_->isOpen() : available() > 0;
}

unsigned int SampleStreamFromVAD::read(short* buffer, unsigned int n) {
    if (detector_) {
        const unsigned int count = detector_->readSegment(buffer, n);
        // Fewer samples than wanted mean the end of the segment, and the detector has already
        // removed it from its queue. From now on, reads are served from the saved tail.
        if (count < n) detector_ = nullptr;
        return count;
    }
    n = std::min(n, available());
    std::copy_n(tail_.data() + tailPosition_, n, buffer);
    tailPosition_ += n;
    return n;
}

void SampleStreamFromVAD::bufferSegmentTail() {
    constexpr unsigned int kBlock = 1024;
    while (detector_) {
        const std::size_t size = tail_.size();
        tail_.resize(size + kBlock);
        // The samples come from the detector, since `detector_` is still set here. The last block
        // comes back short, which clears `detector_` and ends the loop.
        tail_.resize(size + read(tail_.data() + size, kBlock));
    }
}

void SampleStreamFromVAD::cutSegmentTail() {
    // Tells the detector before giving up the reference, which may be the last one. A second call
    // does nothing.
    if (detector_) detector_->detachStream();
    detector_ = nullptr;
}

}  // namespace QEL
