#pragma once

#include "audio/IAudioStream.h"
#include "recognition/IResourceManager.h"
#include "recognition/IUserProfile.h"

namespace QEL {

/// Recognises classes of speakers, such as women and men.
class ISpeakerClassifier : public IInstallable {
    QEL_OBJECT("com/trevix/biometrics/ISpeakerClassifier", IInstallable)

public:
    virtual Array<String> getClasses() const = 0;
    /// How much of the speech in the profile's voice print belongs to the class.
    virtual float getClassScore(IUserProfile* profile, const String& className) = 0;
    /// How much of the speech belongs to the class that was heard in the present enrollment or
    /// test.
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

    /// Begins to learn the speaker's voice. With mode 1, adds to the voice that the profile
    /// contains; with any other mode, begins anew.
    virtual void startEnrollment(IUserProfile* profile, int mode) = 0;
    /// Does the same with a new profile that gets this name.
    virtual void startEnrollment(const String& key) = 0;
    virtual bool isEnrolling() const = 0;
    virtual float getEnrollmentLength() = 0;
    /// Ends the enrollment and returns the profile, which now contains the voice. The caller saves
    /// it. Returns null when there is no enrollment. Throws when there was no speech; the
    /// enrollment ends then, too.
    virtual Ref<IUserProfile> stopEnrollment() = 0;
    virtual bool isEnrolled(IUserProfile* profile) = 0;

    /// Compares the speech that follows with the voices of these profiles. Results are in the order
    /// of the profiles.
    virtual void startTest(const Array<Ref<IUserProfile>>& profiles) = 0;
    virtual bool isTesting() const = 0;
    virtual float getTestLength() const = 0;
    /// Values from 0 to 1, where 1 means the same speaker.
    virtual Array<float> getTestResults() = 0;
    /// Distances between the voices: the lower, the more similar.
    virtual Array<float> getTestStatistics() = 0;
    virtual void stopTest() = 0;

    /// Sets the source of audio. Null releases the present one.
    virtual void setAudioSource(IAudioStream* stream) = 0;
    /// Takes up to `ms` milliseconds of audio from the source, or all if `ms` is negative. Returns
    /// how many milliseconds there were. `name` has no effect.
    virtual int accumulateAudio(const String& name, int ms) = 0;
    /// The sample rate that would be used for this stream, or 0 if it isn't supported.
    virtual int getSupportedFrameRate(const IAudioStream* stream) = 0;
    /// Sets the offset and the scale of test results. Missing values stay as they are.
    virtual void setNormalizationParameters(const Array<float>& parameters) = 0;

    /// Ends the enrollment without changing the profile. It isn't virtual, since hosts call the
    /// operations of derived classes by their places in the table of functions, which must stay the
    /// same.
    void cancelEnrollment();
};

class ISpeakerIdentifier : public IInstallable {
    QEL_OBJECT("com/trevix/biometrics/ISpeakerIdentifier", IInstallable)
};

}  // namespace QEL
