#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "base/IndexMap.h"
#include "base/String.h"

namespace ORV {

/// Where the recognizer's grammars came from, in the order in which the host has loaded them.
class GrammarEntries {
public:
    struct Entry {
        QEL::String source;
        QEL::String name;
        long long changeTime = 0;  ///< Of the file when it was read.
        bool isBroken = false;     ///< To be read anew: the context refuses it.
    };

    // Null when there is none. Valid until the next change.
    Entry* findSource(const QEL::String& source) { return find(sources_, &Entry::source, source); }
    Entry* findName(const QEL::String& name) { return find(names_, &Entry::name, name); }

    /// Adds an entry whose name is new.
    void add(Entry entry) { entries_.push_back(std::move(entry)); }
    /// Puts an entry in the place of those with its source and its name, or behind the others.
    void put(Entry entry);
    void remove(const Entry& entry);
    void clear();

    std::size_t size() const { return entries_.size(); }
    const Entry& operator[](std::size_t i) const { return entries_[i]; }
    std::vector<Entry>::iterator begin() { return entries_.begin(); }
    std::vector<Entry>::iterator end() { return entries_.end(); }
    std::vector<Entry>::const_iterator begin() const { return entries_.begin(); }
    std::vector<Entry>::const_iterator end() const { return entries_.end(); }

private:
    /// Where entries stand, as far as they were counted.
    struct Places {
        QEL::IndexMap<int, QEL::String, std::size_t> byText;
        std::size_t count = 0;
    };

    Entry* find(Places& places, QEL::String Entry::*field, const QEL::String& text);

    std::vector<Entry> entries_;
    Places sources_, names_;
};

}  // namespace ORV
