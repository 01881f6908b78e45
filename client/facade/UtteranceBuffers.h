#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include "audio/SampleStreamBuffer.h"
#include "client/features/DsrStreamBuffer.h"

namespace ORV {

// Buffers for utterances on their way to the recognizer. They grow, so that the thread which
// delivers the audio never waits.

class SampleStreamBufferEx : public QEL::SampleStreamBuffer {
public:
    SampleStreamBufferEx(unsigned int rate, long long startTime, unsigned int capacity,
                         std::string datName, std::string atDatName)
        : SampleStreamBuffer(rate, startTime),
          datName(std::move(datName)),
          atDatName(std::move(atDatName)),
          capacity_(capacity) {
        setBufferSize(capacity);
    }

    void write(const short* samples, unsigned int count) {
        const unsigned int needed = available() + count;
        if (needed > capacity_) {
            // With steps of a fixed size, a long recording would be copied again and again.
            capacity_ = needed + std::max(5 * getFrameRate(), needed / 2);
            setBufferSize(capacity_);
        }
        writeBlocking(samples, count);
    }

    // The names of the text files beside the recording's log, as they were when the utterance
    // began.
    const std::string datName;
    const std::string atDatName;

private:
    unsigned int capacity_;
};

class DsrStreamBufferEx : public QEL::DsrStreamBuffer {
public:
    DsrStreamBufferEx(unsigned int rate, unsigned int frameRate, long long startTime,
                      bool compressed, unsigned int capacity, std::string datName,
                      std::string atDatName)
        : DsrStreamBuffer(rate, frameRate, startTime, compressed),
          rate(rate),
          datName(std::move(datName)),
          atDatName(std::move(atDatName)),
          headroom_(compressed ? 4000 : 24000) {
        setBufferSize(capacity);
    }

    void write(const char* bytes, unsigned int count) {
        const unsigned int needed = getByteCount() + count;
        if (needed > getBufferSize()) setBufferSize(needed + std::max(headroom_, needed / 2));
        writeBlocking(bytes, count);
    }
    void write(const float* values, unsigned int count) {
        write(reinterpret_cast<const char*>(values), 4 * count);
    }

    const unsigned int rate;  ///< The rate of the samples from which the frames were made.
    const std::string datName;
    const std::string atDatName;

private:
    unsigned int headroom_;
};

}  // namespace ORV
