#include "audio/AudioFormat.h"

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr const char* kNames[] = {"alaw", "ulaw",         "lin",  "lsb", "msb",
                                  "atm",  "featureframe", "nist", "wav"};

}  // namespace

AudioFormat::Encoding AudioFormat::getFormatId(const String& name) {
    for (int i = 0; i < UNKNOWN; ++i) {
        if (name == kNames[i]) return static_cast<Encoding>(i);
    }
    return UNKNOWN;
}

const char* AudioFormat::getFormatName(Encoding encoding) {
    if (encoding < ALAW || encoding >= UNKNOWN) {
        QEL_THROW(IllegalArgumentException, "Unknown format");
    }
    return kNames[encoding];
}

int AudioFormat::getBytesPerSample(Encoding encoding) {
    switch (encoding) {
        case ALAW:
        case ULAW:
        case LIN:
            return 1;
        case LSB:
        case MSB:
        case ATM:
        case NIST:
        case WAV:
            return 2;
        case FEATUREFRAME:
            QEL_THROW(IllegalArgumentException, "Byte rate depends on feature frame dimension");
        default:
            QEL_THROW(IllegalArgumentException, "Unknown format");
    }
}

int AudioFormat::tryGetBytesPerSample(Encoding encoding) {
    return encoding < ALAW || encoding > ATM ? 0 : encoding <= LIN ? 1 : 2;
}

const String& AudioFormat::getNativeEncodingName() {
    static const String& name = *new String(kNames[LSB]);
    return name;
}

}  // namespace QEL
