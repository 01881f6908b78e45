#pragma once

#include "base/Array.h"
#include "base/IInputStream.h"
#include "base/RefObject.h"
#include "base/String.h"

namespace QEL {

/// The head of an HTTP request or response: a status line and fields in their order. Names match
/// exactly, and of several fields with one name the last counts.
class MessageHeader : public RefObject {
public:
    const String& getStatus() const { return status_; }
    void setStatus(const String& status) { status_ = status; }

    int getCount() const { return static_cast<int>(keys_.size()); }
    // Null when there is no such field.
    String getKey(int i) const;
    String getValue(int i) const;
    String findValue(String key) const;

    void add(String key, String value);
    /// Replaces the value of the last field with this name, or adds one.
    void set(String key, String value);
    void setIfNotSet(String key, String value);
    /// Replaces field i, or adds one when i is beyond the last.
    void set(int i, String key, String value);

    /// Reads up to the empty line that ends a head, and no byte more.
    void parseHeader(IInputStream* in);

private:
    bool has(int i) const { return i >= 0 && i < getCount(); }
    int find(const String& key) const;

    String status_;
    Array<String> keys_;
    Array<String> values_;
};

}  // namespace QEL
