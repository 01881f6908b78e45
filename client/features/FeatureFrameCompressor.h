#pragma once

#include <vector>

namespace ORV {

/// Turns feature frames into the records that travel to the recognition server, and back. In mode 2
/// the first record of an utterance is the whole frame, and each later one says in a few bits how
/// far the frame has moved from what the receiver knows.
///
/// Records and decoded floats are most significant byte first.
class FeatureFrameCompressor {
public:
    FeatureFrameCompressor(int samplesPerSec, int dimension);
    virtual ~FeatureFrameCompressor() = default;

    /// Starts an utterance in both directions. Mode 0: plain floats; 1: the range of the frame in
    /// 256 steps; 2: see above.
    void initialize(bool withPitch, int mode);
    /// The size of a record for frames of 12 values.
    int getCompressedDataByteCountPerFrame() const;
    /// Returns the size of the record, 0 when the mode can't take the frame. A negative pitch means
    /// none.
    int compress(const float* frame, short pitch, char* out);
    /// Returns the size of the record that was read. The pitch is written as a float, too, when
    /// there is one.
    int decompress(const char* in, char* featuresOut, char* pitchOut);

    // How many bytes the latest `decompress` has written: of features, and of pitch.
    int getDecodedFeatureByteCount() const { return featureByteCount_; }
    int getDecodedPitchByteCount() const { return pitchByteCount_; }

private:
    int compressRange(const float* frame, unsigned char* out) const;
    int compressSteps(const float* frame, short pitch, unsigned char* out);
    int decompressRange(const unsigned char* in, unsigned char* out) const;
    int decompressSteps(const unsigned char* in, unsigned char* out);
    bool isModeUsable() const;

    int dimension_;
    bool withPitch_ = false;
    int mode_ = 0;
    int featureByteCount_ = 0;
    int pitchByteCount_ = 0;
    bool encoderStarted_ = false;
    std::vector<float> encoderPrediction_;
    bool decoderStarted_ = false;
    std::vector<float> decoderPrediction_;
    short decodedPitch_ = 0;
};

}  // namespace ORV
