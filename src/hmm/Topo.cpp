#include "hmm/Topo.h"

#include "base/StringBuffer.h"
#include "hmm/ScoreCache.h"
#include "hmm/TopoMap.h"
#include "hmm/TrellisStep.h"

namespace QEL {

namespace {

String nameOf(const TopoMap* map, unsigned short unit) {
    const AbstractInstMap* units = map->getInstMap().get();
    if (unit == InstIndexNULL || !units) return "(null)";
    return units->toString(unit);
}

}  // namespace

String TrellisToken::toString() const {
    if (!isReachable()) return "<TrellisToken/>";
    StringBuffer text("<TrellisToken score=\"");
    text->append(score);
    text->append_("\" index=\"%u\" dur=\"%u\"/>", index(), dur());
    return text;
}

// --- Topo

Topo::Topo(ObjectInputStream* in) : name(in->readString()) {
    const bool partial = in->readByte() == 'T';
    QEL_ASSERT(!partial);
    readAsUShortArray(in, insts);
    // Alignments store a state in a signed byte.
    if (insts.empty() || insts.size() > 127) QEL_THROW(IOException, "Topo: impossible state count");
}

String Topo::toString(TopoMap*) const { return name; }

TinyScore Topo::normalizeAndEvaluate(const int*, TinyTrellisToken*, int, const ScoreCache&,
                                     TinyScore) const {
    QEL_THROW(NotImplementedException, "Topo.normalizeAndEvaluate");
}

void detail::appendHead(StringBuffer& text, const char* elementAndAttribute, const String& name) {
    text->append_("<%s=\"", elementAndAttribute);
    text->append(name);
    text->append("\"");
}

void detail::appendCost(StringBuffer& text, const char* name, ModelScore cost) {
    if (cost == ModelScore(0)) return;
    text->append_(" %s=\"", name);
    text->append(cost);
    text->append("\"");
}

void detail::appendStates(StringBuffer& text, const TopoMap* map,
                          const Array<unsigned short>& insts) {
    for (unsigned short unit : insts) {
        if (map) {
            text->append(nameOf(map, unit));
            text->append("\n");
        } else {
            text->append_(" @%u\n", unsigned{unit});
        }
    }
}

void detail::appendStateItems(StringBuffer& text, const char* element, const TopoMap* map,
                              const Array<unsigned short>& insts) {
    for (unsigned short unit : insts) {
        if (map) {
            text->append_("<%s>\n", element);
            text->append(nameOf(map, unit));
            text->append_("\n</%s>", element);
        } else {
            text->append_("<%s inst=\"%u\"/>", element, unsigned{unit});
        }
    }
}

const Array<unsigned short>& Topo::getStateArray() const {
    if (insts.empty() || insts[0] == InstIndexNULL) QEL_THROW(Exception, "Topo.getStateArray");
    return insts;
}

ModelScore detail::limitCost(ModelScore cost) {
    return min(cost, ModelScore::fromRaw(WORSTSCORE.raw() - 1));
}

void Topo::write(ObjectOutputStream* out, const Array<unsigned short>& insts) const {
    out->write(name);
    out->write(false);
    writeAsUShortArray(out, insts);
    writeCosts(out);
}

void readAsUShortArray(ObjectInputStream* in, Array<unsigned short>& array) { read(in, array); }

void writeAsUShortArray(ObjectOutputStream* out, const Array<unsigned short>& array) {
    write(out, array);
}

// --- TopoFwd

TopoFwd::TopoFwd(const String& name, const Array<unsigned short>& insts, ModelScore loopCost,
                 ModelScore fwdCost)
    : Topo(name, insts) {
    setCosts(loopCost, fwdCost);
}

TopoFwd::TopoFwd(ObjectInputStream* in) : Topo(in) {
    ModelScore loop, fwd;
    readItem(in, loop);
    readItem(in, fwd);
    setCosts(loop, fwd);
}

void TopoFwd::setCosts(ModelScore loopCost, ModelScore fwdCost) {
    this->loopCost_ = detail::limitCost(loopCost);
    this->fwdCost_ = detail::limitCost(fwdCost);
    tinyLoopCost_ = TinyScore(this->loopCost_);
    tinyFwdCost_ = TinyScore(this->fwdCost_);
}

TopoFwd* TopoFwd::newInstance(const String& name, const Array<unsigned short>& insts,
                              ModelScore loopCost, ModelScore fwdCost, TopoMap* map) {
    return map->findOrPut<TopoFwd>(name,
                                   [&] { return new TopoFwd(name, insts, loopCost, fwdCost); });
}

void TopoFwd::writeCosts(ObjectOutputStream* out) const {
    out->write(loopCost_);
    out->write(fwdCost_);
}

String TopoFwd::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, "TopoFwd name", name);
    detail::appendCost(text, "loopCost", loopCost_);
    detail::appendCost(text, "fwdCost", fwdCost_);
    text->append(">\n");
    detail::appendStates(text, map, insts);
    text->append("</TopoFwd>");
    return text;
}

