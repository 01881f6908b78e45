#pragma once

#include <atomic>
#include <string>

#include "client/facade/MessageLog.h"
#include "client/facade/ProfileTarget.h"
#include "recognition/IUserProfile.h"

namespace ORV {

class UnknownSounds;

/// The words that hosts add for a speaker, and the text that surrounds a dictation.
///
/// Words are entries separated by '|', with fields separated by blanks: written form, spoken form,
/// class with an optional ":probability", sounds (in double quotes when there are several), cost,
/// and the class as the recognizer names it. "form  (disable)" stands for a word that is switched
/// off.
///
/// Guarded by its owner's mutex, but for `getKeepAttribute`. Results are 1 for success and 0 for
/// failure.
class ProfileWords {
public:
    using Target = ProfileTarget;

    explicit ProfileWords(const MessageLog& log) : log_(log) {}

    /// Whether the host sees a word's class within its written form.
    bool getKeepAttribute() const { return keepAttribute_; }
    void setKeepAttribute(bool keep) { keepAttribute_ = keep; }

    /// Notes the words that `setProfileWords_` is to apply.
    void requestWords(const QEL::String& words);
    const QEL::String& getRequestedWords() const { return requestedWords_; }
    bool areApplied() const { return requestedWords_ == appliedWords_; }
    /// The words as the host has set them, or else as the profile has them. Valid until the next
    /// call.
    const char* getProfileWords();
    /// Puts the words into the recognizer's profile and its dictation, in place of the former ones.
    /// `name` is the profile's, for messages.
    int setProfileWords_(const QEL::String& words, const Target& target, const QEL::String& name);
    /// Takes over the words of the profile, or with null those of the recognizer's profile. Without
    /// dictation, grammars then also hear words that were set for one.
    int getProfileWords_(const Target& target, const QEL::String& name,
                         QEL::IUserProfile* profile = nullptr);

    /// Notes the text around the next dictation: "left|words
    ///
    /// right|words".
    void requestTextualContext(const char* text);
    const char* getTextualContext();
    /// Gives the dictation the text for the utterance that begins.
    int setTextualContext_(const Target& target);

    /// Forgets what was applied to a recognizer that is gone.
    void forgetApplied();

private:
    struct Entry;

    QEL::String shownForm(const QEL::String& written) const;
    QEL::String classOf(const QEL::String& written, const Target& target) const;
    void addEntry(const QEL::String& entry, const Target& target, QEL::IUserProfile& profile,
                  QEL::IDictionary* checking, UnknownSounds& unknownSounds) const;
    void disable(const QEL::String& form, const Target& target) const;
    QEL::Array<QEL::String> contextWords(const QEL::String& part, const Target& target) const;

    const MessageLog& log_;
    std::atomic<bool> keepAttribute_{false};
    QEL::String requestedWords_{""};
    QEL::String appliedWords_{""};
    /// Whether the recognizer stores written forms as the one did for which the words were set.
    /// With and without dictation the forms differ, and a dictation doesn't know words in the other
    /// form. When they are set again, it does.
    bool areOfThisKind_ = true;
    QEL::String requestedContext_{""};
    QEL::String appliedContext_{""};
    bool isContextSet_ = false;  ///< Whether the host has set a context since the last utterance.
    std::string wordsAnswer_, contextAnswer_;
};

}  // namespace ORV
