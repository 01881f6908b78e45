#include "client/facade/AudioFile.h"

#include <ogg/ogg.h>
#include <speex/speex_header.h>
#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>
#include <utility>

#include "audio/G711.h"
#include "client/speex/SpeexEncoder.h"

namespace ORV {

namespace {

constexpr std::size_t kMaxProducerName = 62;
constexpr int kWavHeaderSize = 44;
constexpr int kSliceSize = 1024;

bool endsWith(std::string_view name, std::string_view ending) {
    return name.size() >= ending.size() && strncasecmp(name.data() + name.size() - ending.size(),
                                                       ending.data(), ending.size()) == 0;
}

void append(std::string& out, std::uint32_t value, int byteCount) {
    for (int i = 0; i < byteCount; ++i) out += static_cast<char>(value >> (8 * i) & 0xFF);
}

std::uint32_t readNumber(const unsigned char* bytes, int byteCount) {
    std::uint32_t value = 0;
    for (int i = byteCount; i-- > 0;) value = value << 8 | bytes[i];
    return value;
}

std::uint32_t toWavSize(std::int64_t byteCount) {
    return static_cast<std::uint32_t>(std::min<std::int64_t>(byteCount, 0xFFFFFFFF));
}

bool writeAll(std::FILE* file, const void* data, std::size_t size) {
    return std::fwrite(data, 1, size, file) == size;
}

bool readAll(std::FILE* file, unsigned char* out, std::size_t size) {
    return std::fread(out, 1, size, file) == size;
}

}  // namespace

/// Speex in Ogg, one frame a packet.
class AudioFile::SpeexStream {
public:
    SpeexStream(std::FILE* file, const SpeexEncoder::Format& format)
        : file_(file), encoder_(format, [this](const char* data, int byteCount) {
              return addFrame(data, byteCount);
          }) {
        isUsable_ = ogg_stream_init(&stream_, 7584) == 0;
    }
    ~SpeexStream() {
        if (isUsable_) ogg_stream_clear(&stream_);
    }
    SpeexStream(const SpeexStream&) = delete;
    SpeexStream& operator=(const SpeexStream&) = delete;

    bool begin(const SpeexEncoder::Format& format, const std::string& producerName) {
        if (!isUsable_ || !encoder_.isUsable()) return false;
        SpeexHeader header;
        speex_init_header(&header, format.samplesPerSec, format.channels,
                          speex_lib_get_mode(SpeexEncoder::bandOf(format.samplesPerSec)));
        header.vbr = 0;
        header.frames_per_packet = 1;
        int size = 0;
        const std::unique_ptr<char, void (*)(void*)> bytes(speex_header_to_packet(&header, &size),
                                                           speex_header_free);
        if (!bytes || !addPacket(bytes.get(), size, 0, false)) return false;

        const std::string text = "Encoded by " + producerName;
        std::string comment;
        append(comment, static_cast<std::uint32_t>(text.size()), 4);
        comment += text;
        append(comment, 0, 4);
        return addPacket(comment.data(), static_cast<int>(comment.size()), 0, false) &&
               writePages(ogg_stream_flush);
    }

    int encode(const char* data, int byteCount) { return encoder_.encode(data, byteCount); }

    bool finish() {
        return encoder_.finish(SpeexEncoder::Tail::Counted) && writePages(ogg_stream_flush);
    }

private:
    bool addFrame(const char* data, int byteCount) {
        // The position leaves out the silence behind the last sample; players go by it.
        const long long fed = encoder_.getInputCount();
        const long long encoded = encoder_.getEncodedCount();
        return addPacket(data, byteCount, std::min(fed, encoded), encoded >= fed) &&
               writePages(ogg_stream_pageout);
    }

    bool addPacket(const char* data, int byteCount, long long position, bool isLast) {
        ogg_packet packet{};
        packet.packet = reinterpret_cast<unsigned char*>(const_cast<char*>(data));
        packet.bytes = byteCount;
        packet.b_o_s = packetCount_ == 0;
        packet.e_o_s = isLast;
        packet.granulepos = position;
        packet.packetno = packetCount_++;
        return ogg_stream_packetin(&stream_, &packet) == 0;
    }

