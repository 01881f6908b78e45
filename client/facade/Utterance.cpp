#include "client/facade/Utterance.h"

#include <algorithm>

#include "audio/SampleStreamTools.h"
#include "base/Exception.h"

namespace ORV {

using namespace QEL;

Utterance::Utterance(Kind kind, int samplesPerSec, int startTime, bool isKept,
                     const std::string& datName, const std::string& atDatName)
    : rate(static_cast<unsigned>(samplesPerSec)),
      startTime(startTime),
      isKept(isKept),
      kind_(kind) {
    if (kind == Kind::Samples) {
        samples = new SampleStreamBufferEx(rate, startTime, 5 * rate, datName, atDatName);
        return;
    }
    const bool isCompressed = kind == Kind::CompressedFrames;
    frames = new DsrStreamBufferEx(rate, 100, startTime, isCompressed, isCompressed ? 4000 : 24000,
                                   datName, atDatName);
}

void Utterance::addSamples(const short* data, unsigned int count) {
    if (isKept) samples->write(data, count);
    sampleCount_ += count;
}

void Utterance::addFrames(const char* data, unsigned int byteCount) {
    if (isKept) frames->write(data, byteCount);
    frameBytes_ += byteCount;
    const long long frameN = kind_ == Kind::Frames ? frameBytes_ / kPlainFrameBytes
                                                   : std::max(frameBytes_ - 40, 0LL) / 8;
    sampleCount_ = static_cast<unsigned>((rate * frameN + 99) / 100);
}

void Utterance::consume() const {
    while (stream()->skipFrames(samples ? rate : 1) > 0) {
    }
}

UtteranceAudio::UtteranceAudio(const std::shared_ptr<Utterance>& utterance, int rate)
    : utterance_(utterance), rate_(rate) {
    if (utterance->samples) {
        readFrom(utterance->samples.get());
        return;
    }
    if (static_cast<int>(utterance->rate) != rate) {
        QEL_THROW(IllegalArgumentException,
                  "sampling rate of DSR stream does not match with recognizer");
    }
    frames = DsrStreamLogger::construct(utterance->frames.get());
}

UtteranceAudio::UtteranceAudio(const UtteranceAudio& read, int rate)
    : utterance_(read.utterance_), rate_(rate) {
    readFrom(read.samples->extractSamplesAfter(0).get());
}

void UtteranceAudio::readFrom(ISampleStream* source) {
    const bool resamples = rate_ > 0 && static_cast<unsigned>(rate_) != source->getFrameRate();
    samples = SampleStreamLogger::construct(
        resamples ? SampleStreamTools::resample(source, rate_).get() : source);
}

int UtteranceAudio::length() const {
    return static_cast<int>(samples ? samples->getCurrentEndTime()
                                    : utterance_->frames->getCurrentEndTime());
}

long long UtteranceAudio::completeLength() const {
    if (samples) {
        if (samples->isActive()) return 0;
        return (1000LL * samples->getCurrentEndTimeInSamples() + 1000LL * samples->available()) /
               std::max(rate_, 1);
    }
    const DsrStreamBufferEx& buffer = *utterance_->frames;
    if (buffer.isActive()) return 0;
    return (1000LL * buffer.getCurrentEndTimeInSamples() + 1000LL * buffer.available()) / 100;
}

void UtteranceAudio::consume() const {
    const unsigned int second = samples ? static_cast<unsigned>(std::max(rate_, 1000)) : 1;
    while (stream()->skipFrames(second) > 0) {
    }
}

}  // namespace ORV
