#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace QEL {

/// Looks up the address of a host. Nothing can interrupt the system when no name server answers, so
/// a thread of its own does it, and is left behind by whoever has waited long enough. The next
/// look-up of that name takes it over.
class HostLookup {
public:
    /// Returns whether the descriptor has become readable. May return at any time.
    using Wait = std::function<bool(int descriptor)>;

    /// The first IPv4 address in network byte order. Nothing when the wait ended early.
    static std::optional<std::uint32_t> find(const std::string& host, const Wait& wait);
};

}  // namespace QEL
