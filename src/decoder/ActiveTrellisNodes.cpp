#include "decoder/ActiveTrellisNodes.h"

namespace QEL {

void ActiveTrellisNodes::moveToEnd(Item& item) {
    const int first = tokens_.size();
    tokens_.extend_(item.size);
    std::copy_n(rowsOf(item), item.size, tokens_.data() + first);
    item.first = first;
}

ActiveTrellisNodes::Heir::Heir(ActiveTrellisNodes& nodes, const ActiveTrellisNodes& from)
    : nodes_(nodes) {
    nodes.clear();
    item_ = nodes.items_.extend_(from.size());
    token_ = nodes.tokens_.extend_(from.tokens_.size());
    if (nodes.places_.size() < from.places_.size()) nodes.places_.resize(from.places_.size());
}

ActiveTrellisNodes::Heir::~Heir() {
    nodes_.items_.resize(static_cast<int>(item_ - nodes_.items_.data()));
    nodes_.tokens_.resize(first_);
}

void ActiveTrellisNodes::growFor(int node) {
    places_.resize(std::max(node + 1, 2 * places_.size()));
}

}  // namespace QEL
