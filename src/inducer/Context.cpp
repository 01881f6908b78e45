#include "inducer/Context.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "base/Exception.h"
#include "base/IWriter.h"

namespace QEL {

int Context::hashCode() const {
    const int first = begin();
    const int last = end();
    auto h = static_cast<std::uint32_t>(-first) ^ static_cast<std::uint32_t>(getState()) << 5;
    h = std::rotl(h, 5) ^ static_cast<std::uint32_t>(last);
    for (int o = first; o < last; ++o) h = std::rotl(h, 5) ^ getAt(static_cast<short>(o));
    return static_cast<int>(h);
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

short ContextFrame::begin() const {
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
    inner_->mapIndices(mapper);
}

void ContextState::mapIndices(IndexMapper<unsigned short>& mapper) const {
    inner_->mapIndices(mapper);
    mapper.put(state_);
}

FlatContext::FlatContext(int width) : width_(static_cast<short>(width)), state_(InstIndexNULL) {
    if (width > kMaxWidth) {
        QEL_THROW(Exception, "context width exceeds implementation restriction");
    }
    std::fill(std::begin(units_), std::end(units_), InstIndexNULL);
}

FlatContext::FlatContext(const Context* context, int width) : FlatContext(width) {
    for (int o = -width; o <= width; ++o) unitAt(o) = context->getAt(static_cast<short>(o));
    state_ = context->getState();
}

Ref<ContextArray> FlatContext::toContext() const {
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
