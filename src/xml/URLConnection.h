#pragma once

#include "base/IInputStream.h"
#include "base/Ref.h"
#include "base/String.h"
#include "xml/URL.h"

namespace QEL {

/// Reads the resource of a URL.
class URLConnection : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/xml/URLConnection", RefObject)

public:
    explicit URLConnection(URL* url) : url_(url) {}

    virtual void connect() = 0;
    virtual bool isConnected() const = 0;
    /// Not available: always throws, as do the three functions for dates below.
    virtual long long getHeaderFieldDate(const String& name, long long defaultValue);
    /// The field as a number. The default when it is missing or isn't an integer.
    virtual int getHeaderFieldInt(String name, int defaultValue);
    virtual int getContentLength();
    /// Null when there is no such field.
    virtual String getHeaderField(const String& name) = 0;
    virtual String getContentEncoding();
    virtual String getContentType();
    virtual long long getExpiration();
    virtual long long getDate();
    virtual long long getLastModified();
    /// Connects if that wasn't done yet.
    virtual Ref<IInputStream> getInputStream();

protected:
    const Ref<URL> url_;
};

}  // namespace QEL
