#pragma once

#include <cstdint>

#include "base/IInputStream.h"
#include "base/Ref.h"

namespace ORV {

/// Descrambles a grammar file that begins with "DRKQ1" and a seed. Passes others through.
class DRKQ1InputStream : public QEL::IInputStream {
public:
    explicit DRKQ1InputStream(QEL::IInputStream* source);
    static QEL::Ref<DRKQ1InputStream> construct(QEL::IInputStream* source);

    using IInputStream::read;
    int read(char* buffer, int count) override;
    int skip(int count) override;
    int available() const override { return source_->available() + held_ - delivered_; }
    bool isActive() const override { return source_->isActive(); }
    void close() override { source_->close(); }

private:
    static constexpr int kHeaderSize = 9;

    unsigned char nextKey();

    QEL::Ref<QEL::IInputStream> source_;
    bool isScrambled_ = false;
    std::uint32_t key_ = 0;
    char header_[kHeaderSize];
    int held_ = 0;       ///< How much of the header belongs to the text.
    int delivered_ = 0;  ///< How much of `held_` was delivered.
};

}  // namespace ORV
