#pragma once

#include "base/IndexSet.h"
#include "base/Ref.h"

namespace QEL {

/// Walks the numbers from 0 up to before `getSize()`. At the end it stands on `none`.
template <class I>
class IndexIterator : public RefObject {
public:
    static constexpr I none = detail::kNoIndex<I>;

    virtual I getSize() const = 0;
    /// Goes to the next number. At the end, returns false and stays there.
    virtual bool next() { return !isNull() && setIndex(static_cast<I>(index_ + 1)); }
    /// Goes to a number. When there is none like that, goes to the end and returns false.
    virtual bool setIndex(I i) {
        index_ = i >= 0 && i < getSize() ? i : none;
        return !isNull();
    }

    I getIndex() const { return index_; }
    bool isNull() const { return index_ == none; }

private:
    I index_ = none;
};

/// An iterator over the entries of a map, which it keeps alive. `size` is the map's function that
/// counts them.
///
///     class TopoIterator : public MapIterator<int, TopoMap> {
///         QEL_OBJECT("com/velmorantigrix/tessaron/hmm/TopoIterator", RefObject)
///     public:
///         using MapIterator::MapIterator;
///     };
template <class I, class Map, auto size = &Map::getSize>
class MapIterator : public IndexIterator<I> {
public:
    /// Stands at the end when the map has no such number.
    explicit MapIterator(Map* map, I index = 0) : map_(map) { this->setIndex(index); }

    I getSize() const override { return static_cast<I>((map_.get()->*size)()); }
    Map* getMap() const { return map_.get(); }

private:
    Ref<Map> map_;
};

}  // namespace QEL
