#include "word/TextSet.h"

#include <bit>
#include <cstring>

namespace QEL {

namespace {

/// How large the table must be for so many texts: at most three quarters of its places are used.
int placesFor(std::size_t textN) { return static_cast<int>(std::bit_ceil(textN + textN / 3 + 1)); }

}  // namespace

const char* TextSet::textAt(unsigned int i) const {
    return texts_.data() + starts_[static_cast<int>(i)];
}

int TextSet::placeOf(const char* text) const {
    const int last = places_.size() - 1;
    // Mixes the hash code: similar words have neighbouring codes, and would fill neighbouring
    // places.
    const std::uint32_t spread = StringObj::hashCode(text) * 0x9E3779B1u;
    int place =
        static_cast<int>(std::uint64_t{spread} * static_cast<unsigned>(places_.size()) >> 32);
    while (const std::uint32_t number = places_[place]) {
        if (std::strcmp(textAt(number - 1), text) == 0) break;
        place = (place + 1) & last;
    }
    return place;
}

void TextSet::setPlaceN(int n) {
    places_ = NarrowArray(n, static_cast<std::uint32_t>(n));
    for (unsigned int i = 0; i < getSize(); ++i) {
        if (i != nullText_) places_.set(placeOf(textAt(i)), i + 1);
    }
}

unsigned int TextSet::getIndex(const String& text) const {
    if (text.isNull()) return nullText_;
    // Without texts there is no table. For a text that isn't there, the table has 0, which gives
    // none.
    return places_.size() == 0 ? none : places_[placeOf(text.utf8())] - 1;
}

unsigned int TextSet::put(const char* text) {
    const unsigned int i = getSize();
    int place = 0;
    if (!text) {
        if (nullText_ != none) return nullText_;
    } else {
        if (starts_.size() >= places_.size() / 4 * 3) setPlaceN(std::max(2 * places_.size(), 8));
        place = placeOf(text);
        if (places_[place] != 0) return places_[place] - 1;
    }
    const std::size_t length = text ? std::strlen(text) + 1 : 1;
    const auto capacity = static_cast<std::size_t>(texts_.capacity());
    const std::size_t needed = static_cast<std::size_t>(texts_.size()) + length;
    if (needed > capacity) texts_.ensureCapacity_(std::max(needed, capacity + capacity / 8 + 64));
    starts_.pushBack(static_cast<std::uint32_t>(texts_.size()));
    std::memcpy(texts_.extend_(static_cast<int>(length)), text ? text : "", length);
    if (!text) {
        nullText_ = i;
    } else {
        places_.set(place, i + 1);
    }
    return i;
}

String TextSet::at(unsigned int i) const { return i == nullText_ ? String() : String(textAt(i)); }

void TextSet::ensureCapacity(unsigned int n) {
    constexpr std::size_t kMeanLength = 8;  // The mean length of a word, with its final 0.
    texts_.ensureCapacity(kMeanLength * n);
    starts_.ensureCapacity(static_cast<int>(n));
    if (placesFor(n) > places_.size()) setPlaceN(placesFor(n));
}

void TextSet::minimizeCapacity() {
    texts_.minimizeCapacity();
    starts_.minimizeCapacity();
    if (placesFor(getSize()) < places_.size()) setPlaceN(placesFor(getSize()));
}

}  // namespace QEL
