#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <tuple>

#include "base/Exception.h"
#include "feature/FeatAdc.h"
#include "feature/FeatMerge.h"
#include "feature/FeatPower.h"
#include "recognition/Script.h"
#include "recognition/TinyRecognizer.h"

namespace QEL {
namespace {

using script::Context;
using script::Manner;
using script::Moment;
using script::Stage;

constexpr int kWorst = 0x40000000;
constexpr int kOne = 256;

/// The rules by which contexts compete, written in a simple way for comparison. A frame has 10 ms.
class Rules {
public:
    Rules(const Stage& stage, const std::vector<Manner>& manners, int audioFrameN)
        : stage_(stage), manners_(manners), searchN_(manners.size()), audioFrameN_(audioFrameN) {}

    std::vector<std::string> events;
    bool isProcessing = false;

    void setAudioSource() { frameX_ = carriedMs_ = 0; }

    void decode(int ms, bool finishNow) {
        for (Record& r : active_) {
            if (r.has && isProcessing) {
                isProcessing = false;
                handOver(r);
                return;
            }
        }
        for (Record& r : active_) r.has = false;
        if (!isProcessing) start();
        int frameN = 0;
        if (ms > 0) {
            carriedMs_ += ms;
            frameN = carriedMs_ / 10;
            carriedMs_ %= 10;
        } else if (ms < 0) {
            carriedMs_ = 0;
            frameN = audioFrameN_ + 1;
        }
        const bool decodes = frameN > 0 || finishNow;
        const bool isOver = decodes ? decodeFrames(frameN) || finishNow : active_.empty();
        if (decodes) makeResults(isOver);
        bool isHeld = false;
        for (Record& r : active_) {
            if (r.start > 0 && r.has) {
                isHeld = true;
                continue;
            }
            if (!r.has && !decodes) make(r, true);
            if (r.has) handOver(r);
        }
        if (isOver && !isHeld) isProcessing = false;
    }

private:
    struct Record {
        std::size_t context;
        int search;
        std::size_t place;
        int start = 0;
        long long offset = 0;
        int frameN = 0;
        bool has = false;
        bool isPartial = false;
        int from = 0;
        int to = 0;
        long long key = 0;
        std::vector<int> words{};
    };

    Moment now(const Record& r) const {
        return stage_.script(static_cast<int>(r.context), r.search, r.frameN);
    }
    const Manner& mannerOf(const Record& r) const { return manners_[r.context]; }
    static std::string nameOf(const Record& r) { return "c" + std::to_string(r.context); }

    void handOver(Record& r) {
        r.has = false;
        events.push_back(nameOf(r) + (r.isPartial ? " partial " : " final ") +
                         std::to_string(r.from) + "-" + std::to_string(r.to));
    }

    void start() {
        isProcessing = true;
        utteranceFrameX_ = 0;
        startFrameX_ = frameX_;
        active_.clear();
        pruned_.clear();
        for (std::size_t c = 0; c < manners_.size(); ++c) active_.push_back({c, searchN_[c]++, c});
    }

    static int timeOf(int frames) {
        return static_cast<int>(static_cast<double>(static_cast<float>(frames) / 100.0f) * 1000.0);
    }

    /// Whether the words fit no better than silence.
    bool isSilence(const Record& r) const {
        const Moment m = now(r);
        const auto from = stage_.silence.begin() + r.start;
        return std::any_of(m.words.begin(), m.words.end(), [](int word) { return word != 2; }) &&
               std::accumulate(from, from + m.end + 1, 0LL) <= m.score;
    }

    void make(Record& r, bool isPartial) {
        r.has = isPartial || (now(r).isSentence && !isSilence(r));
        r.isPartial = isPartial;
        r.from = timeOf(startFrameX_) + timeOf(r.start);
        r.to = frameX_ * 10;
    }

