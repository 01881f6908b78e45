#pragma once

#include "base/String.h"

namespace QEL {

/// The encodings of raw audio.
class AudioFormat {
public:
    enum Encoding {
        ALAW = 0,
        ULAW = 1,
        LIN = 2,
        LSB = 3,
        MSB = 4,
        ATM = 5,
        FEATUREFRAME = 6,
        NIST = 7,
        WAV = 8,
        UNKNOWN = 9
    };

    static Encoding getFormatId(const String& name);
    static const char* getFormatName(Encoding encoding);
    static int getBytesPerSample(Encoding encoding);
    static int getBytesPerSample(const String& name) {
        return getBytesPerSample(getFormatId(name));
    }
    /// How many bytes a sample has. 0 for formats that aren't samples without a header.
    static int tryGetBytesPerSample(Encoding encoding);
    static Encoding getNativeEncoding() { return LSB; }
    static const String& getNativeEncodingName();
};

}  // namespace QEL
