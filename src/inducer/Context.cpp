/*
 * Shows units around a centre by their offsets, whether they lie in an array, in a run of several
 * words or behind a shift and limits. ContextFrame and ContextState keep a reference to an inner
 * context and ask it on demand, while ContextArray and FlatContext copy the units. ContextSegment
 * works out its visible range whenever its centre is set, and its getAt relies on that range.
 */
#include "inducer/Context.h"

#include <algorithm>

#include "base/Exception.h"
#include "base/IWriter.h"
#include "base/Log.h"

namespace QEL {

// Uses just the range, the state and the units, so different kinds of context that show the same
// get the same hash.
int Context::hashCode() const {
    const int last = end();
    int hash = detail::addToHash(-begin() ^ getState() << 5, last);
    for (int o = begin(); o < last; ++o) {
        hash = detail::addToHash(hash, getAt(static_cast<short>(o)));
    }
    return hash;
}

String Context::toString(AbstractInstMap*) const { return "<Context"; }

ContextArray::ContextArray(const Context* c) : first(c->begin()), state(c->getState()) {
    for (int o = first; o < c->end(); ++o) units.pushBack(c->getAt(static_cast<short>(o)));
}

String ContextArray::toString(AbstractInstMap*) const { return "<ContextArray"; }

unsigned short ContextArray::getAt(short offset) const {
    if (offset == kStateOffset) return state;
    const int i = offset - first;
    return i < 0 || i >= units.size() ? InstIndexNULL : units[i];
}

void ContextArray::mapIndices(IndexMapper<unsigned short>& mapper) const {
    mapper.put(units);
    mapper.put(state);
}

ContextSegment::ContextSegment(const Array<unsigned short>& units, const Array<short>& markers,
                               short offset, int state, short maxLeft, short maxRight)
    : units_(units),
      markers_(markers),
      base_(offset),
      state_(static_cast<unsigned short>(state)),
      maxLeft_(maxLeft),
      maxRight_(maxRight) {
    if (units.size() != markers.size()) {
        QEL_THROW(IllegalArgumentException, "Context and Marker arrays differ in size.");
    }
    // Must come before the range is computed, since findBegin and findEnd read the marker at the
    // centre without a check.
    if (!hasCentre(offset)) QEL_THROW(IllegalArgumentException, "Context[0] does not exist.");
    if (maxLeft < 0) QEL_THROW(IllegalArgumentException, "maxLeft < 0");
    if (maxRight < 0) QEL_THROW(IllegalArgumentException, "maxRight < 0");
    begin_ = findBegin();
    end_ = findEnd();
}

void ContextSegment::setOffset(int offset) {
    if (!hasCentre(offset)) {
        QEL_THROW(IllegalArgumentException,
                  "ContextSegment::setOffset: Context[0] does not exist.");
    }
    base_ = offset;
    begin_ = findBegin();
    end_ = findEnd();
}

short ContextSegment::findBegin() const {
    const int centre = -base_;
    int first = centre;
    while (first > 0 && markers_[first - 1] == markers_[centre]) --first;
    // Only a centre at the start of its word sees beyond it. With markers 1 1 2 2 and maxLeft 1,
    // the centre 3 stops at index 2 and the centre 2 goes on to index 1, so both begin at -1.
    if (first == centre) first = std::max(first - maxLeft_, 0);
    return static_cast<short>(base_ + first);
}

short ContextSegment::findEnd() const {
    const int centre = -base_;
    int end = centre + 1;
    while (end < units_.size() && markers_[end] == markers_[centre]) ++end;
    // The end lies one past the last visible unit, so maxRight adds that many units, as far as the
    // array has them.
    if (end == centre + 1) end = std::min(end + maxRight_, units_.size());
    return static_cast<short>(base_ + end);
}

void ContextSegment::mapInstIndexes(AbstractInstMap* from, AbstractInstMap* to) {
    int changed = 0;
    for (unsigned short& unit : units_) {
        if (unit == InstIndexNULL) continue;
        const unsigned short other = AbstractInstMap::mapInstIndex(from, unit, to);
        if (other == InstIndexNULL) QEL_THROW(Exception, "ContextSegment::mapInstIndexes failed");
        changed += other != unit;
        unit = other;
    }
    if (state_ != InstIndexNULL) {
        const unsigned short other = AbstractInstMap::mapInstIndex(from, state_, to);
        changed += other != state_;
        state_ = other;
    }
    if (changed == 0) return;
    *Log::getInfo() << "INFO: ContextSegment::mapInstIndexes mapped " << changed << "/"
                    << units_.size() << "InstIndexes\n";
}

void ContextSegment::mapIndices(IndexMapper<unsigned short>& mapper) const {
    mapper.put(units_);
    mapper.put(state_);
}

short ContextFrame::begin() const {
    // The tighter bound wins, here and in end: an inner range from -3 up to before 5, with shift
    // 1, left 1 and right 2, becomes -1 up to before 3.
    return static_cast<short>(std::max(inner_->begin() + shift_, -left_));
}

short ContextFrame::end() const {
    return static_cast<short>(std::min(inner_->end() + shift_, right_ + 1));
}

unsigned short ContextFrame::getAt(short offset) const {
    if (offset < begin() || offset >= end()) return InstIndexNULL;
    return inner_->getAt(static_cast<short>(offset - shift_));
}

void ContextFrame::mapIndices(IndexMapper<unsigned short>& mapper) const {
    // This includes units that the frame hides.
    inner_->mapIndices(mapper);
}

void ContextState::mapIndices(IndexMapper<unsigned short>& mapper) const {
    // The inner state is passed on too, before the one that stands in its place.
    inner_->mapIndices(mapper);
    mapper.put(state_);
}

void FlatContext::refuseWidth() {
    QEL_THROW(Exception, "context width exceeds implementation restriction");
}

// The other constructor checks the width before this loop writes, which keeps the offsets within
// the array.
FlatContext::FlatContext(const Context* context, int width) : FlatContext(width) {
    for (int o = -width; o <= width; ++o) unitAt(o) = context->getAt(static_cast<short>(o));
    state_ = context->getState();
}

Ref<ContextArray> FlatContext::toContext() const {
    // Missing units are cut off at the ends only, while gaps between units stay so that offsets
    // hold. For width 2 with units at -1 and 1, the result has three entries and begins at -1.
    // Without units it is empty and begins at width + 1.
    int lo = -width_;
    while (lo <= width_ && unitAt(lo) == InstIndexNULL) ++lo;
    int hi = width_;
    while (hi >= lo && unitAt(hi) == InstIndexNULL) --hi;
    Array<unsigned short> units;
    for (int o = lo; o <= hi; ++o) units.pushBack(unitAt(o));
    return new ContextArray(units, static_cast<short>(lo), state_);
}

IWriter& operator<<(IWriter& w, const FlatContext& context) {
    w << "state=" << int{context.state_} << " [";
    for (int o = -context.width_; o <= context.width_; ++o) {
        w << " " << o << ":" << int{context.unitAt(o)};
    }
    return w << "]";
}

}  // namespace QEL
