#include "client/runtime/OrvTools.h"

#include <dlfcn.h>
#include <iconv.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include <memory>
#include <mutex>
#include <string>

#include "audio/G711.h"

namespace ORV {

void OrvTools::changeEndian(char* data, int byteCount, int width) {
    if (width < 1) return;
    for (; byteCount >= width; byteCount -= width, data += width) std::reverse(data, data + width);
}

unsigned char OrvTools::linear2ulaw(short sample) { return QEL::linear2ulaw(sample); }
short OrvTools::ulaw2linear(unsigned char code) { return QEL::ulaw2linear(code); }
unsigned char OrvTools::linear2alaw(short sample) { return QEL::linear2alaw(sample); }
short OrvTools::alaw2linear(unsigned char code) { return QEL::alaw2linear(code); }

unsigned int OrvTools::getCurrentTime() {
    timeval now{};
    gettimeofday(&now, nullptr);
    return static_cast<std::uint32_t>(now.tv_sec) * 1000u +
           static_cast<std::uint32_t>(now.tv_usec) / 1000u;
}

// Character sets

namespace {

std::size_t lengthOf(const char* text) { return std::strlen(text); }
std::size_t lengthOf(const wchar_t* text) { return std::wcslen(text); }

/// Whatever happens, the output ends in a NUL.
template <class From, class To>
bool convert(const char* fromName, const From* text, int length, const char* toName, To* out,
             std::size_t size) {
    if (!text || length < 0 || !out || size == 0) return false;
    const iconv_t converter = iconv_open(toName, fromName);
    if (converter == reinterpret_cast<iconv_t>(-1)) return false;

    auto* in = reinterpret_cast<char*>(const_cast<From*>(text));
    std::size_t inBytes =
        (length ? static_cast<std::size_t>(length) : lengthOf(text)) * sizeof(From);
    char* end = reinterpret_cast<char*>(out);
    std::size_t outBytes = (size - 1) * sizeof(To);
    const bool done =
        iconv(converter, &in, &inBytes, &end, &outBytes) != static_cast<std::size_t>(-1);
    iconv_close(converter);

    To* const last = out + (end - reinterpret_cast<char*>(out)) / static_cast<int>(sizeof(To));
    *last = 0;
    if (sizeof(To) > 1 && static_cast<std::uint32_t>(*out) == 0xFEFF)
        std::copy(out + 1, last + 1, out);
    return done;
}

/// An array for a text of so many units, with `perUnit` units of output for each and `more` at the
/// end.
template <class To, class From>
To* convertNew(const char* fromName, const From* text, int length, const char* toName,
               std::size_t perUnit, std::size_t more) {
    if (!text || length < 0) return nullptr;
    const std::size_t n = length ? static_cast<std::size_t>(length) : lengthOf(text);
    if (n > (INT_MAX / sizeof(To) - more) / perUnit) return nullptr;
    const std::size_t size = n * perUnit + more;
    std::unique_ptr<To[]> out(new To[size]);
    if (!convert(fromName, text, length, toName, out.get(), size)) return nullptr;
    return out.release();
}

constexpr char kWide[] = "UTF-32";
constexpr char kSjis[] = "CP932";
constexpr char kUtf8[] = "UTF-8";

std::size_t room(int size) { return static_cast<std::size_t>(std::max(size, 0)); }

}  // namespace

bool OrvTools::Unicode2SJIS(const wchar_t* text, int length, char* out, int size) {
    return convert(kWide, text, length, kSjis, out, room(size));
}
char* OrvTools::Unicode2SJISWithMemoryAlloc(const wchar_t* text, int length) {
    return convertNew<char>(kWide, text, length, kSjis, 2, 1);
}
bool OrvTools::SJIS2Unicode(const char* text, int length, wchar_t* out, int size) {
    return convert(kSjis, text, length, kWide, out, room(size));
}
wchar_t* OrvTools::SJIS2UnicodeWithMemoryAlloc(const char* text, int length) {
    return convertNew<wchar_t>(kSjis, text, length, kWide, 1, 2);
}
bool OrvTools::Unicode2UTF8(const wchar_t* text, int length, char* out, int size) {
    return convert(kWide, text, length, kUtf8, out, room(size));
}
char* OrvTools::Unicode2UTF8WithMemoryAlloc(const wchar_t* text, int length) {
    return convertNew<char>(kWide, text, length, kUtf8, 4, 1);
}
bool OrvTools::UTF82Unicode(const char* text, int length, wchar_t* out, int size) {
    return convert(kUtf8, text, length, kWide, out, room(size));
}
wchar_t* OrvTools::UTF82UnicodeWithMemoryAlloc(const char* text, int length) {
    return convertNew<wchar_t>(kUtf8, text, length, kWide, 1, 2);
}
bool OrvTools::SJIS2UTF8(const char* text, int length, char* out, int size) {
    return convert(kSjis, text, length, kUtf8, out, room(size));
}
char* OrvTools::SJIS2UTF8WithMemoryAlloc(const char* text, int length) {
    return convertNew<char>(kSjis, text, length, kUtf8, 3, 1);
}
bool OrvTools::UTF82SJIS(const char* text, int length, char* out, int size) {
    return convert(kUtf8, text, length, kSjis, out, room(size));
}
char* OrvTools::UTF82SJISWithMemoryAlloc(const char* text, int length) {
    return convertNew<char>(kUtf8, text, length, kSjis, 1, 1);
}

// The host

namespace {

/// The hardware address of a network interface as "00-11-22-33-44-55", or "".
std::string hardwareAddress(int socket, const char* interface) {
    ifreq request{};
    std::snprintf(request.ifr_name, sizeof request.ifr_name, "%s", interface);
    if (ioctl(socket, SIOCGIFHWADDR, &request) < 0) return "";
    unsigned char a[6];
    std::memcpy(a, request.ifr_hwaddr.sa_data, sizeof a);
    if (std::all_of(a, a + 6, [](unsigned char b) { return b == 0; })) return "";
    char text[18];
    std::snprintf(text, sizeof text, "%02X-%02X-%02X-%02X-%02X-%02X", a[0], a[1], a[2], a[3], a[4],
                  a[5]);
    return text;
}

bool isUpWithAddress(int socket, const ifreq& entry) {
    if (entry.ifr_addr.sa_family != AF_INET) return false;
    sockaddr_in address;
    std::memcpy(&address, &entry.ifr_addr, sizeof address);
    if (address.sin_addr.s_addr == INADDR_ANY) return false;
    ifreq request = entry;
    return ioctl(socket, SIOCGIFFLAGS, &request) >= 0 && (request.ifr_flags & IFF_UP);
}

std::string hardwareAddresses(int maximum) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return "";
    std::string text = hardwareAddress(socket, "eth0");
    int count = text.empty() ? 0 : 1;