    bool decodeFrames(int frameN) {
        for (int i = 0; i < frameN; ++i) {
            if (frameX_ == audioFrameN_) return true;
            for (Record& r : active_) {
                ++r.frameN;
                if (r.start == utteranceFrameX_) {
                    events.push_back(nameOf(r) + " starts at " + std::to_string(frameX_));
                }
            }
            ++frameX_;
            const bool isComplete = (utteranceFrameX_ + 1) % 10 == 0 && check();
            ++utteranceFrameX_;
            if (isComplete) return true;
        }
        return false;
    }

    void makeResults(bool isOver) {
        rank(isOver);
        for (Record& r : active_) {
            if (!r.has && (isOver || r.start == 0)) make(r, !isOver);
        }
        if (!isOver) return;
        const int cut = active_[0].start;
        for (std::size_t i = 1; i < active_.size(); ++i) {
            Record& r = active_[i];
            if (r.start > 0) r.has = false;
            if (cut > 0) r.to = std::min(r.to, (startFrameX_ + cut) * 10);
        }
        for (const Record& r : active_) {
            events.push_back(nameOf(r) + (r.has ? " ends with result" : " ends"));
        }
    }

    bool check() {
        std::sort(active_.begin(), active_.end(),
                  [](const Record& a, const Record& b) { return a.place < b.place; });
        prune();
        rank(false);
        for (std::size_t i = 0; i < active_.size(); ++i) active_[i].place = i;
        const Moment leader = now(active_[0]);
        const long long end = static_cast<long long>(leader.fillerEnd) - leader.fillerCost;
        if (!leader.expanded || leader.best >= kWorst || end >= kWorst ||
            end >= leader.best + 10LL * kOne) {
            return false;
        }
        make(active_[0], false);
        if (active_[0].has) {
            events.push_back(nameOf(active_[0]) + " asked after " +
                             std::to_string(leader.fillerFrameN));
            if (leader.isComplete) return true;
            active_[0].has = false;
        }
        for (const std::size_t c : std::exchange(pruned_, {})) {
            const int wait = manners_[c].revivalFrameN;
            const bool isJudgeBusy =
                manners_[c].hasJudge &&
                std::any_of(active_.begin(), active_.end(),
                            [&](const Record& r) { return mannerOf(r).hasJudge; });
            if (wait > 0 && wait < leader.fillerFrameN && !isJudgeBusy) {
                active_.push_back(
                    {c, searchN_[c]++, active_.size(), utteranceFrameX_ + 1, leader.acoustic});
            } else {
                pruned_.push_back(c);
            }
        }
        return false;
    }

    void prune() {
        const auto scoreOf = [&](const Record& r) {
            const Moment m = now(r);
            return m.best >= kWorst ? kWorst : m.acoustic + r.offset;
        };
        long long best = kWorst;
        float activeBeam = 0;
        for (const Record& r : active_) {
            if (r.start > 0 || scoreOf(r) >= best) continue;
            best = scoreOf(r);
            activeBeam = mannerOf(r).activeBeam;
        }
        for (std::size_t i = 0; i < active_.size() && active_.size() > 1; ++i) {
            const float passiveBeam = mannerOf(active_[i]).passiveBeam;
            const float beam = std::max(activeBeam, passiveBeam);
            if (passiveBeam < 0 ||
                scoreOf(active_[i]) - best <= static_cast<long long>(beam * 256)) {
                continue;
            }
            events.push_back(nameOf(active_[i]) + " ends");
            pruned_.push_back(active_[i].context);
            active_.erase(active_.begin() + static_cast<long>(i));
            return;
        }
    }

