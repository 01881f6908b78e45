#include "hmm/TopoDur.h"

#include "base/StringBuffer.h"
#include "hmm/ScoreCache.h"
#include "hmm/TopoMap.h"
#include "hmm/TrellisStep.h"

namespace QEL {

namespace {

constexpr int kDurationN = 256;

ModelScore checked(ModelScore penalty, const char* what) {
    if (penalty < ModelScore(0)) {
        QEL_THROW(IllegalArgumentException, std::string("Illegal negative ") + what + " penalty");
    }
    return penalty;
}

}  // namespace

// --- TopoDur

TopoDur::TopoDur(const String& name, const Array<unsigned short>& insts)
    : Topo(name, insts),
      incrPenalty_(kDurationN, ModelScore(0)),
      exitPenalty_(kDurationN, ModelScore(0)) {}

TopoDur::TopoDur(ObjectInputStream* in)
    : Topo(in), incrPenalty_(kDurationN, ModelScore(0)), exitPenalty_(kDurationN, ModelScore(0)) {}

template <class Base, class Incr, class Exit>
void TopoDur::setPenalties_(Base base, Incr incr, Exit exit) {
    basePenalty_ = checked(base(), "base");
    for (int d = 0; d < kDurationN; ++d) {
        incrPenalty_[d] = checked(incr(static_cast<unsigned char>(d)), "incremental");
        exitPenalty_[d] = checked(exit(static_cast<unsigned char>(d)), "exit");
    }
}

void TopoDur::setPenalties(const DurModel& model) {
    setPenalties_([&] { return model.basePenalty(); },
                  [&](unsigned char d) { return model.incrPenalty(d); },
                  [&](unsigned char d) { return model.exitPenalty(d); });
}

void TopoDur::readDurPenalties(ObjectInputStream* in) {
    const auto next = [&](auto...) { return ModelScore(in->readDouble()); };
    setPenalties_(next, next, next);
}

void TopoDur::writeDurPenalties(ObjectOutputStream* out) const {
    const auto write = [&](ModelScore penalty) { out->write(penalty.raw() * 0.00390625); };
    write(basePenalty_);
    for (int d = 0; d < kDurationN; ++d) {
        write(incrPenalty_[d]);
        write(exitPenalty_[d]);
    }
}

detail::TimedTokens TopoDur::timed(const ScoreCache& cache) const {
    return {{cache.getScores()}, basePenalty_, incrPenalty_.data(), exitPenalty_.data()};
}

void TopoDur::appendPenalties(StringBuffer& text) const {
    text->append("basePenalty=\"");
    text->append(basePenalty_);
    const auto appendTable = [&](const char* name, const Array<ModelScore>& penalties) {
        text->append_("\"\n%s=\"", name);
        for (ModelScore penalty : penalties) {
            text->append(penalty);
            text->append(" ");
        }
    };
    appendTable("incrPenaltyA", incrPenalty_);
    appendTable("exitPenaltyA", exitPenalty_);
    text->append("\"\n");
}

// --- TopoDurFwd

TopoDurFwd::TopoDurFwd(const String& name, const Array<unsigned short>& insts, float loopCost,
                       float fwdCost)
    : TopoDur(name, insts),
      fwdCost_(detail::limitCost(ModelScore(fwdCost))),
      loopCost_(detail::limitCost(ModelScore(loopCost))) {}

TopoDurFwd::TopoDurFwd(ObjectInputStream* in) : TopoDur(in) {
    readItem(in, loopCost_);
    readItem(in, fwdCost_);
    loopCost_ = detail::limitCost(loopCost_);
    fwdCost_ = detail::limitCost(fwdCost_);
    readDurPenalties(in);
}

TopoDurFwd* TopoDurFwd::newInstance(const String& name, const Array<unsigned short>& insts,
                                    float loopCost, float fwdCost, TopoMap* map) {
    return map->findOrPut<TopoDurFwd>(
        name, [&] { return new TopoDurFwd(name, insts, loopCost, fwdCost); });
}

// costs, penalties
void TopoDurFwd::writeCosts(ObjectOutputStream* out) const {
    out->write(loopCost_);
    out->write(fwdCost_);
    writeDurPenalties(out);
}

String TopoDurFwd::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, "TopoDurFwd name", name);
    text->append(" loopCost=\"");
    text->append(loopCost_);
    text->append("\" fwdCost=\"");
    text->append(fwdCost_);
    text->append("\">\n");
    appendPenalties(text);
    detail::appendStates(text, map, insts);
    text->append("</TopoDurFwd>");
    return text;
}

ModelScore TopoDurFwd::evaluate(const int* models, TrellisToken* tokens, int n,
                                const ScoreCache& cache) const {
    return min(detail::stepForward(timed(cache), models, tokens, n, loopCost_, fwdCost_),
               WORSTSCORE);
}

// --- TopoDurSkip

TopoDurSkip::TopoDurSkip(const String& name, const Array<unsigned short>& insts, float loopCost,
                         float fwdCost, float skipCost)
    : TopoDur(name, insts),
      SkipCosts("TopoDurSkip", insts.size(), ModelScore(loopCost), ModelScore(fwdCost),
                ModelScore(skipCost)) {}

TopoDurSkip::TopoDurSkip(ObjectInputStream* in)
    : TopoDur(in),
      SkipCosts("TopoDurSkip", insts.size(), ModelScore(0), ModelScore(0), ModelScore(0)) {
    readTable(in);
    readDurPenalties(in);
}

TopoDurSkip* TopoDurSkip::newInstance(const String& name, const Array<unsigned short>& insts,
                                      float loopCost, float fwdCost, float skipCost, TopoMap* map) {
    return map->findOrPut<TopoDurSkip>(
        name, [&] { return new TopoDurSkip(name, insts, loopCost, fwdCost, skipCost); });
}

// costs, penalties
void TopoDurSkip::writeCosts(ObjectOutputStream* out) const {
    writeTable(out);
    writeDurPenalties(out);
}

String TopoDurSkip::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, "TopoDurSkip name", name);
    text->append(">\n");
    appendItems(text, map, insts);
    appendPenalties(text);
    text->append("</TopoDurSkip>");
    return text;
}

ModelScore TopoDurSkip::evaluate(const int* models, TrellisToken* tokens, int n,
                                 const ScoreCache& cache) const {
    return detail::stepSkip(timed(cache), models, tokens, n, costs_.data());
}

// --- TopoDurStrictlyFwd

TopoDurStrictlyFwd* TopoDurStrictlyFwd::newInstance(const String& name,
                                                    const Array<unsigned short>& insts,
                                                    TopoMap* map) {
    return map->findOrPut<TopoDurStrictlyFwd>(name,
                                              [&] { return new TopoDurStrictlyFwd(name, insts); });
}

String TopoDurStrictlyFwd::toText(const TopoMap* map) const {
    StringBuffer text;
    detail::appendHead(text, map ? "TopoDurStrictlyFwd id" : "TopoDurStrictlyFwd name", name);
    text->append(">\n");
    detail::appendStateItems(text, "TopoDurStrictlyFwdItem", map, insts);
    appendPenalties(text);
    text->append("</TopoDurStrictlyFwd>");
    return text;
}

ModelScore TopoDurStrictlyFwd::evaluate(const int* models, TrellisToken* tokens, int n,
                                        const ScoreCache& cache) const {
    return detail::stepStrictlyForward(timed(cache), models, tokens, n);
}

}  // namespace QEL