    ifreq entries[20] = {};
    ifconf list{};
    list.ifc_len = sizeof entries;
    list.ifc_req = entries;
    if ((count == 0 || count != maximum) && ioctl(socket, SIOCGIFCONF, &list) >= 0) {
        const int n = list.ifc_len / static_cast<int>(sizeof(ifreq));
        for (int i = 0; i < n; ++i) {
            if (!isUpWithAddress(socket, entries[i])) continue;
            if (std::strcmp(entries[i].ifr_name, "eth0") == 0) continue;
            const std::string address = hardwareAddress(socket, entries[i].ifr_name);
            if (address.empty()) continue;
            if (!text.empty()) text += '+';
            text += address;
            if (++count == maximum) break;
        }
    }
    ::close(socket);
    return text;
}

}  // namespace

const char* OrvTools::getMACAddress(int maximum) {
    static std::mutex mutex;
    static char buffer[1024];
    const std::lock_guard lock(mutex);
    if (!buffer[0]) {
        const std::string text = hardwareAddresses(maximum);
        std::snprintf(buffer, sizeof buffer, "%s", text.c_str());
    }
    return buffer;
}

const char* OrvTools::getComputerName() {
    static std::mutex mutex;
    static char buffer[63];
    char name[256] = "";
    if (gethostname(name, sizeof name - 1) != 0) name[0] = 0;
    name[std::min<std::size_t>(std::strcspn(name, "\r\n"), 30)] = 0;
    const std::lock_guard lock(mutex);
    // Not written when it is the same, since other threads may be reading it.
    if (std::strcmp(buffer, name) != 0) std::strcpy(buffer, name);
    return buffer;
}

void* OrvTools::loadLibrary(const char* name) { return dlopen(name, RTLD_LAZY | RTLD_NODELETE); }
void* OrvTools::getProcAddress(void* library, const char* symbol) { return dlsym(library, symbol); }
bool OrvTools::freeLibrary(void* library) { return library && dlclose(library) == 0; }

// Base64

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int valueOf(char c) {
    if (c >= 'A' && c <= 'Z') return c - 'A';
    if (c >= 'a' && c <= 'z') return c - 'a' + 26;
    if (c >= '0' && c <= '9') return c - '0' + 52;
    return c == '+' ? 62 : c == '/' ? 63 : -1;
}

}  // namespace

int OrvTools::encodeBase64GetRequiredLength(int byteCount) {
    const std::int64_t length = (std::int64_t{byteCount} - 1) / 3 * 4 + 5;
    return static_cast<int>(std::min<std::int64_t>(length, INT_MAX));
}

bool OrvTools::encodeBase64(const unsigned char* data, int byteCount, char* out, int* size) {
    const int required = encodeBase64GetRequiredLength(byteCount);
    if (!data || byteCount <= 0 || !out || !size || *size < required || required == INT_MAX) {
        if (size) *size = required;
        return false;
    }
    for (int i = 0; i < byteCount; i += 3) {
        const int rest = byteCount - i;
        const unsigned group =
            data[i] << 16 | (rest > 1 ? data[i + 1] << 8 : 0) | (rest > 2 ? data[i + 2] : 0);
        *out++ = kAlphabet[group >> 18];
        *out++ = kAlphabet[group >> 12 & 63];
        *out++ = rest > 1 ? kAlphabet[group >> 6 & 63] : '=';
        *out++ = rest > 2 ? kAlphabet[group & 63] : '=';
    }
    *out = 0;
    *size = required;
    return true;
}

int OrvTools::decodeBase64GetRequiredLength(const char* text, int length) {
    if (!text || length <= 0 || length % 4 != 0) return 0;
    return length / 4 * 3 - (text[length - 1] == '=') - (text[length - 2] == '=');
}

bool OrvTools::decodeBase64(const char* text, int length, unsigned char* out, int* size) {
    int required = decodeBase64GetRequiredLength(text, length);
    if (text && length > 0 && length % 4 != 0) required = length / 4 * 3 + length % 4 * 3 / 4;
    if (!text || length <= 0 || !out || !size || *size < required) {
        if (size) *size = required;
        return false;
    }
    int written = 0;
    unsigned group = 0;
    for (int i = 0; i < length; ++i) {
        const int value = valueOf(text[i]);
        if (value < 0) break;
        group = group << 6 | static_cast<unsigned>(value);
        // The first character of a group completes no byte, each other one does.
        const int unused = 6 - i % 4 * 2;
        if (unused < 6) out[written++] = static_cast<unsigned char>(group >> unused);
    }
    *size = written;
    return true;
}

}  // namespace ORV
