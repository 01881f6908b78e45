#pragma once

#include <atomic>
#include <cstddef>

namespace ORV {

template <class State, class Event>
struct Transition {
    State from;
    Event event;
    State to;
};

/// Changes a state as the table says, which lists transitions in the order in which they happen in
/// a life. Returns whether the state has changed.
template <class State, class Event, std::size_t n>
bool advance(std::atomic<State>& state, Event event, const Transition<State, Event> (&table)[n]) {
    for (const auto& t : table) {
        State from = t.from;
        if (t.event == event && state.compare_exchange_strong(from, t.to)) return true;
    }
    return false;
}

}  // namespace ORV
