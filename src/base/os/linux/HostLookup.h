#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace QEL {

/// Looks up the address of a host. When no name server answers, nothing can interrupt the system.
/// So a thread of its own asks, and callers leave it behind when they have waited long enough. The
/// next look-up of the same name takes it over.
class HostLookup {
public:
    /// Waits until the descriptor can be read from, and returns true then. May return earlier.
    using Wait = std::function<bool(int descriptor)>;

    /// The host's first IPv4 address, in network byte order. Nothing when the wait ended early.
    static std::optional<std::uint32_t> find(const std::string& host, const Wait& wait);
};

}  // namespace QEL
