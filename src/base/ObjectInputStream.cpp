/*
 * Rebuilds a graph of objects from a stream of tagged bytes, read through a buffer. New objects
 * and texts are numbered, separately, in the order they come; the tag 'R' refers back to such a
 * number, so a new one has to take its number even when its content isn't needed. Texts are kept
 * either here or by a keeper, and runs map the stream's numbers to theirs. New objects pass from
 * readReferenceHeader through a reader to mapIdToObject, and named ones are exchanged for those in
 * the cache.
 */
#include "base/ObjectInputStream.h"

#include <algorithm>
#include <climits>
#include <string>

#include "base/Scoped.h"

namespace QEL {

ObjectInputStream::ObjectInputStream(IInputStream* source)
    : source_(source), resourceCache_(new ResourceCache), position_(buffer_), end_(buffer_) {
    if (!source) throwException(IllegalArgumentException(nullptr));
    refillReadBuffer(0);
}

Ref<ObjectInputStream> ObjectInputStream::construct(IInputStream* source) {
    return new ObjectInputStream(source);
}

// Moves the unread bytes to the front and appends more behind them. Afterwards at least n bytes
// are in the buffer, so n must not exceed its size; 0 just reads ahead.
void ObjectInputStream::refillReadBuffer(unsigned int n) {
    const auto kept = static_cast<std::size_t>(end_ - position_);
    std::memmove(buffer_, position_, kept);
    position_ = buffer_;
    end_ = buffer_ + kept;
    const int room = static_cast<int>(sizeof buffer_ - kept);
    // Asks a file for as much as fits: a packed one doesn't know how many bytes are left, and a
    // file never has to wait for more.
    const int wanted = source_->isActive()
                           ? std::max(static_cast<int>(n), std::min(source_->available(), room))
                           : room;
    // An active source may make the reader wait, so it is asked for no more than it has, unless n
    // is greater: with 100 bytes available, n = 4 and room for 1000, wanted is 100.
    if (wanted > 0) end_ += source_->read(end_, std::min(wanted, room));
    if (static_cast<std::size_t>(end_ - position_) < n) {
        QEL_THROW(EOFException, "ObjectInputStream corrupt (reached premature end of stream)");
    }
}

int ObjectInputStream::read(char* buffer, int n) {
    if (n < 1) return 0;
    const int k = std::min(n, static_cast<int>(end_ - position_));
    std::memcpy(buffer, position_, static_cast<std::size_t>(k));
    position_ += k;
    // The rest goes straight into the caller's memory, past the buffer, which is empty by now. The
    // source may give less, so callers that need all n use readFully.
    return k == n ? k : k + source_->read(buffer + k, n - k);
}

void ObjectInputStream::readFully(char* buffer, std::size_t n) {
    while (n > 0) {
        const int got = read(buffer, static_cast<int>(std::min<std::size_t>(n, 1 << 30)));
        if (got < 1) {
            QEL_THROW(EOFException, "ObjectInputStream corrupt (reached premature end of stream)");
        }
        buffer += got;
        n -= static_cast<std::size_t>(got);
    }
}

int ObjectInputStream::skip(int n) {
    if (n < 1) return 0;
    const int k = std::min(n, static_cast<int>(end_ - position_));
    position_ += k;
    return k == n ? k : k + source_->skip(n - k);
}

int ObjectInputStream::available() const {
    const long long n = (end_ - position_) + static_cast<long long>(source_->available());
    return static_cast<int>(std::min<long long>(n, INT_MAX));
}

void ObjectInputStream::close() {
    source_->close();
    textRuns_.removeAllElements();
    texts_.removeAllElements();
    textN_ = 0;
    objects_.removeAllElements();
}

int ObjectInputStream::readCount() {
    const int n = readInt();
    if (n < 0) QEL_THROW(IOException, "ObjectInputStream: corrupt archive (negative count)");
    return n;
}

int ObjectInputStream::readSize(int limit) {
    const int n = readInt();
    if (n < 0 || n > limit) {
        QEL_THROW(IOException,
                  "ObjectInputStream: corrupt archive (impossible size " + std::to_string(n) + ")");
    }
    return n;
}

String ObjectInputStream::readText(int byteCount) {
    if (byteCount < 0) QEL_THROW(IOException, "ObjectInputStream::readString: corrupt archive.");
    char scratch[256];
    if (byteCount <= static_cast<int>(sizeof scratch)) {
        const auto n = static_cast<std::size_t>(byteCount);
        readFully(scratch, n);
        // All n bytes are consumed, but the text ends at the first zero byte.
        return String(scratch, strnlen(scratch, n));
    }
    Array<char> bytes;
    readElements(this, bytes, byteCount);
    return String(bytes.data(), strnlen(bytes.data(), static_cast<std::size_t>(byteCount)));
}

// Returns null for the null text, room for one of up to 255 bytes, and otherwise the bytes of
// longText, which must therefore outlive their use. An 'O' has a two-byte length, an 'L' a
// four-byte one. With another tag the length stays -1 and readText throws.
const char* ObjectInputStream::readNewText(char tag, char (&room)[256], String& longText) {
    int byteCount = -1;
    if (tag == 'O') {
        byteCount = static_cast<unsigned short>(readShort());
        if (byteCount == 0xFFFF) return nullptr;
    } else if (tag == 'L') {
        byteCount = readInt();
    }
    if (byteCount < 0 || byteCount >= static_cast<int>(sizeof room)) {
        longText = readText(byteCount);
        return longText.utf8();
    }
    readFully(room, static_cast<std::size_t>(byteCount));
    room[byteCount] = 0;
    return room;
}

// Consecutive texts share one run while their keeper stays the same and its numbers go up by one.
// Texts 10 to 12 with the numbers 4 to 6 need one run; if text 13 gets the number 2, a new one
// begins.
void ObjectInputStream::addText(TextKeeper* keeper, RefObject* owner, unsigned int number) {
    if (textN_ == INT_MAX) QEL_THROW(IOException, "ObjectInputStream: too many texts");
    if (textRuns_.empty() || textRuns_.back().keeper != keeper ||
        textRuns_.back().numberOf(textN_) != number) {
        textRuns_.pushBack({textN_, number, keeper, owner});
    }
    ++textN_;
}

const ObjectInputStream::TextRun& ObjectInputStream::runOf(int text) const {
    if (text < 0 || text >= textN_) {
        QEL_THROW(IOException, "ObjectInputStream::readString() detected stream corruption.");
    }
    // Finds the first run that begins after the text and takes the one before it. With runs from
    // 0, 10 and 25, text 12 finds 25 and gets 10. The first run begins at 0, so there is always
    // one before.
    return std::upper_bound(textRuns_.begin(), textRuns_.end(), text,
                            [](int t, const TextRun& run) { return t < run.begin; })[-1];
}

String ObjectInputStream::textOf(const TextRun& run, int text) const {
    const unsigned int number = run.numberOf(text);
    return run.keeper ? run.keeper->getKeptText(number) : texts_[static_cast<int>(number)];
}

String ObjectInputStream::readString() {
    const char tag = static_cast<char>(readByte());
    if (tag == 'R') {
        const int i = readInt();
        return textOf(runOf(i), i);
    }
    char room[256];
    String text;
    const char* bytes = readNewText(tag, room, text);
    if (bytes == room) text = String(room);
    addText(nullptr, nullptr, static_cast<unsigned int>(texts_.size()));
    texts_.pushBack(text);
    return text;
}

unsigned int ObjectInputStream::readText(TextKeeper* keeper, RefObject* owner) {
    const char tag = static_cast<char>(readByte());
    if (tag == 'R') {
        const int i = readInt();
        const TextRun& run = runOf(i);
        // This keeper has the text already, so its number will do; a text kept elsewhere is handed
        // to it below. Neither takes a new number in the stream.
        if (run.keeper == keeper) return run.numberOf(i);
        const String text = textOf(run, i);
        return keeper->keepText(text.isNull() ? nullptr : text.utf8());
    }
    char room[256];
    String text;
    const unsigned int number = keeper->keepText(readNewText(tag, room, text));
    addText(keeper, owner, number);
    return number;
}

void ObjectInputStream::readReferenceHeader(String& className, int& id, Ref<RefObject>& object) {
    switch (readByte()) {
        case 'O':
            className = readString();
            // Takes the number before the contents are read, so nested objects get later ones. The
            // slot stays empty until mapIdToObject fills it, and a reference to it before then
            // counts as corrupt.
            id = objects_.pushBack(nullptr);
            return;
        case 'R':
            id = readInt();
            if (id < 0 || id >= objects_.size() || !objects_[id]) {
                QEL_THROW(IOException, "ObjectInputStream::readRefObject: corrupt archive.");
            }
            object = objects_[id];
            className = object->getClass()->name;
            return;
        case 'N':
            className = String();
            id = -1;
            object = nullptr;
            return;
        default:
            QEL_THROW(IOException, "ObjectInputStream::readReferenceHeader: corrupt archive.");
    }
}

Ref<RefObject> ObjectInputStream::readReference(const ReferenceReader& reader) {
    String className;
    int id = -1;
    Ref<RefObject> object;
    readReferenceHeader(className, id, object);
    if (object || id < 0) return object;
    // Limited, since a damaged file could nest objects as deep as it is long.
    if (depth_ >= kMaxReferenceDepth) {
        QEL_THROW(IOException, "ObjectInputStream::readRefObject: corrupt archive.");
    }
    const Scoped<int> deeper(depth_, depth_ + 1);
    object = reader.readAndConstruct(className, this);
    if (auto* resource = dynamicCast<NamedResource>(object)) {
        const String& name = resource->getResourceName();
        if (!name.isNull()) {
            if (const Ref<NamedResource> shared = resourceCache_->getSharedObject(name)) {
                // The object just read is dropped for the one registered first. Its bytes had to
                // be read anyway, to get past them.
                object = shared;
            } else {
                resourceCache_->registerSharedObject(resource);
            }
        }
    }
    // Comes after the exchange, so later references to this number get the shared resource too.
    mapIdToObject(id, object.get());
    return object;
}

detail::String2VoidFunc::Function ObjectInputStream::findReader(const String& className,
                                                                const std::type_info& type) {
    const char* text = className.utf8();
    KnownReader& known =
        readers_[reinterpret_cast<std::uintptr_t>(text) / 64 % std::size(readers_)];
    // Compares addresses, not characters, which hits only while copies of a String share one text.
    // The entry keeps its name, so that address can't pass to another text meanwhile. Equal names
    // at different addresses just miss and are looked up again.
    if (known.function && known.className.utf8() == text && known.type == &type) {
        return known.function;
    }
    const detail::String2VoidFunc& registry = detail::getTypeRegistryForDeserialization();
    const auto function = registry.find(className, type);
    // Old names are not kept, since each use of one is logged.
    if (!function) return registry.get(className, type);
    known = {className, &type, function};
    return function;
}

void ObjectInputStream::mapIdToObject(int id, RefObject* object) { objects_[id] = object; }

void ObjectInputStream::skipReferenceHeader(const Class* expected) {
    // The empty slot keeps later object numbers in step; reading the name does the same for texts.
    objects_.pushBack(nullptr);
    if (readByte() != 'O' || !(readString() == expected->name)) {
        QEL_THROW(IOException, "skipReferenceHeader: stream corrupt");
    }
}

void throwUnexpectedSerializedVersion(const String& className, int version) {
    QEL_THROW(IOException, String("cannot deserialized version ") + String::valueOf(version) +
                               " of object " + className);
}

void read(ObjectInputStream* in, String& text) { text = in->readString(); }

String readLongString(ObjectInputStream* in) {
    const int n = in->readInt();
    // Other negative lengths throw in readText. Such a text gets no number, so no 'R' can refer to
    // it.
    return n == -1 ? String() : in->readText(n);
}

}  // namespace QEL
