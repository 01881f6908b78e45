#pragma once

#include <algorithm>
#include <iterator>

#include "base/Array.h"
#include "base/IndexMapper.h"
#include "base/Ref.h"
#include "inducer/AbstractInstMap.h"

namespace QEL {

class IWriter;

namespace detail {

/// Adds a value to a hash code. The sign fills the upper bits, so this isn't quite a rotation.
inline int addToHash(int hash, int value) { return (hash << 5 | hash >> 27) ^ value; }

}  // namespace detail

/// A unit with its neighbours. The unit itself has the offset 0, those to its left have negative
/// offsets. There are only units from `begin` up to before `end`.
class Context : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/Context", RefObject)

public:
    /// The offset that stands for the state in questions.
    static constexpr short kStateOffset = -32768;

    int hashCode() const override;
    String toString() const override { return toString(nullptr); }
    virtual String toString(AbstractInstMap* map) const;
    virtual short begin() const = 0;
    virtual short end() const = 0;
    virtual unsigned short getState() const = 0;
    virtual unsigned short getAt(short offset) const = 0;
    virtual void mapIndices(IndexMapper<unsigned short>& mapper) const = 0;
};

/// A context that holds its units in an array.
class ContextArray : public Context {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ContextArray", Context)

public:
    ContextArray(const Array<unsigned short>& units, short first, unsigned short state)
        : units(units), first(first), state(state) {}
    explicit ContextArray(const Context* c);

    using Context::toString;
    String toString(AbstractInstMap* map) const override;
    short begin() const override { return first; }
    short end() const override { return static_cast<short>(first + units.size()); }
    unsigned short getState() const override { return state; }
    unsigned short getAt(short offset) const override;
    void mapIndices(IndexMapper<unsigned short>& mapper) const override;

    Array<unsigned short> units;
    short first;
    unsigned short state;
};

/// The units of several words, seen from one of them, the centre. All units of the centre's word
/// can be seen. Units beyond its ends can only be seen when the centre stands at that end, and only
/// up to a limit for each side.
class ContextSegment : public Context {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ContextSegment", Context)

public:
    /// Neighbouring units with equal markers belong to one word. The centre is the unit with the
    /// index -offset.
    ContextSegment(const Array<unsigned short>& units, const Array<short>& markers, short offset,
                   int state, short maxLeft, short maxRight);

    short begin() const override { return begin_; }
    short end() const override { return end_; }
    unsigned short getState() const override { return state_; }
    unsigned short getAt(short offset) const override {
        return offset < begin_ || offset >= end_ ? InstIndexNULL : units_[offset - base_];
    }
    void mapIndices(IndexMapper<unsigned short>& mapper) const override;

    /// Moves the centre. Not limited to 16 bits like other offsets, since an hour of speech has
    /// more units.
    void setOffset(int offset);
    short findBegin() const;
    short findEnd() const;
    /// Replaces the units by those of the same names in another inventory.
    void mapInstIndexes(AbstractInstMap* from, AbstractInstMap* to);

private:
    bool hasCentre(int offset) const { return offset <= 0 && -offset < units_.size(); }

    Array<unsigned short> units_;
    Array<short> markers_;
    int base_;
    unsigned short state_;
    short maxLeft_;
    short maxRight_;
    short begin_;
    short end_;
};

/// A part of another context.
class ContextFrame : public Context {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ContextFrame", Context)

public:
    ContextFrame(const Context* inner, short shift, short left, short right)
        : inner_(inner), shift_(shift), left_(left), right_(right) {}

    short begin() const override;
    short end() const override;
    unsigned short getState() const override { return inner_->getState(); }
    unsigned short getAt(short offset) const override;
    void mapIndices(IndexMapper<unsigned short>& mapper) const override;

private:
    Ref<const Context> inner_;
    short shift_;
    short left_;
    short right_;
};

/// Another context with a state added.
class ContextState : public Context {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/ContextState", Context)

public:
    ContextState(const Context* inner, unsigned short state) : inner_(inner), state_(state) {}
    /// Joins the state with the one that the inner context has.
    ContextState(const Context* inner, unsigned short state, AbstractInstMap* map)
        : inner_(inner), state_(map->merge(state, inner->getState())) {}

    short begin() const override { return inner_->begin(); }
    short end() const override { return inner_->end(); }
    unsigned short getState() const override { return state_; }
    unsigned short getAt(short offset) const override { return inner_->getAt(offset); }
    void mapIndices(IndexMapper<unsigned short>& mapper) const override;

private:
    Ref<const Context> inner_;
    unsigned short state_;
};

/// A context of fixed size that can stand on the stack: up to four units on either side, and a
/// state.
struct FlatContext {
    static constexpr int kMaxWidth = 4;
    static constexpr int kStateCode = 9;

    /// Makes a context without units.
    explicit FlatContext(int width) : width_(static_cast<short>(width)), state_(InstIndexNULL) {
        if (width > kMaxWidth) refuseWidth();
        std::fill(std::begin(units_), std::end(units_), InstIndexNULL);
    }
    FlatContext(const Context* context, int width);

    Ref<ContextArray> toContext() const;
    /// The unit at the offset `code` - 4. Code 9 stands for the state.
    unsigned short at(unsigned int code) const { return code < 9 ? units_[code] : state_; }
    /// The unit at any offset. `Context::kStateOffset` gives the state.
    unsigned short getAt(short offset) const {
        if (offset == Context::kStateOffset) return state_;
        return offset < -kMaxWidth || offset > kMaxWidth ? InstIndexNULL : unitAt(offset);
    }
    unsigned short& unitAt(int offset) { return units_[offset + kMaxWidth]; }
    unsigned short unitAt(int offset) const { return units_[offset + kMaxWidth]; }
    [[noreturn]] static void refuseWidth();

    short width_;
    unsigned short units_[9];
    unsigned short state_;
};

IWriter& operator<<(IWriter& w, const FlatContext& context);

}  // namespace QEL
