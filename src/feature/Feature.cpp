/*
 * Gives each processing stage a ring of computed frames, and passes operations on the top stage to
 * all stages below it. A reader calls pull, which runs the source's nextFrame until the frame
 * exists; that nextFrame gets its own input first and then takes a slot through nextOutput. The
 * ring overwrites its oldest frame, so readers announce through requestCacheSize how many they
 * need. currentFrameX_ and cacheSlot_ move together, and emptyCache sets both to FrameIndexNULL.
 */
#include "feature/Feature.h"

#include <algorithm>

#include "base/Log.h"
#include "base/StringBuffer.h"

namespace QEL {

String FeatureFrame::toString() const {
    StringBuffer text(64);
    // Values are fixed-point with 16 fractional bits: 98304 prints as 1.5.
    for (int value : values_) text->append_("%15.5f  ", value / 65536.0);
    text->append("\n");
    return text;
}

Feature::Feature() {
    // There is one slot from the start and the cache only grows, so its size can serve as a
    // divisor.
    cacheFrames_.pushBack(new FeatureFrame);
    cacheFrameX_.pushBack(FrameIndexNULL);
}

int Feature::getLastAvailableFrameX(bool& ended) {
    const Array<Ref<Feature>> sources = getSourceFeatures();
    if (sources.empty()) {
        QEL_THROW(Exception, "Illegal use of default impl Feature::getLastAvailableFrameX");
    }
    int last = sources[0]->getLastAvailableFrameX(ended);
    for (int i = 1; i < sources.size(); ++i) {
        bool otherEnded = false;
        // A frame needs all sources, so the slowest one counts, and the end is reached only when
        // all have ended.
        last = std::min(last, sources[i]->getLastAvailableFrameX(otherEnded));
        ended = ended && otherEnded;
    }
    return last;
}

int Feature::slotOf(int frameX) const {
    if (frameX < 0 || frameX > currentFrameX_) return -1;
    const int age = currentFrameX_ - frameX;
    if (age >= cacheFrames_.size()) return -1;
    // With 4 slots and frame 9 in slot 1, frame 7 is 2 older and lies in slot 1 - 2 + 4 = 3. The
    // stored index is compared as well, because that slot may be empty after the cache has grown.
    const int slot = cacheSlot_ - age + (cacheSlot_ < age ? cacheFrames_.size() : 0);
    return cacheFrameX_[slot] == frameX ? slot : -1;
}

Ref<FeatureFrame> Feature::getCachedFrame(int frameX) {
    if (currentFrameX_ == FrameIndexNULL || frameX > currentFrameX_) {
        QEL_THROW(IllegalStateException, "Requested frame not yet computed");
    }
    const int slot = slotOf(frameX);
    if (slot >= 0) return cacheFrames_[slot];

    const auto n = static_cast<unsigned>(cacheFrames_.size());
    // Just for the message: the slot that the frame's index falls on. Adding n keeps the
    // difference from dropping below 0.
    const unsigned line = (static_cast<unsigned>(frameX) + n + static_cast<unsigned>(cacheSlot_) -
                           static_cast<unsigned>(currentFrameX_) % n) %
                          n;
    const Ref<IWriter> err = Log::getErr();
    *err << "Feature cache mod=" << cacheFrames_.size() << " line=" << static_cast<int>(line)
         << " f=" << currentFrameX_ << " c=" << cacheSlot_ << " req=" << frameX << "\n";
    for (int i = 0; i < cacheFrameX_.size(); ++i) {
        *err << "cache[" << i << "] -> " << cacheFrameX_[i] << "\n";
    }
    QEL_THROW(IllegalStateException, "Requested frame no longer cached " + std::to_string(frameX) +
                                         "/" + std::to_string(currentFrameX_));
}

const Ref<FeatureFrame>& Feature::getCurrentFrame() const {
    if (currentFrameX_ == FrameIndexNULL) {
        QEL_THROW(IllegalStateException,
                  "Current frame-index is FrameIndexNULL, call 'nextFrame' first!");
    }
    return cacheFrames_[cacheSlot_];
}

void Feature::emptyCache() {
    // The frame objects stay for reuse and the cache keeps its size, so readers needn't send their
    // requests again.
    std::fill(cacheFrameX_.begin(), cacheFrameX_.end(), FrameIndexNULL);
    cacheSlot_ = currentFrameX_ = FrameIndexNULL;
}

bool Feature::resetFeature(IAudioStream*, bool) {
    emptyCache();
    return false;
}

void Feature::getFeatureDependencies(Array<Ref<Feature>>& out) {
    out.pushBack(this);
    Array<Feature*> visited;
    for (int i = 0; i < out.size(); ++i) {
        Feature* stage = out[i].get();
        if (!pushBackUnique(visited, stage)) continue;
        for (const Ref<Feature>& source : stage->getSourceFeatures()) {
            // Moved to the end, since a stage that several others read has to stand behind all of
            // them.
            const int k = find(out, source);
            if (k >= 0) {
                out.removeElement(out.begin() + k);
                // The removal moves the current stage one place to the front, and i follows it.
                if (k <= i) --i;
            }
            out.pushBack(source);
        }
    }
}

namespace {

/// Visits all stages, sources before the stages that read them.
template <class F>
void forEachStage(Feature* top, F f) {
    Array<Ref<Feature>> stages;
    top->getFeatureDependencies(stages);
    for (int i = stages.size() - 1; i >= 0; --i) f(stages[i].get());
}

}  // namespace

void Feature::reset(IAudioStream* stream, bool flag) {
    bool accepted = false;
    // resetFeature stands to the left of ||, so stages that come after an accepting one are reset,
    // too.
    forEachStage(this,
                 [&](Feature* stage) { accepted = stage->resetFeature(stream, flag) || accepted; });
    if (!accepted) {
        QEL_THROW(IllegalArgumentException,
                  "None of the source features can process given ISampleStream, wrong format? "
                  "Typically this is a caused by mismatched sampling rates, or by feeding DSR "
                  "streams into a non-DSR recognizer. ");
    }
}

unsigned int Feature::getSupportedFrameRate(const IAudioStream* stream) {
    unsigned int rate = 0;
    forEachStage(this, [&](Feature* stage) {
        // A 0 is no answer; if several stages give a rate, the last one visited wins.
        if (const unsigned int r = stage->getSupportedFrameRateFeature(stream)) rate = r;
    });
    return rate;
}

void Feature::setProfile(Properties* profile) {
    forEachStage(this, [&](Feature* stage) { stage->setFeatureProfile(profile); });
}

void Feature::updateProfile(Properties* profile) {
    forEachStage(this, [&](Feature* stage) { stage->updateFeatureProfile(profile); });
}

void Feature::getProperties(Properties* properties) {
    forEachStage(this, [&](Feature* stage) { stage->getFeatureProperties(properties); });
}

void Feature::resetRandomSeed(double seed) {
    forEachStage(this, [&](Feature* stage) { stage->setRandomSeed(seed); });
}

void Feature::requestCacheSize(const Feature* requester, unsigned int minN,
                               unsigned int lookahead) {
    resizeFrameCache(minN);
    const unsigned int own = requester ? requester->getLookaheadN() : 0;
    // What the requester keeps besides its own lookahead counts as behind: 501 frames with 500 of
    // them ahead leave 1.
    const CacheRequest request{requester, lookahead, minN > own ? minN - own : 0};
    CacheRequest* known =
        std::find_if(cacheRequests_.begin(), cacheRequests_.end(),
                     [&](const CacheRequest& r) { return r.requester == requester; });
    if (known != cacheRequests_.end()) {
        // Nothing has changed, so the sources know, too.
        if (known->lookahead == lookahead && known->behind == request.behind) return;
        *known = request;
    } else {
        cacheRequests_.pushBack(request);
    }
    // Two readers, one looking 500 frames ahead and one 0, each with 1 behind, need 500 + 1 + 1 =
    // 502 slots.
    unsigned int farthest = 0;
    unsigned int behind = 0;
    for (const CacheRequest& r : cacheRequests_) {
        farthest = std::max(farthest, r.lookahead);
        behind = std::max(behind, r.behind);
    }
    // A reader may be as far ahead as another one still looks back, so frames for both are kept.
    if (cacheRequests_.size() > 1) resizeFrameCache(farthest + behind + 1);
    // A stage that is read ahead has to read its sources farther ahead by as much, so the farthest
    // lookahead is added on the way down.
    for (const Ref<Feature>& source : getSourceFeatures()) {
        source->requestCacheSize(this, getReqCacheN(), getLookaheadN() + farthest);
    }
}

String Feature::getPropertyName(const String& key) const {
    return name_.isNull() ? key : name_ + "." + key;
}

FeatureFrame* Feature::getNextCacheFrame() {
    if (currentFrameX_ == FrameIndexNULL) {
        currentFrameX_ = cacheSlot_ = 0;
    } else {
        ++currentFrameX_;
        cacheSlot_ = (cacheSlot_ + 1) % cacheFrames_.size();
    }
    // The slot counts as the current frame before its values are there. A nextFrame therefore has
    // to make sure of its input before it takes a slot, or a failure would leave an unfilled frame
    // behind.
    cacheFrameX_[cacheSlot_] = currentFrameX_;
    return cacheFrames_[cacheSlot_].get();
}

int* Feature::nextOutput(unsigned int n) {
    FeatureFrame* frame = getNextCacheFrame();
    // Slots are reused and may hold old values, so the caller has to fill all n.
    frame->resize(n);
    return frame->values();
}

void Feature::resizeFrameCache(unsigned int n) {
    const int oldSize = cacheFrames_.size();
    const int added = static_cast<int>(n) - oldSize;
    if (added <= 0) return;
    // Works on copies, so that both change or none when memory is short.
    Array<Ref<FeatureFrame>> frames(cacheFrames_);
    Array<int> frameX(cacheFrameX_);
    for (int i = 0; i < added; ++i) frames.pushBack(new FeatureFrame);
    frameX.resize_(static_cast<int>(n), FrameIndexNULL);
    if (cacheSlot_ != FrameIndexNULL) {
        // The empty slots go right behind the newest frame.
        for (int k = oldSize - 1; k > cacheSlot_; --k) {
            // Slots with frames 3, 4, 2 and two new ones become 3, 4, empty, empty, 2, so counting
            // back from frame 4 still finds frame 2. Going from the end down keeps an index from
            // being overwritten before it has moved.
            std::swap(frames[k], frames[k + added]);
            frameX[k + added] = std::exchange(frameX[k], FrameIndexNULL);
        }
    }
    cacheFrames_ = std::move(frames);
    cacheFrameX_ = std::move(frameX);
}

bool Feature::pull(Feature* source, int frameX) {
    // Another reader may have taken the source past frameX already. Then nothing runs, and the
    // frame has to come from the cache.
    while (source->currentFrameX_ == FrameIndexNULL || source->currentFrameX_ < frameX) {
        if (!source->nextFrame()) return false;
    }
    return true;
}

Ref<Feature> Feature::readSource(ObjectInputStream* in) {
    Ref<Feature> source;
    readNonNull(in, source);
    return source;
}

int SingleSourceFeature::getLastAvailableFrameX_(bool& ended, int framesAhead) {
    const int x = source_->getLastAvailableFrameX(ended);
    // At a stream's end frames go out without their full lookahead, so nothing is taken off.
    // Before that, frame 499 with 500 ahead means that no frame is ready.
    if (ended || x == FrameIndexNULL) return x;
    return x < framesAhead ? FrameIndexNULL : x - framesAhead;
}

}  // namespace QEL
