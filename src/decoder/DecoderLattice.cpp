#include "decoder/DecoderLattice.h"

#include "base/Exception.h"

namespace QEL {

DecoderLattice::DecoderLattice(int frameCapacity, unsigned int nodeCapacity,
                               unsigned int arcCapacity) {
    firstNodeOfFrame.ensureCapacity(static_cast<std::size_t>(frameCapacity));
    nodes.ensureCapacity(nodeCapacity);
    arcs.ensureCapacity(arcCapacity);
}

unsigned int DecoderLattice::putNode(int frame, unsigned long long state,
                                     unsigned short leftContext, int autoPunctIndex) {
    if (autoPunctIndex < 0 || autoPunctIndex > 255) {
        QEL_THROW(IllegalArgumentException,
                  "Illegal autopunct token index (req: 0 <= index < 256)");
    }
    if (frame >= firstNodeOfFrame.size()) firstNodeOfFrame.resize_(frame + 1, kNone);
    for (unsigned int n = firstNodeOfFrame[frame]; n != kNone; n = nodes[n].next) {
        const DecoderNode& node = nodes[n];
        if (node.state == state && node.leftContext == leftContext &&
            node.autoPunctIndex == autoPunctIndex) {
            return n;
        }
    }
    unsigned int n = freeNode;
    if (n != kNone) {
        freeNode = nodes[n].next;
    } else {
        n = static_cast<unsigned int>(nodes.size());
        if (n >= kNone) QEL_THROW(Exception, "DecoderLattice: too many nodes");
        nodes.pushBack(DecoderNode());
    }
    nodes[n] = {.frame = frame,
                .state = state,
                .leftContext = leftContext,
                .autoPunctIndex = static_cast<unsigned char>(autoPunctIndex),
                .next = firstNodeOfFrame[frame]};
    firstNodeOfFrame[frame] = n;
    return n;
}

unsigned int DecoderLattice::getNode(int frame, unsigned long long state) const {
    if (frame < 0 || frame >= firstNodeOfFrame.size()) return kNone;
    unsigned int n = firstNodeOfFrame[frame];
    while (n != kNone && nodes[n].state != state) n = nodes[n].next;
    return n;
}

unsigned int DecoderLattice::putArc(unsigned int node, int entry, int mpx, ModelScore cost,
                                    const TrellisToken* tokens, unsigned int n,
                                    unsigned int stride) {
    for (unsigned int i = 0; i < n; ++i) {
        const std::uint32_t from = tokens[i * stride].index();
        if (from != kNone && nodes[from].fanIn == 0xFFFFFF) {
            QEL_THROW(Exception, "DecoderNode fan in overflow");
        }
    }
    unsigned int a = freeArc;
    if (a != kNone) {
        freeArc = arcs[a].next;
    } else {
        a = static_cast<unsigned int>(arcs.size());
        if (a >= kNone) QEL_THROW(Exception, "DecoderLattice: too many arcs");
        arcs.pushBack(DecoderArc());
    }
    DecoderArc& arc = arcs[a];
    arc.entry = entry;
    arc.mpx = mpx;
    arc.cost = cost;
    arc.tokens.ensureCapacity(n);
    for (unsigned int i = 0; i < n; ++i) {
        arc.tokens.pushBack(tokens[i * stride]);
        const std::uint32_t from = arc.tokens.back().index();
        if (from != kNone) ++nodes[from].fanIn;
    }
    arc.next = nodes[node].firstArc;
    nodes[node].firstArc = a;
    return a;
}

int DecoderLattice::removeNode(unsigned int node, const Array<bool>& keep) {
    if (!isRemovable(node, keep)) return 0;
    Array<unsigned int> open{node};
    int removedN = 0;
    while (!open.empty()) {
        const unsigned int n = open.back();
        open.resize(open.size() - 1);
        if (!isRemovable(n, keep)) continue;
        for (unsigned int a = nodes[n].firstArc; a != kNone;) {
            DecoderArc& arc = arcs[a];
            for (const TrellisToken& token : arc.tokens) {
                const std::uint32_t from = token.index();
                if (from == kNone) continue;
                if (nodes[from].fanIn > 0) --nodes[from].fanIn;
                if (isRemovable(from, keep)) open.pushBack(from);
            }
            const unsigned int next = arc.next;
            arc.tokens.resize(0);
            arc.next = freeArc;
            freeArc = a;
            a = next;
        }
        unsigned int* link = &firstNodeOfFrame[nodes[n].frame];
        while (*link != n) link = &nodes[*link].next;
        *link = nodes[n].next;
        nodes[n] = DecoderNode();
        nodes[n].next = freeNode;
        freeNode = n;
        ++removedN;
    }
    return removedN;
}

void DecoderLattice::cleanUp(const Array<bool>& keep) {
    for (int n = 1; n < nodes.size(); ++n) removeNode(static_cast<unsigned int>(n), keep);
}

unsigned int DecoderLattice::findBestPredecessorArc(unsigned int node, int rightContext,
                                                    const HmmMultiplexer& multiplexer,
                                                    TrellisToken& token, ModelScore& score) const {
    unsigned int best = kNone;
    score = WORSTSCORE;
    for (unsigned int a = nodes[node].firstArc; a != kNone; a = arcs[a].next) {
        const DecoderArc& arc = arcs[a];
        const TrellisToken& t = arc.tokens[multiplexer.at(arc.mpx).getClassSlots()[rightContext]];
        if (!t.isReachable() || arc.cost + t.score >= score) continue;
        best = a;
        token = t;
        score = arc.cost + t.score;
    }
    return best;
}

}  // namespace QEL