    void rank(bool isFinal) {
        if (active_.size() < 2) return;
        std::vector<int> ends;
        for (Record& r : active_) {
            const Moment m = now(r);
            const bool isEmpty = m.words.empty() || (isFinal && !m.isSentence);
            r.words = isEmpty ? std::vector<int>() : m.words;
            r.words.erase(std::remove(r.words.begin(), r.words.end(), 2), r.words.end());
            const auto factor = static_cast<long long>(mannerOf(r).factor * 256);
            r.key = ((isEmpty ? 0 : m.score) * factor >> 8) +
                    static_cast<long long>(mannerOf(r).penalty * 256) + r.offset;
            ends.push_back(r.start + (isEmpty ? 0 : m.end));
        }
        const int maxEnd = std::min(*std::max_element(ends.begin(), ends.end()),
                                    static_cast<int>(stage_.silence.size()) - 1);
        for (std::size_t i = 0; i < active_.size(); ++i) {
            long long padding = 0;
            for (int t = ends[i] + 1; t <= maxEnd; ++t) {
                padding += stage_.silence[static_cast<std::size_t>(t)];
            }
            Record& r = active_[i];
            r.key += static_cast<long long>(mannerOf(r).factor * static_cast<float>(padding));
            if (now(r).best >= kWorst) r.key = kWorst;
        }
        std::sort(active_.begin(), active_.end(), [](const Record& a, const Record& b) {
            return std::tie(a.key, a.place) < std::tie(b.key, b.place);
        });
        if (mannerOf(active_[0]).isDictation && !mannerOf(active_[1]).isDictation &&
            active_[0].words == active_[1].words) {
            std::swap(active_[0], active_[1]);
        }
    }

    const Stage& stage_;
    std::vector<Manner> manners_;
    std::vector<int> searchN_;
    int audioFrameN_;
    std::vector<Record> active_;
    std::vector<std::size_t> pruned_;
    int frameX_ = 0;
    int startFrameX_ = 0;
    int carriedMs_ = 0;
    int utteranceFrameX_ = 0;
};

/// Returns random answers. They are the same for the same arguments.
Moment anyMoment(int seed, int context, int search, int frameN) {
    std::minstd_rand random(
        static_cast<unsigned>(((seed * 31 + context) * 31 + search) * 1009 + frameN + 1));
    random.discard(3);
    const auto upTo = [&](int n) { return static_cast<int>(random() / 7 % (n + 1U)); };
    Moment m{};
    m.best = upTo(30) == 0 ? kWorst : upTo(100 * kOne);
    m.acoustic = upTo(300 * kOne);
    m.expanded = upTo(4) > 0;
    m.fillerCost = upTo(5 * kOne);
    m.fillerEnd = std::min(m.best + m.fillerCost + upTo(14 * kOne), kWorst);
    m.fillerFrameN = upTo(30);
    m.isSentence = upTo(4) > 0;
    m.isComplete = upTo(10) == 0;
    m.score = upTo(200 * kOne);
    m.end = std::max(frameN - 1 - upTo(5), 0);
    if (m.end > 3) m.words.resize(1 + static_cast<std::size_t>(upTo(2)));
    for (int& word : m.words) word = upTo(2);
    return m;
}

/// A feature that only tells the loudness. Contexts that follow a script need no more, and this is
/// fast.
Ref<Feature> loudness() {
    const Ref<Feature> power(new FeatPower(Ref(new FeatAdc(16000, 160, 410)).get()));
    return new FeatMerge({power, power});
}

using RecognizerDecodingTest = script::StageTest;

TEST_F(RecognizerDecodingTest, followsTheRulesWhateverContextsDo) {
    const Ref<RecognizerSync> plain = tinyRecognizer();
    dynamicCast<EngineAcousticNoAdapt>(plain->getEngineAcoustic())->setFeature(loudness().get());
    const Ref<RecognizerSync> shipped = sample::recognizer();
    const Ref<RecognizerSync> recognizers[] = {plain, sample::withScoring(*shipped, 7, false),
                                               sample::withScoring(*shipped, 0, true)};
    int heldN = 0;
    for (int seed = 0; seed < 40; ++seed) {
        use(recognizers[seed % 20 < 2 ? 1 + seed % 20 : 0]);
        const int audioFrameN = countFrames();
        ASSERT_GT(audioFrameN, 100);
        stage.script = [&](int context, int search, int frameN) {
            const bool isTie = frameN % 30 == 0;
            return anyMoment(seed, isTie ? 0 : context, search, frameN);
        };
        std::mt19937 random(static_cast<unsigned>(seed));
        const auto pick = [&](auto... of) {
            const std::vector values{of...};
            return values[random() % values.size()];
        };
        std::vector<Manner> manners(1 + random() % 4);
        for (Manner& m : manners) {
            m.factor = pick(1.0f, 1.0f, 0.75f, 1.2f);
            m.penalty = pick(0.0f, 5.5f, -3.0f);
            m.activeBeam = pick(200.0f, 50.0f);
            m.passiveBeam = pick(200.0f, 20.0f, -1.0f);
            m.revivalFrameN = pick(-1, 1, 12);
            m.isDictation = pick(false, true);
            m.hasJudge = pick(false, false, true);
        }
        addContexts(manners);
        Rules rules(stage, manners, audioFrameN);
        for (int call = 0; call < 60; ++call) {
            if (!rules.isProcessing && (call == 0 || stage.recognizer->isFinished())) {
                setAudioSource();
                rules.setAudioSource();
            }
            const int ms = pick(10, 25, 95, 100, 400, 1000, 0, -1);
            const bool finishNow = random() % 10 == 0;
            const Array<Ref<IRecognizerContext>> heard = stage.recognizer->decode(ms, finishNow);
            rules.decode(ms, finishNow);
            ASSERT_EQ(stage.events, rules.events) << "seed " << seed << " call " << call;
            ASSERT_EQ(stage.recognizer->getState() == IRecognizer::PROCESSING, rules.isProcessing);
            for (int i = 0; i < heard.size(); ++i) {
                const std::string& event = stage.events[stage.events.size() - heard.size() + i];
                ASSERT_EQ(event.substr(0, 2), heard[i]->getName().utf8());
                heldN += rules.isProcessing == false && heard.size() == 1 && manners.size() > 1;
            }
            stage.events.clear();
            rules.events.clear();
        }
    }
    EXPECT_GT(heldN, 0);
}

/// A generator that keeps the words and settings it was given.
class Generator : public IConfidenceGraphGenerator {
public:
    Ref<IConfidenceGraphIterator> createGraph(EngineResultContainer*) override { return nullptr; }
    void setRecognizerContextConfig(RecognizerContextConfig* x) override { config = x; }
    void setDictExt(DictExt* x) override { ext = x; }
    Ref<IConfidenceGraphGenerator> copy() const override { return new Generator(*this); }

