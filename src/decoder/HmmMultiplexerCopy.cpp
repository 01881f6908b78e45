/*
 * Takes over the items of a multiplexer and moves them to and from a stream. The projectors and
 * the HMM set are shared by reference, while the items become the copy's own. The reading
 * constructor must take the fields in the order in which write() puts them.
 */
#include "decoder/HmmMultiplexerCopy.h"

namespace QEL {

HmmMultiplexerCopy::HmmMultiplexerCopy(const HmmMultiplexer* multiplexer, HmmSet* hmmSet)
    : leftProjector(multiplexer->leftProjector),
      rightProjector(multiplexer->rightProjector),
      hmmSet(hmmSet) {
    items.ensureCapacity(static_cast<std::size_t>(multiplexer->getSize()));
    // Copying in index order keeps the item numbers, which tree nodes and other items use to refer
    // to an item.
    for (int i = 0; i < multiplexer->getSize(); ++i) items.pushBack(multiplexer->at(i));
}

// version, projectors, HMMs, items
void HmmMultiplexerCopy::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->writeReference(leftProjector);
    out->writeReference(rightProjector);
    out->writeReference(hmmSet);
    out->write(items.size());
    for (const HmmMultiplexerItem& item : items) item.write(out);
}

HmmMultiplexerCopy::HmmMultiplexerCopy(ObjectInputStream* in) {
    const int version = in->readShort();
    if (version != kVersion) throwUnexpectedSerializedVersion(classInfo()->name, version);
    readNonNull(in, leftProjector);
    readNonNull(in, rightProjector);
    readNonNull(in, hmmSet);
    // A count of 0 leaves the copy without items.
    for (int n = in->readCount(); n > 0; --n) {
        HmmMultiplexerItem item;
        item.read(in);
        items.pushBack(std::move(item));
    }
}

}  // namespace QEL
