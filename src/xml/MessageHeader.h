#pragma once

#include "base/Array.h"
#include "base/IInputStream.h"
#include "base/RefObject.h"
#include "base/String.h"

namespace QEL {

/// The head of an HTTP request or answer: a status line, and fields in their order. Names are
/// compared exactly. When a name occurs several times, the last field counts.
class MessageHeader : public RefObject {
public:
    const String& getStatus() const { return status_; }
    void setStatus(const String& status) { status_ = status; }

    int getCount() const { return static_cast<int>(keys_.size()); }
    // The name of field i, or null.
    String getKey(int i) const;
    String getValue(int i) const;
    String findValue(String key) const;

    void add(String key, String value);
    /// Sets the value of the last field with this name. Adds a field when there is none.
    void set(String key, String value);
    void setIfNotSet(String key, String value);
    /// Replaces field i. Adds a field when i is beyond the last.
    void set(int i, String key, String value);

    /// Reads up to the empty line that ends a head, and not a byte more.
    void parseHeader(IInputStream* in);

private:
    bool has(int i) const { return i >= 0 && i < getCount(); }
    int find(const String& key) const;

    String status_;
    Array<String> keys_;
    Array<String> values_;
};

}  // namespace QEL
