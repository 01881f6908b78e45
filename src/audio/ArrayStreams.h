#pragma once

#include <vector>

#include "base/IInputStream.h"
#include "base/IOutputStream.h"

namespace QEL {

/// Reads bytes that somebody else owns.
class ArrayInputStream : public IInputStream {
public:
    explicit ArrayInputStream(const std::vector<char>& bytes) : bytes_(bytes) {}

    using IInputStream::read;
    int read(char* buffer, int n) override;
    int skip(int n) override;
    int available() const override;
    bool isActive() const override { return isOpen_; }
    void close() override { isOpen_ = false; }

private:
    const std::vector<char>& bytes_;
    int position_ = 0;
    bool isOpen_ = true;
};

/// Writes into an array that somebody else owns. Replaces the bytes that are there, then appends.
class ArrayOutputStream : public IOutputStream {
public:
    explicit ArrayOutputStream(std::vector<char>& bytes) : bytes_(bytes) {}

    using IOutputStream::write;
    void write(const char* data, unsigned int n) override;
    void flush() override {}
    void close() override { isOpen_ = false; }

    unsigned int tellp() const { return position_; }
    int seekp(unsigned int position) {
        position_ = position;
        return 0;
    }

private:
    std::vector<char>& bytes_;
    unsigned int position_ = 0;
    bool isOpen_ = true;
};

}  // namespace QEL