    Ref<RecognizerContextConfig> config;
    Ref<DictExt> ext;
};

TEST_F(RecognizerDecodingTest, eachContextHasAGeneratorWithItsWords) {
    use(sample::recognizer());
    judge = new Generator;
    const auto contexts = addContexts({{.hasJudge = true}, {.hasJudge = true}});
    const Ref<Generator> shared(new Generator);
    for (const Ref<Context>& context : contexts) {
        context->setConfidenceGraphGenerator(shared.get());
    }
    for (const Ref<Context>& context : contexts) {
        for (RejectionModel* model :
             {context->getConfidenceEstimator().get(),
              static_cast<RejectionModel*>(context->getConfidenceGraphGenerator().get())}) {
            auto* generator = dynamic_cast<Generator*>(model);
            ASSERT_TRUE(generator);
            EXPECT_EQ(generator->config, context->getConfig());
            EXPECT_EQ(generator->ext,
                      dynamicCast<DictionaryBase>(context->getDictionary())->getDictExt());
        }
    }
    EXPECT_EQ(contexts[0]->getConfidenceGraphGenerator().get(), shared.get());
}

/// A rejection model that notes the calls it gets.
class Diary : public RejectionModel {
public:
    void reset(int frame) override { entries.push_back("begins at " + std::to_string(frame)); }
    void nextFrame(ScoreCache*, int frame) override { entries.push_back(std::to_string(frame)); }