    bool writePages(int (*next)(ogg_stream_state*, ogg_page*)) {
        ogg_page page;
        while (next(&stream_, &page)) {
            if (!writeAll(file_, page.header, static_cast<std::size_t>(page.header_len)) ||
                !writeAll(file_, page.body, static_cast<std::size_t>(page.body_len))) {
                return false;
            }
        }
        return true;
    }

    std::FILE* file_;
    SpeexEncoder encoder_;
    ogg_stream_state stream_;
    bool isUsable_;
    long long packetCount_ = 0;
};

AudioFile::AudioFile(const char* producerName) { setProducerName(producerName); }
AudioFile::~AudioFile() { close(); }

void AudioFile::setProducerName(const char* name) {
    producerName_.assign(name ? name : "", name ? strnlen(name, kMaxProducerName) : 0);
}

bool AudioFile::open(const char* fileName, int samplesPerSec, int bitsPerSample, int channels,
                     char type, int quality, int complexity) {
    if (isOpened() || !fileName || !*fileName) return false;
    fileName_ = fileName;
    isWriting_ = true;
    dataByteCount_ = 0;
    if (!SpeexEncoder::isSupported(samplesPerSec, bitsPerSample, channels)) {
        errno = EINVAL;
        return false;
    }
    file_ = std::fopen(fileName, "wbe");
    if (!file_) return false;
    samplesPerSec_ = samplesPerSec;
    bitsPerSample_ = bitsPerSample;
    channels_ = channels;
    const bool hasEnding = fileName_.size() > 4;
    isWav_ = hasEnding && endsWith(fileName_, ".wav");
    type_ = isWav_ ? 'l' : type;

    bool done = true;
    if (isWav_) {
        done = writeWavHeader(0);
    } else if (hasEnding && endsWith(fileName_, ".spx")) {
        type_ = 's';
        const SpeexEncoder::Format format{samplesPerSec, channels, quality, complexity};
        speex_ = std::make_unique<SpeexStream>(file_, format);
        done = speex_->begin(format, producerName_);
    }
    if (!done) abandon();
    return done;
}

bool AudioFile::open(const char* fileName, char type) {
    if (isOpened() || !fileName || !*fileName) return false;
    fileName_ = fileName;
    isWriting_ = false;
    isWav_ = false;
    type_ = type;
    file_ = std::fopen(fileName, "rbe");
    if (!file_) return false;
    if (fileName_.size() >= 4 && endsWith(fileName_, ".mu")) {
        type_ = 'u';
    } else if (fileName_.size() >= 6 && endsWith(fileName_, ".alaw")) {
        type_ = 'a';
    } else if (fileName_.size() > 4 && endsWith(fileName_, ".wav") && !readWavHeader()) {
        abandon();
        return false;
    }
    return true;
}

int AudioFile::write(const char* data, int byteCount) {
    byteCount -= byteCount % 2;
    if (!isOpened() || !isWriting_ || !data || byteCount <= 0) return 0;
    if (speex_) return speex_->encode(data, byteCount);
    int written = 0;
    while (written < byteCount) {
        char slice[kSliceSize];
        const char* from = data + written;
        int size = byteCount - written;
        if (type_ == 'm') {
            size = std::min(size, kSliceSize);
            for (int i = 0; i < size; i += 2) {
                slice[i] = from[i + 1];
                slice[i + 1] = from[i];
            }
            from = slice;
        }
        const auto n = std::fwrite(from, 1, static_cast<std::size_t>(size), file_);
        written += static_cast<int>(n);
        if (n < static_cast<std::size_t>(size)) break;
    }
    dataByteCount_ += written;
    return written;
}

int AudioFile::read(char* buffer, int byteCount) {
    byteCount -= byteCount % 2;
    if (!isOpened() || isWriting_ || !buffer || byteCount <= 0) return 0;
    if (type_ == 'u' || type_ == 'a') {
        int produced = 0;
        for (int code; produced < byteCount && (code = std::getc(file_)) != EOF; produced += 2) {
            const auto byte = static_cast<unsigned char>(code);
            const int sample = type_ == 'u' ? QEL::ulaw2linear(byte) : QEL::alaw2linear(byte);
            buffer[produced] = static_cast<char>(sample & 0xFF);
            buffer[produced + 1] = static_cast<char>(sample >> 8 & 0xFF);
        }
        return produced;
    }
    const auto n =
        static_cast<int>(std::fread(buffer, 1, static_cast<std::size_t>(byteCount), file_));
    if (type_ == 'm') {
        for (int i = 0; i + 1 < n; i += 2) std::swap(buffer[i], buffer[i + 1]);
    }
    return n;
}

bool AudioFile::close() {
    if (!isOpened()) return false;
    bool done = true;
    if (isWriting_) {
        if (speex_) done = speex_->finish();
        if (isWav_) {
            // On a full disk the rest is lost, but what is in the file must stay readable.
            std::fflush(file_);
            if (fseeko(file_, 0, SEEK_END) == 0) {
                dataByteCount_ = std::max<std::int64_t>(ftello(file_) - kWavHeaderSize, 0);
            }
            done = std::fseek(file_, 0, SEEK_SET) == 0 &&
                   writeWavHeader(dataByteCount_ + kWavHeaderSize - 8);
        }
        // What was buffered may have been lost long before.
        done = std::ferror(file_) == 0 && done;
    }
    speex_ = nullptr;
    done = std::fclose(std::exchange(file_, nullptr)) == 0 && done;
    fileName_.clear();
    samplesPerSec_ = bitsPerSample_ = channels_ = 0;
    return done;
}

/// Closes a file whose sound was refused.
void AudioFile::abandon() {
    speex_ = nullptr;
    std::fclose(std::exchange(file_, nullptr));
    samplesPerSec_ = bitsPerSample_ = channels_ = 0;
}

// tag, size of the rest, tag, tag, size of the format, PCM, channels, samples and bytes per second,
// bytes and bits per sample, tag, size of the data
bool AudioFile::writeWavHeader(std::int64_t sizeOfRest) {
    const auto rate = static_cast<std::uint32_t>(samplesPerSec_);
    const auto channels = static_cast<std::uint32_t>(channels_);
    std::string header = "RIFF";
    append(header, toWavSize(sizeOfRest), 4);
    header += "WAVEfmt ";
    append(header, 16, 4);
    append(header, 1, 2);
    append(header, channels, 2);
    append(header, rate, 4);
    append(header, rate * channels * 2, 4);
    append(header, channels * 2, 2);
    append(header, 16, 2);
    header += "data";
    append(header, toWavSize(dataByteCount_), 4);
    return writeAll(file_, header.data(), header.size());
}

bool AudioFile::readWavHeader() {
    const auto skip = [this](std::uint32_t size) {
        return fseeko(file_, static_cast<off_t>(size), SEEK_CUR) == 0;
    };
    unsigned char bytes[20];
    if (!readAll(file_, bytes, 20) || std::memcmp(bytes, "RIFF", 4) != 0 ||
        std::memcmp(bytes + 8, "WAVEfmt ", 8) != 0) {
        return false;
    }
    const std::uint32_t size = readNumber(bytes + 16, 4);
    const std::uint32_t known = std::min<std::uint32_t>(size, 16);
    if (size < 14 || !readAll(file_, bytes, known) || !skip(size - known)) return false;
    const std::uint32_t format = readNumber(bytes, 2);
    const std::uint32_t channels = readNumber(bytes + 2, 2);
    if ((format != 1 && format != 6 && format != 7) || channels == 0) return false;
    const std::uint32_t rate = readNumber(bytes + 4, 4);
    const std::uint32_t bits =
        size >= 16 ? readNumber(bytes + 14, 2) : readNumber(bytes + 12, 2) / channels * 8;

    if (!readAll(file_, bytes, 8)) return false;
    if (std::memcmp(bytes, "fact", 4) == 0 &&
        (!skip(readNumber(bytes + 4, 4)) || !readAll(file_, bytes, 8))) {
        return false;
    }
    if (std::memcmp(bytes, "data", 4) != 0) return false;
    channels_ = static_cast<int>(channels);
    samplesPerSec_ = static_cast<int>(rate);
    bitsPerSample_ = static_cast<int>(bits);
    type_ = format == 7 ? 'u' : format == 6 ? 'a' : 'l';
    return true;
}

}  // namespace ORV