ModelScore TopoFwd::evaluate(const int* models, TrellisToken* tokens, int n,
                             const ScoreCache& cache) const {
    if (n <= 1 || !tokens[0].isReachable()) return WORSTSCORE;
    return evaluateReached(models, tokens, n, cache.getScores());
}

TinyScore TopoFwd::normalizeAndEvaluate(const int* models, TinyTrellisToken* tokens, int n,
                                        const ScoreCache& cache, TinyScore norm) const {
    return detail::stepForward(detail::TinyTokens{cache.getScores(), norm}, models, tokens, n,
                               tinyLoopCost_, tinyFwdCost_);
}

// --- SkipCosts

SkipCosts::SkipCosts(const char* owner, int stateN, ModelScore loopCost, ModelScore fwdCost,
                     ModelScore skipCost)
    : costs_(3u * static_cast<unsigned>(stateN)),
      tinyCosts_(3u * static_cast<unsigned>(stateN)),
      owner_(owner) {
    for (int s = 0; s < stateN; ++s) {
        setLoopCost(s, loopCost);
        setFwdCost(s, fwdCost);
        setSkipCost(s, skipCost);
    }
}

void SkipCosts::readTable(ObjectInputStream* in) {
    const int n = in->readCount();
    for (int i = 0; i < n; ++i) {
        ModelScore cost;
        readItem(in, cost);
        set(position(i / 3, i % 3, "setLoopCost"), cost);
    }
}

int SkipCosts::position(int s, int kind, const char* operation) const {
    if (s < 0 || s >= costs_.size() / 3) {
        QEL_THROW(IllegalArgumentException,
                  std::string(owner_) + ":" + operation + "() No such state index.");
    }
    return 3 * s + kind;
}

void SkipCosts::set(int position, ModelScore cost) {
    costs_[position] = detail::limitCost(cost);
    tinyCosts_[position] = TinyScore(costs_[position]);
}

void SkipCosts::appendItems(StringBuffer& text, const TopoMap* map,
                            const Array<unsigned short>& insts) const {
    for (int s = 0; s < insts.size(); ++s) {
        text->append_("<%sItem", owner_);
        if (!map) text->append_(" inst=\"%u\"", unsigned{insts[s]});
        detail::appendCost(text, "loopCost", getLoopCost(s));
        detail::appendCost(text, "fwdCost", getFwdCost(s));
        detail::appendCost(text, "skipCost", getSkipCost(s));
        if (map) {
            text->append(">\n");
            text->append(nameOf(map, insts[s]));
            text->append_("\n</%sItem>", owner_);
        } else {
            text->append("/>\n");
        }
    }
}

// --- TopoSkip

TopoSkip::TopoSkip(const String& name, const Array<unsigned short>& insts, ModelScore loopCost,
                   ModelScore fwdCost, ModelScore skipCost)
    : Topo(name, insts), SkipCosts("TopoSkip", insts.size(), loopCost, fwdCost, skipCost) {}

TopoSkip::TopoSkip(ObjectInputStream* in)
    : Topo(in), SkipCosts("TopoSkip", insts.size(), ModelScore(0), ModelScore(0), ModelScore(0)) {
    readTable(in);
}

TopoSkip* TopoSkip::newInstance(const String& name, const Array<unsigned short>& insts,
                                ModelScore loopCost, ModelScore fwdCost, ModelScore skipCost,
                                TopoMap* map) {
    return map->findOrPut<TopoSkip>(
        name, [&] { return new TopoSkip(name, insts, loopCost, fwdCost, skipCost); });
}

String TopoSkip::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, "TopoSkip name", name);
    text->append(">\n");
    appendItems(text, map, insts);
    text->append("</TopoSkip>");
    return text;
}

ModelScore TopoSkip::evaluate(const int* models, TrellisToken* tokens, int n,
                              const ScoreCache& cache) const {
    return detail::stepSkip(detail::PlainTokens{cache.getScores()}, models, tokens, n,
                            costs_.data());
}

TinyScore TopoSkip::normalizeAndEvaluate(const int* models, TinyTrellisToken* tokens, int n,
                                         const ScoreCache& cache, TinyScore norm) const {
    return detail::stepSkip(detail::TinyTokens{cache.getScores(), norm}, models, tokens, n,
                            tinyCosts_.data());
}

// --- TopoStrictlyFwd

TopoStrictlyFwd* TopoStrictlyFwd::newInstance(const String& name,
                                              const Array<unsigned short>& insts, TopoMap* map) {
    return map->findOrPut<TopoStrictlyFwd>(name, [&] { return new TopoStrictlyFwd(name, insts); });
}

String TopoStrictlyFwd::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, map ? "TopoStrictlyFwd id" : "TopoStrictlyFwd name", name);
    text->append(">\n");
    detail::appendStateItems(text, "TopoStrictlyFwdItem", map, insts);
    text->append("</TopoStrictlyFwd>");
    return text;
}

ModelScore TopoStrictlyFwd::evaluate(const int* models, TrellisToken* tokens, int n,
                                     const ScoreCache& cache) const {
    return detail::stepStrictlyForward(detail::PlainTokens{cache.getScores()}, models, tokens, n);
}

}  // namespace QEL
