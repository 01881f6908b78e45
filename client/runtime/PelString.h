#pragma once

namespace ORV {

/// A text in a buffer that grows.
class PelString {
public:
    PelString() = default;
    PelString(const PelString&) = delete;
    PelString& operator=(const PelString&) = delete;
    ~PelString();

    /// Never null.
    const char* c_str() const { return buffer_ ? buffer_ : ""; }
    int capacity() const { return capacity_; }

    /// Like `printf`. The text is empty when it can't be formed.
    PelString& Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    /// Gives the buffer exactly this size. False leaves the text empty.
    bool Realloc(int size);

private:
    char* buffer_ = nullptr;
    int capacity_ = 0;
};

}  // namespace ORV
