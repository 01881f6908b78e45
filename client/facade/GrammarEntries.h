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
        /// When the file was changed last, as far as was known when it was read.
        long long changeTime = 0;
        /// The context refuses the grammar, so it is read anew next time.
        bool isBroken = false;
    };

    // Null when there is none. Valid until the next change.
    Entry* findSource(const QEL::String& source) { return find(sources_, &Entry::source, source); }
    Entry* findName(const QEL::String& name) { return find(names_, &Entry::name, name); }

    /// Adds an entry whose name is new.
    void add(Entry entry) { entries_.push_back(std::move(entry)); }
    /// Adds an entry in place of those that have its source or its name.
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
    /// Finds entries by their source or name. Only the first `count` entries are in it yet.
    struct Places {
        QEL::IndexMap<int, QEL::String, std::size_t> byText;
        std::size_t count = 0;
    };

    Entry* find(Places& places, QEL::String Entry::*field, const QEL::String& text);

    std::vector<Entry> entries_;
    Places sources_, names_;
};

}  // namespace ORV
