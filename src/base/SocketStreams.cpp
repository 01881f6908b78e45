#include "base/SocketStreams.h"

#include <algorithm>
#include <cstring>

#include "base/Exception.h"
#include "base/os/linux/Thread.h"

namespace QEL {

int SocketInputStream::read(char* buffer, int n) {
    int done = 0;
    while (done < n) {
        const int count = std::min(n - done, left());
        if (count > 0) {
            std::memcpy(buffer + done, received_.data() + position_,
                        static_cast<std::size_t>(count));
            position_ += static_cast<std::size_t>(count);
            done += count;
        } else if (!active_) {
            break;
        } else if (available() == 0 && active_) {
            Thread::sleep(50);
        }
    }
    return done;
}

int SocketInputStream::skip(int) { QEL_THROW(NotImplementedException, "SocketStream::skip"); }

int SocketInputStream::available() const {
    char bytes[16384];
    while (active_) {
        const int count = socket_->recv(bytes, sizeof bytes);
        if (count == 0) {
            active_ = !socket_->isClosed();
            break;
        }
        if (received_.size() + sizeof bytes > kMaxBytes) {
            QEL_THROW(IOException, "SocketStream: too much data");
        }
        received_.append(bytes, static_cast<std::size_t>(count));
    }
    return left();
}

}  // namespace QEL
