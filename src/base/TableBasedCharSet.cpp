/*
 * Loads a character map from text and converts between 16-bit characters and byte strings of one
 * to four bytes. The constructor reads the header, then hands each mapping to `map`, which enters
 * it for both directions. For encoding, `rows_` has a fixed-size row per character: the byte
 * count, then the bytes. For decoding, `levels_` is a tree with one step per byte, in which 0
 * means no entry, a positive number the next level and a negative one a finished character. The
 * conversions only read these tables.
 */
#include "base/TableBasedCharSet.h"

#include <cstring>
#include <string>
#include <string_view>

#include "base/Exception.h"

namespace QEL {

namespace {

constexpr std::string_view kMaxLengthKeyword = "<mb_cur_max>";

// Stands behind a '|' in lines that are only meant for encoding. They are used for decoding, too,
// where no other line is.
constexpr char kOnlyFromUnicode = '1';
// Marks lines meant for decoding. They serve for encoding, too, as long as the character has no
// other line.
constexpr char kOnlyToUnicode = '3';

/// Reads the next line that has anything but a comment, without the comment. False at the end.
bool readLine(IReader* reader, std::string& line) {
    for (;;) {
        const String raw = reader->getLine();
        if (raw.isNull()) return false;
        line = raw.utf8();
        // Without a '#', `find` gives `npos`, for which `erase` would throw; `min` makes it the
        // end of the line.
        line.erase(std::min(line.find('#'), line.size()));
        line.erase(0, line.find_first_not_of(" \t\r\n"));
        if (!line.empty()) return true;
    }
}

int hexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// Wants exactly `digits` digits; a line that ends too early throws like a wrong character.
unsigned parseHex(std::string_view text, std::size_t from, std::size_t digits) {
    unsigned value = 0;
    for (std::size_t i = from; i < from + digits; ++i) {
        const int digit = i < text.size() ? hexDigit(text[i]) : -1;
        if (digit < 0) QEL_THROW(Exception, "expected hex int");
        value = value << 4 | static_cast<unsigned>(digit);
    }
    return value;
}

int parseMaxLength(const std::string& line) {
    // Skips one separator, whatever it is, and then blanks.
    const std::size_t begin = line.find_first_not_of(" \t", kMaxLengthKeyword.size() + 1);
    // Stays 0 if no value follows, which the range check then rejects.
    int length = 0;
    if (begin != std::string::npos) String(line.c_str() + begin).getInteger(length);
    if (length < 1 || length > 4) {
        QEL_THROW(Exception, "specified maxByteStringLength l is not 1<=l<=4");
    }
    return length;
}

}  // namespace

TableBasedCharSet::TableBasedCharSet(IReader* reader) {
    std::string line;
    while (readLine(reader, line) && !line.starts_with("CHARMAP")) {
        if (line.starts_with(kMaxLengthKeyword)) maxByteStringLength_ = parseMaxLength(line);
    }
    // One byte for the count: with a maximum of 2, a row takes 3 bytes.
    rowLength_ = maxByteStringLength_ + 1;
    rows_.resize_(0x10000 * rowLength_, 0);
    // Level 0 is the root. No link leads back to it, which leaves 0 free to mean "no entry".
    levels_.pushBack({});

    while (readLine(reader, line) && !line.starts_with("END CHARMAP")) {
        if (!line.starts_with("<U")) QEL_THROW(Exception, "CharSetProvider expected '<U'");
        const unsigned unit = parseHex(line, 2, 4);
        if (line.size() > 6 && hexDigit(line[6]) >= 0) continue;  // Skips characters above U+FFFF.

        std::size_t at = line.find('\\', 6);
        if (at == std::string::npos || line.compare(at, 2, "\\x") != 0) {
            QEL_THROW(Exception, "expected '\\x'");
        }
        char bytes[4];
        int count = 0;
        // `parseHex` has made sure of both digits, so `at` can't get past the end of the line,
        // where `compare` would throw.
        for (; line.compare(at, 2, "\\x") == 0; at += 4) {
            const unsigned byte = parseHex(line, at + 2, 2);
            if (count == maxByteStringLength_) {
                QEL_THROW(Exception, "found a byte string that is longer than <mb_cur_max>");
            }
            bytes[count++] = static_cast<char>(byte);
        }
        // A line without a mark counts for both directions.
        const std::size_t mark = line.find('|', at);
        map(unit, bytes, count, mark == std::string::npos ? '0' : line[mark + 1]);
    }
    // Drops the rows behind the highest mapped character, so lookups have to compare with
    // `highestUnit_` first.
    rows_.resize((highestUnit_ + 1) * rowLength_);
    rows_.minimizeCapacity();
    levels_.minimizeCapacity();
    asciiTransparent_ = mapsAsciiToItself();
}

void TableBasedCharSet::map(unsigned unit, const char* bytes, int count, char mark) {
    highestUnit_ = std::max(highestUnit_, static_cast<int>(unit));
    char* row = rows_.data() + static_cast<int>(unit) * rowLength_;
    if (mark != kOnlyToUnicode || *row == 0) {
        *row = static_cast<char>(count);
        std::memcpy(row + 1, bytes, static_cast<std::size_t>(count));
    }

    // Follows or creates a level for each byte but the last. For U+3000 as 81 40, entry 0x81 of
    // the root leads to a new level, whose entry 0x40 becomes -12289.
    int level = 0;
    for (int i = 0; i < count - 1; ++i) {
        const auto b = static_cast<unsigned char>(bytes[i]);
        int next = levels_[level].next[b];
        // A shorter character begins with the same bytes, so this one can never be reached.
        if (next < 0) return;
        if (next == 0) {
            next = levels_.pushBack({});
            levels_[level].next[b] = next;
        }
        level = next;
    }
    std::int32_t& end = levels_[level].next[static_cast<unsigned char>(bytes[count - 1])];
    // A longer byte string already runs through here. Had the shorter one come first, the loop
    // above would have returned.
    if (end > 0) {
        QEL_THROW(Exception,
                  "unexpected char set: there are characters with same byte string prefix, but "
                  "different byte string length (makes the mapping no longer unique)");
    }
    // The extra -1 keeps U+0000 apart from an empty entry: it is stored as -1, and U+0041 as -66.
    if (mark != kOnlyFromUnicode || end == 0) end = -static_cast<std::int32_t>(unit) - 1;
}

bool TableBasedCharSet::mapsAsciiToItself() const {
    if (highestUnit_ < 0x7F) return false;
    for (int c = 0; c < 0x80; ++c) {
        const char* row = rows_.data() + c * rowLength_;
        if (row[0] != 1 || row[1] != c || levels_[0].next[c] != -c - 1) return false;
    }
    return true;
}

// False means that c has no bytes in this set. True with `written` = 0 means that `capacity` is
// too small; nothing is written then.
bool TableBasedCharSet::fromUnicode(unsigned short c, unsigned short& pendingHighSurrogate,
                                    char* out, int capacity, int& written) const {
    pendingHighSurrogate = 0;
    written = 0;
    if (c > highestUnit_) return false;
    const char* row = rows_.data() + c * rowLength_;
    if (*row == 0) return false;
    if (*row > capacity) return true;
    written = *row;
    std::memcpy(out, row + 1, static_cast<std::size_t>(written));
    return true;
}

// False means that no character begins with these bytes. True with `consumed` = 0 means that the
// input ends within a character, or is empty; `c1` isn't set then.
bool TableBasedCharSet::toUnicode(const char* in, int length, unsigned short& c1,
                                  unsigned short& c2, int& consumed) const {
    c2 = 0;
    consumed = 0;
    int level = 0;
    for (int i = 0; i < length; ++i) {
        const int next = levels_[level].next[static_cast<unsigned char>(in[i])];
        if (next == 0) return false;
        if (next < 0) {
            // Undoes the encoding of `map`: -12289 gives 12288, which is U+3000.
            c1 = static_cast<unsigned short>(-next - 1);
            consumed = i + 1;
            return true;
        }
        level = next;
    }
    return true;
}

// With the mapping 81 40, the byte 81 alone is a true prefix, but both bytes together aren't. An
// empty string counts as one.
bool TableBasedCharSet::isTruePrefixOfCharacterByteString(const char* bytes, int length) const {
    unsigned short c1;
    unsigned short c2;
    int consumed;
    return toUnicode(bytes, length, c1, c2, consumed) && consumed == 0;
}

}  // namespace QEL
