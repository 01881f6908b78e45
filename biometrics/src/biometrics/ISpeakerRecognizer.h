#pragma once

#include "audio/IAudioStream.h"
#include "recognition/IResourceManager.h"
#include "recognition/IUserProfile.h"

namespace QEL {

/// Tells kinds of speakers apart, such as women and men.
class ISpeakerClassifier : public IInstallable {
    QEL_OBJECT("com/trevix/biometrics/ISpeakerClassifier", IInstallable)

public:
    virtual Array<String> getClasses() const = 0;
    /// How much of the profile's speech belongs to the class.
    virtual float getClassScore(IUserProfile* profile, const String& className) = 0;
    /// The same for the speech of the running enrollment or test.
    virtual float getClassScore(const String& className) = 0;
};

/// Learns voices and recognizes them. Lengths are milliseconds of speech without silence.
///
///     recognizer->startEnrollment(profile, 0);
///     recognizer->setAudioSource(stream);
///     while (recognizer->accumulateAudio("", 50000) != 0) {}
///     recognizer->setAudioSource(nullptr);
///     save(recognizer->stopEnrollment());
class ISpeakerRecognizer : public ISpeakerClassifier {
    QEL_OBJECT("com/trevix/biometrics/ISpeakerRecognizer", ISpeakerClassifier)

public:
    virtual const String& getName() const = 0;

    /// Mode 1 continues the voice that the profile holds, any other mode begins afresh.
    virtual void startEnrollment(IUserProfile* profile, int mode) = 0;
    /// Enrolls a new profile with this name.
    virtual void startEnrollment(const String& key) = 0;
    virtual bool isEnrolling() const = 0;
    virtual float getEnrollmentLength() = 0;
    /// The profile with the voice in it, which the caller saves; null when nobody is enrolled. Ends
    /// the enrollment also when it throws because there was no speech.
    virtual Ref<IUserProfile> stopEnrollment() = 0;
    virtual bool isEnrolled(IUserProfile* profile) = 0;

    /// Compares what is said from now on with the voices of these profiles. Results follow their
    /// order.
    virtual void startTest(const Array<Ref<IUserProfile>>& profiles) = 0;
    virtual bool isTesting() const = 0;
    virtual float getTestLength() const = 0;
    /// From 0 to 1, the same speaker.
    virtual Array<float> getTestResults() = 0;
    /// Distances: the lower the closer.
    virtual Array<float> getTestStatistics() = 0;
    virtual void stopTest() = 0;

    /// Null gives the stream back.
    virtual void setAudioSource(IAudioStream* stream) = 0;
    /// Takes up to so many milliseconds from the source, or all with a negative number. Returns how
    /// many there were. The name isn't used.
    virtual int accumulateAudio(const String& name, int ms) = 0;
    /// The sample rate that would be used for the stream, or 0.
    virtual int getSupportedFrameRate(const IAudioStream* stream) = 0;
    /// Offset and scale of the test results; what isn't given stays as it is.
    virtual void setNormalizationParameters(const Array<float>& parameters) = 0;

    /// Drops the enrollment and leaves the profile as it was. Not virtual: that would move the
    /// operations of derived classes, which hosts call by their places.
    void cancelEnrollment();
};

class ISpeakerIdentifier : public IInstallable {
    QEL_OBJECT("com/trevix/biometrics/ISpeakerIdentifier", IInstallable)
};

}  // namespace QEL
