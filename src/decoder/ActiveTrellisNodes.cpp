#include "decoder/ActiveTrellisNodes.h"

#include <algorithm>

namespace QEL {

TrellisToken* ActiveTrellisNodes::addRow(Item& item) {
    if (item.first + item.size != tokens_.size()) {
        const int first = tokens_.size();
        tokens_.extend_(item.size);
        std::copy_n(rowsOf(item), item.size, tokens_.data() + first);
        item.first = first;
    }
    item.size += item.tokenN;
    return tokens_.extend_(item.tokenN);
}

void ActiveTrellisNodes::growFor(int node) {
    places_.resize(std::max(node + 1, 2 * places_.size()));
}

}  // namespace QEL
