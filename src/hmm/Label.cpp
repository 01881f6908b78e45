#include "hmm/Label.h"

#include <algorithm>
#include <cstdlib>

#include "base/Exception.h"
#include "base/Log.h"
#include "base/StringBuffer.h"
#include "feature/Feature.h"
#include "hmm/LabelFilter.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/LabelMap.h"

namespace QEL {

namespace {

constexpr int kStoredFields = LabelItem::kState | LabelItem::kInst | LabelItem::kWord;

void logStart(int frame) {
    if (frame > 0) {
        *Log::getInfo() << "WARNING: label starts at offset " << frame
                        << ", skipping feature frames\n";
    }
}

void logDifference(int labelN, int n, const char* what) {
    if (labelN == n) return;
    *Log::getInfo() << "WARNING: " << (std::abs(labelN - n) <= 2 ? "small" : "large")
                    << " difference between " << what << "= " << n
                    << " and label length= " << labelN << "\n";
}

bool isReal(int model, const ModelerFeature& modeler) {
    // The number behind the last model is the wildcard's.
    return model != INDEXNULL && model < modeler.getModelN();
}

}  // namespace

void detail::writeLabelHeader(ObjectOutputStream* out, const Class* cls) {
    out->write('O');
    out->write(cls->name);
}

void detail::readLabelHeader(ObjectInputStream* in, const Class* expected) {
    if (in->readByte() != 'O') {
        QEL_THROW(Exception,
                  "skipReferenceHeaderWithValue() cannot load save format (expected value, not a "
                  "reference)");
    }
    const String name = in->readString();
    if (name == expected->name) return;
    QEL_THROW(Exception, "skipReferenceHeaderWithValue() got non-matching class name " + name +
                             " but expected " + expected->name);
}

Label::Label(const String& name, int frameN, const LabelMap* map)
    : Label(name, frameN, map->getHmmMap().get(), map->getInstMap().get()) {}

Label* Label::newInstance(const String& name, int frameN, LabelMap* map) {
    const int known = map->forName(name);
    if (known != INDEXNULL) return map->map().valueAt(known).get();
    const Ref<Label> label(new Label(name, frameN, map));
    map->put(name, label.get());
    return label.get();
}

const Ref<AbstractInstMap>& Label::getInstMap() const {
    if (!units_) {
        QEL_THROW(NullPointerException, "Label::getInstMap No AbstractInstMap defined");
    }
    return units_;
}

int Label::positionOf(int frame) const {
    const LabelItem* at =
        std::lower_bound(items_.begin(), items_.end(), frame,
                         [](const LabelItem& item, int frame) { return item.frame < frame; });
    return static_cast<int>(at - items_.begin());
}

int Label::addFrame(int frame) {
    if (frame < 0 || frame >= frameN_) {
        QEL_THROW(IndexOutOfBoundsException, "Frame index out of bounds.");
    }
    const int i = positionOf(frame);
    if (i < items_.size() && items_[i].frame == frame) return i;
    LabelItem item;
    item.frame = frame;
    items_.insert(items_.begin() + i, item);
    ++changeN_;
    return i;
}

void Label::clear(int from, int to) {
    if (from < 0 || to < from || from >= frameN_) {
        QEL_THROW(IndexOutOfBoundsException, "Frame index out of bounds.");
    }
    // `to` may be the highest int, but is then no frame, so `to + 1` fits.
    const int end = to < frameN_ ? positionOf(to + 1) : items_.size();
    items_.removeElements(items_.begin() + positionOf(from), items_.begin() + end);
    ++changeN_;
}

Ref<LabelItemIterator> Label::begin() const {
    return new LabelItemIterator(const_cast<Label*>(this), hmms_.get(), units_.get(), 0);
}

template <class Word, class Unit>
String Label::toText(Word wordText, Unit unitText) const {
    StringBuffer text("<Label name=\"");
    text->append(name_);
    text->append("\"");
    if (frameN_ != INDEXNULL) text->append_(" frameN=\"%d\"", frameN_);
    text->append(">");
    for (const LabelItem& item : items_) {
        const int ids = item.itemIDs();
        text->append_("\n<LabelItem frame=\"%d\"", item.frame);
        const auto add = [&](const char* name, const String& value) {
            text->append_(" %s=\"", name);
            text->append(value);
            text->append("\"");
        };
        if (ids & LabelItem::kWord) add("word", wordText(item.word));
        if (ids & LabelItem::kState) add("state", String::valueOf(int{item.state}));
        if (ids & LabelItem::kInst) add("inst", unitText(item.inst));
        text->append("/>");
    }
    text->append("</Label>");
    return text;
}

String Label::toString() const {
    return toText([](unsigned int word) { return "@" + String::valueOf(static_cast<int>(word)); },
                  [](unsigned short unit) { return "@" + String::valueOf(int{unit}); });
}

String Label::toString(const LabelMap* map) const {
    return toText([&](unsigned int word) { return map->getVocab()->getWord(word).toXml(); },
                  [&](unsigned short unit) { return map->getInstMap()->toString(unit); });
}

template <class Centre>
void Label::mapUnits(HmmMap* map, const char* failure, Centre contextOf) {
    ++changeN_;
    int k = 0;
    for (LabelItem& item : items_) {
        if (item.inst == InstIndexNULL) {
            item.hmm = INDEXNULL;
            continue;
        }
        const Context* context = contextOf(k++);
        const int hmm = map->put(context);
        if (hmm == INDEXNULL) {
            QEL_THROW(IndexOutOfBoundsException, failure + context->toString(units_.get()));
        }
        item.hmm = hmm;
    }
}

void Label::mapHmms(HmmMap* map, unsigned short state) {
    if (!map) QEL_THROW(IllegalArgumentException, "HmmMap is not defined.");
    const Ref<ContextSegment> segment =
        begin()->contextSegment(state, map->getMaxLeftXWContext(), map->getMaxRightXWContext());
    AbstractInstMap* units = map->getTopoMap()->getInstMap().get();
    if (units_ != units) segment->mapInstIndexes(getInstMap().get(), units);
    mapUnits(map, "No valid Hmm found for context", [&](int k) {
        segment->setOffset(-k);
        return segment.get();
    });
    hmms_ = map;
}

void Label::mapHmms(HmmMap* map, unsigned short state, unsigned short first, unsigned short last) {
    if (!map) QEL_THROW(IllegalArgumentException, "HmmMap is not defined.");
    const Ref<ContextSegment> segment = begin()->contextSegment(
        state, first, last, map->getMaxLeftXWContext(), map->getMaxRightXWContext());
    if (units_ != map->getTopoMap()->getInstMap()) {
        QEL_THROW(Exception, "Label.mapHmms potential InstMap mismatch");
    }
    mapUnits(map, "No valid Hmm found for context:", [&](int k) {
        segment->setOffset(-(k + 1));
        return segment.get();
    });
}

void Label::mapHmms(unsigned short state) { mapHmms(checkedCast<HmmMap>(hmms_.get()), state); }

void Label::mapHmms(unsigned short state, unsigned short first, unsigned short last) {
    mapHmms(checkedCast<HmmMap>(hmms_.get()), state, first, last);
}

ModelerFeature* Label::requireModeler() const {
    if (!hmms_ || !hmms_->getModeler()) {
        QEL_THROW(IllegalStateException, "No Modeler defined.");
    }
    return hmms_->getModeler().get();
}

float Label::modelAccu(Feature* feature, LabelFilter* filter) {
    ModelerFeature* modeler = requireModeler();
    if (!feature->nextFrame()) {
        *Log::getInfo() << "WARNING: empty feature stream, skipping\n";
        return 0;
    }
    const Ref<LabelItemIterator> cursor = begin();
    const int first = cursor->getFrame();
    logStart(first);
    while (feature->getCurrentFrameX() < first && feature->nextFrame()) {
    }
    const Ref<FeatureFrame> frame(new FeatureFrame);  // The models may write to it.
    double sum = 0;
    int accumulated = 0;
    int t = 0;
    do {
        const int model = cursor->getModel();
        if (isReal(model, *modeler)) {
            *frame = *feature->getCurrentFrame();
            const double weight = filter ? filter->gamma(cursor.get()) : 1.0;
            modeler->modelAccu(frame.get(), t, model, ModelScore(weight));
            sum += weight;
            ++accumulated;
        } else {
            *Log::getInfo() << "INFO: no model index at frame " << t << "\n";
        }
        ++t;
    } while (cursor->nextFrame() && feature->nextFrame());
    while (feature->nextFrame()) ++t;
    logDifference(frameN_, t, "recording length");
    logDifference(frameN_, accumulated, "accumulated frames");
    return static_cast<float>(sum);
}

Array<float> Label::modelScore(Feature* feature, LabelFilter* filter) {
    ModelerFeature* modeler = requireModeler();
    const Ref<LabelItemIterator> cursor = begin();
    const int first = cursor->getFrame();
    logStart(first);
    while (feature->getCurrentFrameX() < first) {
        if (!feature->nextFrame()) return {0.0f, 0.0f};
    }
    const Ref<FeatureFrame> frame(new FeatureFrame);  // The models may write to it.
    double scoreSum = 0;
    double weightSum = 0;
    int t = 0;
    do {
        const int model = cursor->getModel();
        if (isReal(model, *modeler)) {
            *frame = *feature->getCurrentFrame();
            const double weight = filter ? filter->gamma(cursor.get()) : 1.0;
            ModelScore score = WORSTSCORE;
            modeler->modelScore(frame.get(), t, &model, &score, 1);
            weightSum += weight;
            scoreSum += weight * score.raw() / 256;
        }
        ++t;
    } while (cursor->nextFrame() && feature->nextFrame());
    return {static_cast<float>(scoreSum), static_cast<float>(weightSum)};
}

void Label::put(Inducer* topoInducer, Inducer* inducer, LabelFilter* filter) {
    for (const Ref<LabelItemIterator> cursor = begin(); !cursor->isNull(); cursor->nextState()) {
        auto weight = static_cast<float>(cursor->getStateLength());
        if (filter) weight *= static_cast<float>(filter->gamma(cursor.get()));
        inducer->put(cursor->getContext(topoInducer).get(), INDEXNULL, weight);
    }
}

void Label::mapIndices(const LabelMap* map) const {
    for (const LabelItem& item : items_) map->numberUnit(item.inst);
}

void Label::mapInstIndexes(AbstractInstMap* units) {
    const AbstractInstMap* from = getInstMap().get();
    Array<LabelItem> items(items_);
    for (LabelItem& item : items) item.inst = AbstractInstMap::mapInstIndex(from, item.inst, units);
    items_.swap(items);
    ++changeN_;
    units_ = units;
}

// name, a flag, version, frames, items with their frame, fields, state, unit and word
void Label::saveFormatTn31(ObjectOutputStream* out, const LabelMap* map) const {
    detail::writeLabelHeader(out, classInfo());
    out->write(name_);
    out->write(false);
    out->write(kVersion);
    out->write(frameN_);
    out->write(items_.size());
    for (const LabelItem& item : items_) {
        const int ids = item.itemIDs() & kStoredFields;
        out->write(item.frame);
        out->write(static_cast<signed char>(ids));
        if (ids & LabelItem::kState) out->write(item.state);
        if (ids & LabelItem::kInst) map->getUnitMapper().writeShort(out, item.inst);
        if (ids & LabelItem::kWord) out->write(map->getVocab()->getWord(item.word));
    }
}

Ref<Label> Label::loadFormatTn31(ObjectInputStream* in, Vocab* vocab,
                                 IndexMapper<unsigned short>& units,
                                 const Array<unsigned int>& words) {
    detail::readLabelHeader(in, classInfo());
    const String name = in->readString();
    if (in->readBoolean()) QEL_THROW(NotImplementedException, "no longer implemented.");
    const int version = in->readByte();
    const int frameN = in->readInt();
    const int itemN = in->readCount();
    if (version < kVersion && frameN >= 65536) {
        *Log::getInfo() << "WARNING: corrupted old-format label found with " << frameN
                        << " > 65535 frames found\n";
    }
    const Ref<Label> label(new Label(name, frameN));
    // Old files keep only 16 bits of a frame.
    long long offset = 0;
    long long previous = -1;
    for (int n = itemN; n > 0; --n) {
        if (version < 0 || version > kVersion) QEL_THROW(IOException, "Unsupported format.");
        long long frame;
        if (version == kVersion) {
            frame = in->readInt();
            if (frame < 0) QEL_THROW(IOException, "Label: negative frame");
        } else {
            frame = static_cast<unsigned short>(in->readShort()) + offset;
            if (frame < previous) {
                offset += 65536;
                frame += 65536;
                *Log::getInfo() << "WARNING: fix old-format label by increase frame offset to "
                                << static_cast<int>(offset) << " at frame "
                                << static_cast<int>(frame) << "\n";
            }
        }
        previous = frame;
        const int ids = in->readByte();
        LabelItem& item =
            (*label)[label->addFrame(static_cast<int>(std::min<long long>(frame, INT_MAX)))];
        if (ids & LabelItem::kState) item.state = in->readByte();
        if (ids & LabelItem::kInst) item.inst = units.readShort(in);
        if (!(ids & LabelItem::kWord)) continue;
        if (version > 0) {
            item.word = vocab->put(in->readString());
            continue;
        }
        const int word = in->readInt();
        if (word == INDEXNULL) continue;
        if (word < 0 || word >= words.size()) QEL_THROW(IOException, "Label: no such word");
        item.word = words[word];
    }
    return label;
}

}  // namespace QEL