    std::vector<std::string> entries;
};

// Otherwise, the judge would forget the first frame, and with it what was said before.
TEST_F(RecognizerDecodingTest, aSharedJudgeHearsNothingBeforeAllHaveBegun) {
    use(sample::recognizer());
    const Ref<Diary> diary(new Diary);
    judge = diary.get();
    stage.script = [](int, int, int) { return Moment{}; };
    addContexts({{.hasJudge = true}, {.hasJudge = true}});
    setAudioSource();
    stage.recognizer->decode(20, false);
    const std::vector<std::string> expected{"begins at 0", "begins at 0", "0", "0", "1", "1"};
    EXPECT_EQ(diary->entries, expected);
}

TEST_F(RecognizerDecodingTest, isIdleAfterAnExceptionFromAnyHook) {
    use(sample::recognizer());
    stage.script = [](int context, int, int frameN) {
        Moment m{};
        m.expanded = m.isSentence = true;
        m.score = context;
        m.words = {context};
        m.end = frameN - 1;
        return m;
    };
    const auto contexts = addContexts({{}, {}});
    const auto hear = [&] {
        stage.events.clear();
        setAudioSource();
        stage.recognizer->decode(500, false);
        stage.recognizer->decode(-1, false);
        return stage.events;
    };
    const std::vector<std::string> whole = hear();
    ASSERT_GT(whole.size(), 10u);
    for (const char* hook : {"getDecoder", "firstFrame", "registerModels", "nextFrame",
                             "isComplete", "endOfUtterance", "setResult"}) {
        contexts[0]->breakAt(hook);
        EXPECT_THROW(hear(), Exception) << hook;
        EXPECT_EQ(stage.recognizer->getState(), IRecognizer::IDLE) << hook;
        for (const Ref<Context>& context : contexts) {
            EXPECT_FALSE(context->isResultAvailable()) << hook;
            EXPECT_TRUE(context->isActive()) << hook;
        }
        EXPECT_EQ(hear(), whole) << hook;
    }
}

TEST_F(RecognizerDecodingTest, aHugeFactorPutsAContextLast) {
    use(sample::recognizer());
    stage.script = [](int context, int, int frameN) {
        Moment m{};
        m.isSentence = true;
        m.score = 100 * kOne;
        m.words = {context};
        m.end = frameN - (context == 0 ? 9 : 1);
        return m;
    };
    addContexts({{.factor = 1e30f}, {}});
    setAudioSource();
    const Array<Ref<IRecognizerContext>> heard = stage.recognizer->decode(500, false);
    ASSERT_EQ(heard.size(), 2);
    EXPECT_STREQ(heard[0]->getName().utf8(), "c1");
}

TEST_F(RecognizerDecodingTest, wordsAreFinalOnceTheLeadIs) {
    use(sample::recognizer());
    stage.script = [](int context, int, int frameN) {
        Moment m{};
        m.acoustic = context * frameN * kOne;
        m.words = {context};
        m.end = frameN - 1;
        return m;
    };
    const std::vector<Ref<Context>> contexts =
        addContexts({{.activeBeam = 30}, {.passiveBeam = 30}});
    setAudioSource();
    stage.recognizer->decode(200, false);
    EXPECT_EQ(contexts[0]->getFinalizedTokenN(), 0);
    stage.recognizer->decode(0, false);
    EXPECT_EQ(contexts[0]->getFinalizedTokenN(), 0) << "without new frames";
    stage.recognizer->decode(200, false);
    EXPECT_FALSE(contexts[1]->isResultAvailable());
    EXPECT_EQ(contexts[0]->getFinalizedTokenN(), 1);
}

TEST(EngineResultContainer, endsOnTheTimeLineOfTheSource) {
    const Ref<EngineResultContainer> result(new EngineResultContainer(
        nullptr, nullptr, nullptr, 1000, 150, 100, true, nullptr, nullptr));
    EXPECT_EQ(result->getEndTime(), 1500);
    for (const auto& [limit, end] : {std::pair(120, 1200), {151, 1500}, {-1, 1500}}) {
        result->setResultFrameN(limit);
        EXPECT_EQ(result->getEndTime(), end) << limit;
    }
    result->firstFrameX = 20;
    result->setResultFrameN(120);
    EXPECT_EQ(result->getEndTime(), 1400) << "limits count from the utterance's first frame";
}

}  // namespace
}  // namespace QEL
