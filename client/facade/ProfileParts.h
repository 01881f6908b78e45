#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "recognition/DbUserProfile.h"

namespace ORV {

/// Which parts of a speaker's profile have changed since it was read. Other recognizers, here or in
/// other processes, may have saved the rest since: one learns the voice, another one gets words.
class ProfileParts {
public:
    /// Notes what the profile holds.
    void note(QEL::DbUserProfile& profile) { noted_ = digestsOf(profile); }
    /// Counts the voice as changed here, whatever the profile holds.
    void claimVoice();
    /// Copies the parts from `stored` that haven't changed here.
    void takeUnchanged(QEL::DbUserProfile& profile, QEL::DbUserProfile& stored) const;

private:
    using Digests = std::map<std::string, std::uint64_t>;  ///< A digest for each part's name.

    static Digests digestsOf(QEL::DbUserProfile& profile);

    Digests noted_;
};

}  // namespace ORV
