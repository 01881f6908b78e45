#include "client/facade/GrammarEntries.h"

#include <utility>

namespace ORV {

using namespace QEL;

GrammarEntries::Entry* GrammarEntries::find(Places& places, String Entry::*field,
                                            const String& text) {
    for (; places.count < entries_.size(); ++places.count) {
        places.byText.put(entries_[places.count].*field, places.count);
    }
    const int i = places.byText.getIndex(text);
    return i == places.byText.none ? nullptr : &entries_[places.byText.valueAt(i)];
}

void GrammarEntries::put(Entry entry) {
    Entry* const named = findName(entry.name);
    Entry* const known = findSource(entry.source);
    if (!known && !named) return add(std::move(entry));
    Entry& place = known ? *known : *named;
    const auto i = static_cast<std::size_t>(&place - entries_.data());
    const auto rename = [&](Places& places, String Entry::*field) {
        if (i >= places.count || place.*field == entry.*field) return;
        places.byText.remove(place.*field);
        places.byText.put(entry.*field, i);
    };
    rename(sources_, &Entry::source);
    rename(names_, &Entry::name);
    place = std::move(entry);
    if (known && named && named != known) remove(*named);
}

void GrammarEntries::remove(const Entry& entry) {
    const auto place = static_cast<std::size_t>(&entry - entries_.data());
    const auto leave = [&](Places& places, const String& text) {
        if (place >= places.count) return;
        auto& known = places.byText;
        // A later entry with the same text may have taken this one's place in the map.
        const int own = known.getIndex(text);
        if (own != known.none && known.valueAt(own) == place) known.remove(text);
        known.forEach([&](int i) {
            if (known.valueAt(i) > place) --known.valueAt(i);
        });
        --places.count;
    };
    leave(sources_, entry.source);
    leave(names_, entry.name);
    entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(place));
}

void GrammarEntries::clear() {
    entries_.clear();
    sources_ = names_ = Places();
}

}  // namespace ORV
