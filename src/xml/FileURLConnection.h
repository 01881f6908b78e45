#pragma once

#include "base/FileInputStream.h"
#include "xml/URLConnection.h"

namespace QEL {

/// Reads a file of this machine.
class FileURLConnection : public URLConnection {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/FileURLConnection", URLConnection)

public:
    using URLConnection::URLConnection;

    /// Opens the file, again if it is open already.
    void connect() override;
    bool isConnected() const override { return stream_ != nullptr; }
    /// Files have no header.
    String getHeaderField(const String&) override { return {}; }
    /// Returns the same stream each time.
    Ref<IInputStream> getInputStream() override;

private:
    Ref<FileInputStream> stream_;
};

}  // namespace QEL
