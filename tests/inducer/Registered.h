/*
 * Makes the classes used by the tests known to deserialization through one function, which a test
 * has to call before it reads objects of these classes from a stream.
 */
#pragma once

#include "inducer/Dict.h"
#include "inducer/ImmutableInstMap.h"
#include "inducer/InducerTree.h"
#include "inducer/InstMap.h"
#include "word/Vocab.h"

namespace QEL {

/// Registers the classes of these tests, so that streams can contain them. May be called again.
inline void registerClasses() {
    // The initializer of a static local variable runs once, even if several threads arrive
    // together, so further calls register nothing. The lambda returns a value only to have
    // something to initialize.
    [[maybe_unused]] static const bool isRegistered = [] {
        AttribBinary::registerClassForDeserialization();
        AttribClass::registerClassForDeserialization();
        AttribMap::registerClassForDeserialization();
        DictBase::registerClassForDeserialization();
        ImmutableInstMap::registerClassForDeserialization();
        InducerTable::registerClassForDeserialization();
        InducerTreeLeaf::registerClassForDeserialization();
        InducerTreePartition::registerClassForDeserialization();
        InducerTreeTable::registerClassForDeserialization();
        InstSet::registerClassForDeserialization();
        InstSymbol::registerClassForDeserialization();
        VocabBase::registerClassForDeserialization();
        return true;
    }();
}

}  // namespace QEL
