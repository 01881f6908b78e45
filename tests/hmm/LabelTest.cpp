#include <gtest/gtest.h>

#include <random>

#include "base/IWriter.h"
#include "base/Log.h"
#include "base/MessageOf.h"
#include "base/StreamBytes.h"
#include "feature/Feature.h"
#include "hmm/HmmWorld.h"
#include "hmm/LabelFilter.h"
#include "hmm/LabelItemIterator.h"
#include "hmm/LabelMap.h"

namespace QEL {
namespace {

constexpr unsigned int kNoWord = VOCABINDEXNULL;
constexpr unsigned short kNoUnit = InstIndexNULL;

LabelItem item(int frame, unsigned int word, unsigned short inst, int hmm, int state) {
    LabelItem item;
    item.frame = frame;
    item.word = word;
    item.inst = inst;
    item.hmm = hmm;
    item.state = static_cast<std::int8_t>(state);
    return item;
}

void fill(Label& label, std::initializer_list<LabelItem> items) {
    for (const LabelItem& i : items) label[label.addFrame(i.frame)] = i;
}

std::string framesOf(const Label& label) {
    std::string text;
    for (int i = 0; i < label.getSize(); ++i) text += std::to_string(label[i].frame) + " ";
    return text;
}

/// Collects the engine's messages while this object exists.
struct InfoLog {
    InfoLog() { Log::setInfo(writer.get()); }
    ~InfoLog() { Log::setInfo(nullptr); }
    std::string text() const { return writer->toString().utf8(); }

    Ref<StringWriter> writer = StringWriter::construct();
};

TEST(Label, keepsItsItemsInOrder) {
    const Ref<Label> label(new Label("x", 10));
    for (int frame : {8, 5, 2}) EXPECT_EQ(label->addFrame(frame), 0);
    (*label)[1].state = 2;
    EXPECT_EQ(label->addFrame(5), 1);
    EXPECT_EQ((*label)[1].state, 2);
    EXPECT_EQ(label->addFrame(9), 3);
    for (int frame : {-1, 10}) EXPECT_THROW(label->addFrame(frame), IndexOutOfBoundsException);

    const struct {
        int from, to;
        const char* left;
    } cases[] = {{5, 5, "2 8 9 "}, {3, 4, "2 5 8 9 "}, {3, 110, "2 "}, {0, 8, "9 "}};
    for (const auto& c : cases) {
        const Ref<Label> copy(new Label(*label));
        copy->clear(c.from, c.to);
        EXPECT_EQ(framesOf(*copy), c.left);
    }
    EXPECT_THROW(label->clear(5, 4), IndexOutOfBoundsException);
    EXPECT_THROW(label->clear(10, 11), IndexOutOfBoundsException);
    EXPECT_THROW(label->clear(-1, 1), IndexOutOfBoundsException);
}

TEST(Label, cursorsCarryWhatIsGoingOn) {
    const Ref<Label> label(new Label("x", 12));
    fill(*label, {item(1, 7, 3, 12, 0), item(4, kNoWord, kNoUnit, INDEXNULL, 1),
                  item(9, kNoWord, 5, 20, 0)});
    const Ref<LabelItemIterator> cursor = label->begin();
    const auto state = [&] {
        return std::to_string(cursor->getFrame()) + ": " + std::to_string(cursor->getWord()) + " " +
               std::to_string(cursor->getInst()) + " " + std::to_string(cursor->getHmm()) + " " +
               std::to_string(cursor->getState()) + " for " +
               std::to_string(cursor->getStateLength());
    };
    for (int round = 0; round < 2; ++round) {
        cursor->setFrame(6);
        EXPECT_EQ(state(), "6: 7 3 12 1 for 5");
        cursor->setFrame(9);
        EXPECT_EQ(state(), "9: 7 5 20 0 for 3");
        cursor->setFrame(3);
        EXPECT_EQ(state(), "3: 7 3 12 0 for 3");
    }
    EXPECT_TRUE(cursor->nextState());
    EXPECT_EQ(cursor->getFrame(), 4);
    EXPECT_FALSE(cursor->nextWord());
    EXPECT_FALSE(cursor->next());
    EXPECT_EQ(messageOf([&] { cursor->getFrame(); }), "Iterator is null");
    cursor->setFrame(2);
    EXPECT_TRUE(cursor->nextInst());
    EXPECT_EQ(state(), "9: 7 5 20 0 for 3");
    EXPECT_TRUE(cursor->setIndex(1));
    EXPECT_EQ(state(), "4: 7 3 12 1 for 5");
    EXPECT_THROW(cursor->setFrame(0), IndexOutOfBoundsException);
    EXPECT_THROW(cursor->setFrame(12), IndexOutOfBoundsException);
    cursor->setFrame(10);
    EXPECT_TRUE(cursor->nextFrame());
    EXPECT_FALSE(cursor->nextFrame());
    EXPECT_TRUE(cursor->isNull());
    EXPECT_TRUE(Ref<Label>(new Label("empty", 3))->begin()->isNull());

    // Changes that were made elsewhere are seen from the next state or frame on.
    cursor->setIndex(0);
    cursor->setInst(6);
    (*label)[0].word = 8;
    EXPECT_EQ(cursor->getInst(), 3);
    cursor->nextState();
    EXPECT_EQ(state(), "4: 8 6 12 1 for 5");
    (*label)[1].inst = 9;
    cursor->nextFrame();
    EXPECT_EQ(state(), "5: 8 9 12 1 for 5");
}

/// A feature for labels in which each frame has one model.
class CountingFeature : public Feature {
public:
    explicit CountingFeature(int frameN) : frameN(frameN) { requestMinCacheSize(1); }
    bool nextFrame() override {
        if (wantedFrameX() >= frameN) return false;
        const int frame = wantedFrameX();
        *nextOutput(1) = frame;
        return true;
    }
    unsigned int getDimN() const override { return 1; }
    Array<Ref<Feature>> getSourceFeatures() const override { return {}; }
    float getFramesPerSecond() const override { return 100; }
    void write(ObjectOutputStream*) const override {}

    int frameN;
};

class AccuModeler : public build::FunctionModeler {
public:
    using FunctionModeler::FunctionModeler;
    void modelAccu(FeatureFrame* frame, int frameIndex, int model, ModelScore weight) override {
        text += std::to_string((*frame)[0]) + "/" + std::to_string(frameIndex) + ":" +
                std::to_string(model) + "*" + std::to_string(weight.raw()) + " ";
    }
    std::string text;
};

class HalfFilter : public LabelFilter {
public:
    double gamma(LabelItemIterator*) override { return 0.5; }
};

TEST(Label, feedsItsFramesToTheModels) {
    std::mt19937 random(1);
    const HmmWorld world(random);
    const Ref<AccuModeler> modeler(
        new AccuModeler(3, [](int frame, int model) { return ModelScore(10 * frame + model); }));
    const Ref<HmmSet> hmms(new HmmSet(world.topos.get(), modeler.get()));
    // The wildcard's model is in the second state.
    const int hmm = hmms->put((*world.topos)[0].get(), Array<int>{2, 3});
    const Ref<Label> label(new Label("x", 4, hmms.get(), world.units.get()));
    fill(*label, {item(1, kNoWord, 0, hmm, 0), item(3, kNoWord, kNoUnit, INDEXNULL, 1)});

    const InfoLog log;
    const Ref<HalfFilter> half(new HalfFilter);
    EXPECT_EQ(label->modelAccu(Ref<Feature>(new CountingFeature(7)).get(), half.get()), 1.0f);
    EXPECT_EQ(modeler->text, "1/0:2*128 2/1:2*128 ");
    EXPECT_EQ(log.text(),
              "WARNING: label starts at offset 1, skipping feature frames\n"
              "INFO: no model index at frame 2\n"
              "WARNING: small difference between recording length= 6 and label length= 4\n"
              "WARNING: small difference between accumulated frames= 2 and label length= 4\n");
    EXPECT_EQ(label->modelScore(Ref<Feature>(new CountingFeature(7)).get(), half.get()),
              (Array<float>{0.5f * 2 + 0.5f * 12, 1.0f}));

    const Ref<LabelItemIterator> cursor = label->begin();
    const Ref<FeatureFrame> frame(new FeatureFrame(1));
    EXPECT_EQ(cursor->modelAccu(frame.get()), 1.0f);
    EXPECT_TRUE(cursor->nextModel());
    EXPECT_EQ(cursor->modelAccu(frame.get()), 0.0f);
    (*label)[1].state = 2;
    cursor->setIndex(1);
    EXPECT_EQ(messageOf([&] { cursor->getModel(); }),
              "LabelItemIterator::getModel State index > hmm size:2 >= 2Inst Name: a");
}

TEST(LabelFilter, takesUnitsWithOrWithoutAnAttribute) {
    const Ref<ImmutableInstMap> units = build::makeInstMap(
        {{"voiced", {"no", "yes"}}, {"place", {"a", "b", "c"}}}, {{"s", {0, 0}}, {"z", {1, 0}}});
    const Ref<Label> label(new Label("x", 2, nullptr, units.get()));
    fill(*label, {item(0, kNoWord, 0, INDEXNULL, 0), item(1, kNoWord, 1, INDEXNULL, 0)});
    for (bool useMatching : {false, true}) {
        const Ref<LabelFilter> filter(
            new LabelFilterAttribBinary("voiced", units.get(), useMatching));
        const Ref<LabelItemIterator> cursor = label->begin();
        EXPECT_EQ(filter->gamma(cursor.get()), useMatching ? 0.0 : 1.0);
        cursor->next();
        EXPECT_EQ(filter->gamma(cursor.get()), useMatching ? 1.0 : 0.0);
    }
    const Ref<AttribMap> attribs(new AttribMap);
    AttribClass::newInstance("place", attribs.get());
    AttribBinary::newInstance("voiced", attribs.get());
    const Ref<LabelFilter> other(new LabelFilterAttribBinary("voiced", attribs.get(), true));
    EXPECT_EQ(other->toString(),
              "<LabelFilterAttribBinary attribName=\"voiced\" useMatching=\"T\"/>");
    EXPECT_EQ(messageOf([&] { LabelFilterAttribBinary("x", attribs.get(), true); }),
              "No attribute 'x' defined in AttribMap.");
    EXPECT_EQ(messageOf([&] { LabelFilterAttribBinary("place", attribs.get(), true); }),
              "Attribute 'place' is not binary.");
    EXPECT_THROW(LabelFilterAttribBinary("place", units.get(), true), IllegalArgumentException);
    EXPECT_THROW(LabelFilterAttribBinary("x", units.get(), true), IllegalArgumentException);
}

std::string textOf(const Context& context) {
    std::string text = std::to_string(context.begin()) + ":";
    for (short o = context.begin(); o < context.end(); ++o) {
        text += " " + std::to_string(context.getAt(o));
    }
    return text;
}

class SampleInducer : public build::FunctionInducer {
public:
    using FunctionInducer::FunctionInducer;
    int put(const Context* context, int model, float weight) override {
        EXPECT_EQ(model, INDEXNULL);
        samples += textOf(*context) + " in " + std::to_string(context->getState()) + " * " +
                   std::to_string(static_cast<int>(weight)) + "\n";
        return INDEXNULL;
    }
    std::string samples;
};

TEST(Label, showsUnitsAmongTheirNeighbours) {
    std::mt19937 random(2);
    const HmmWorld world(random);
    const Ref<Label> label(new Label("x", 9, nullptr, world.units.get()));
    fill(*label, {item(0, 1, 0, INDEXNULL, 0), item(2, kNoWord, kNoUnit, INDEXNULL, 1),
                  item(3, kNoWord, 1, INDEXNULL, 0), item(5, 2, 2, INDEXNULL, 0)});
    const Ref<SampleInducer> samples(
        new SampleInducer(world.units.get(), world.modeler.get(), 1, nullptr));
    const Ref<Inducer> topoInducer(new build::FunctionInducer(
        world.units.get(), world.topos.get(), 1, [](const FlatContext&) { return 0; }));
    label->put(topoInducer.get(), samples.get(), nullptr);
    EXPECT_EQ(samples->samples,
              "0: 0 1 in 8 * 2\n0: 0 1 in 9 * 1\n-1: 0 1 2 in 8 * 2\n-1: 1 2 in 8 * 4\n");

    const Ref<ContextSegment> framed = label->begin()->contextSegment(kNoUnit, 6, 7, 1, 1);
    const char* expected[] = {"0: 6 0", "-1: 6 0 1", "-1: 0 1 2", "-1: 1 2 7", "-1: 2 7"};
    for (short i = 0; i < 5; ++i) {
        framed->setOffset(static_cast<short>(-i));
        EXPECT_EQ(textOf(*framed), expected[i]);
    }
}

TEST(Label, findsTheHmmsOfItsUnits) {
    std::mt19937 random(3);
    const HmmWorld world(random);
    for (int round = 0; round < 20; ++round) {
        const Ref<Label> label(new Label("x", 100, world.map.get(), world.units.get()));
        Array<Array<unsigned short>> words;
        int frame = 0;
        for (unsigned int w = 0; w < 5; ++w) {
            words.pushBack({});
            for (unsigned n = 1 + random() % 4; n > 0; --n) {
                const auto unit = static_cast<unsigned short>(random() % 8);
                const bool isFirst = words.back().empty();
                words.back().pushBack(unit);
                fill(*label, {item(frame, isFirst ? w : kNoWord, unit, INDEXNULL, 0),
                              item(frame + 1, kNoWord, kNoUnit, 99, 1)});
                frame += 2;
            }
        }
        const auto check = [&](unsigned short first, unsigned short last) {
            int i = 0;
            for (int w = 0; w < words.size(); ++w) {
                const unsigned short left = w > 0 ? words[w - 1].back() : first;
                const unsigned short right = w + 1 < words.size() ? words[w + 1][0] : last;
                for (int u = 0; u < words[w].size(); ++u, i += 2) {
                    const Hmm& hmm = *(*world.map)[(*label)[i].hmm];
                    std::string text = hmm.getTopo()->name.utf8();
                    for (int s : {0, 1}) text += " " + std::to_string(hmm.getModels()[s]);
                    EXPECT_EQ(text, world.hmmOf(words[w], u, left, right));
                    EXPECT_EQ((*label)[i + 1].hmm, INDEXNULL);
                }
            }
        };
        label->mapHmms(InstIndexNULL);
        check(kNoUnit, kNoUnit);
        label->mapHmms(InstIndexNULL, 3, 5);
        check(3, 5);
    }
    // An hour of speech.
    const Ref<Label> hour(new Label("x", 40000, world.map.get(), world.units.get()));
    for (int i = 0; i < 40000; ++i) {
        (*hour)[hour->addFrame(i)].inst = static_cast<unsigned short>(i % 8);
        if (i % 4 == 0) (*hour)[i].word = 0;
    }
    hour->mapHmms(InstIndexNULL);
    EXPECT_EQ((*hour)[39998].hmm, (*hour)[6].hmm);

    const Ref<Label> empty(new Label("x", 1));
    EXPECT_EQ(messageOf([&] { empty->mapHmms(InstIndexNULL); }), "HmmMap is not defined.");
    EXPECT_EQ(messageOf([&] { empty->mapHmms(world.map.get(), InstIndexNULL); }),
              "Iterator is null");
}

struct LabelFile {
    LabelFile() {
        std::mt19937 random(4);
        units = HmmWorld(random).units;
        vocab = VocabBase::construct(true);
        map = new LabelMap(vocab.get(), units.get());
    }

    Ref<ImmutableInstMap> units;
    Ref<Vocab> vocab;
    Ref<LabelMap> map;
};

TEST(LabelMap, storesWordsAndUnitsByName) {
    const LabelFile file;
    file.vocab->put("one");
    file.vocab->put("<two>");
    Label* label = Label::newInstance("u1", 70000, file.map.get());
    EXPECT_EQ(Label::newInstance("u1", 5, file.map.get()), label);
    fill(*label, {item(0, 1, 7, 3, 0), item(4, kNoWord, kNoUnit, INDEXNULL, -1),
                  item(69999, 0, 3, INDEXNULL, 1)});
    EXPECT_STREQ(label->toString().utf8(),
                 "<Label name=\"u1\" frameN=\"70000\">\n"
                 "<LabelItem frame=\"0\" word=\"@1\" state=\"0\" inst=\"@7\"/>\n"
                 "<LabelItem frame=\"4\"/>\n"
                 "<LabelItem frame=\"69999\" word=\"@0\" state=\"1\" inst=\"@3\"/></Label>");

    const std::string bytes = written([&](ObjectOutputStream* out) { file.map->save(out); });
    const std::string expected = written([&](ObjectOutputStream* out) {
        out->write('O');
        out->write("com/velmorantigrix/tessaron/hmm/LabelMap");
        out->write('\1');
        file.units->saveSubset(out, {7, 3});
        out->write(1);
        out->write('O');
        out->write("com/velmorantigrix/tessaron/hmm/Label");
        out->write("u1");
        out->write('F');
        out->write('\2');
        out->write(70000);
        out->write(3);
        out->write(0);
        out->write('\x0D');
        out->write('\0');
        out->write(short{0});
        out->write("<two>");
        out->write(4);
        out->write('\0');
        out->write(69999);
        out->write('\x0D');
        out->write('\1');
        out->write(short{1});
        out->write("one");
    });
    EXPECT_EQ(bytes, expected);

    const LabelFile other;
    other.map->load(streamOver(bytes).get());
    EXPECT_STREQ(other.map->toString().utf8(),
                 "<LabelMap>\n<Label name=\"u1\" frameN=\"70000\">\n"
                 "<LabelItem frame=\"0\" word=\"&lt;two&gt;\" state=\"0\" inst=\"h\"/>\n"
                 "<LabelItem frame=\"4\"/>\n"
                 "<LabelItem frame=\"69999\" word=\"one\" state=\"1\" inst=\"d\"/></Label>\n"
                 "</LabelMap>");
    EXPECT_STREQ(other.map->find("x")->toString().utf8(), "(null)");
    EXPECT_EQ(messageOf([&] { other.map->find("x")->getLabel(); }), "Iterator is null");
    forEachDamage(bytes, [](const std::string& damaged) {
        const LabelFile read;
        read.map->load(streamOver(damaged).get());
        read.map->toString();
    });
}

TEST(LabelMap, readsOldFiles) {
    const auto stored = [](char mapVersion, char flag, char version, std::vector<short> frames) {
        const LabelFile file;
        return written([&](ObjectOutputStream* out) {
            out->write('O');
            out->write("com/velmorantigrix/tessaron/hmm/LabelMap");
            out->write(mapVersion);
            if (mapVersion == 0) {
                out->write(2);
                out->write("one");
                out->write('T');
                out->write("two");
                for (char c : {'F', 'x', 'T'}) out->write(c);
                out->write("ignored");
            }
            file.units->saveSubset(out, {});
            out->write(1);
            out->write('O');
            out->write("com/velmorantigrix/tessaron/hmm/Label");
            out->write("u1");
            out->write(flag);
            out->write(version);
            out->write(70000);
            out->write(static_cast<int>(frames.size()));
            for (short frame : frames) {
                out->write(frame);
                out->write('\x8');
                if (version == 0) {
                    out->write(1);
                } else {
                    out->write("one");
                }
            }
        });
    };
    const std::vector<short> frames{-6, -1, 3};
    for (char version : {0, 1}) {
        const LabelFile file;
        const InfoLog log;
        file.map->load(streamOver(stored(version, 'F', version, frames)).get());
        const Label& label = *file.map->begin()->getLabel();
        EXPECT_EQ(framesOf(label), "65530 65535 65539 ");
        EXPECT_EQ(file.vocab->getWord(label[2].word), version == 0 ? "two" : "one");
        EXPECT_EQ(log.text(),
                  "WARNING: corrupted old-format label found with 70000 > 65535 frames found\n"
                  "WARNING: fix old-format label by increase frame offset to 65536 at frame "
                  "65539\n");
    }
    const struct {
        std::string bytes;
        const char* message;
    } refused[] = {
        {stored(2, 'F', 2, {}), "Unsupported Format."},
        {stored(1, 'F', 3, frames), "Unsupported format."},
        {stored(1, 'T', 1, frames), "no longer implemented."},
        {stored(1, 'F', 0, frames), "Label: no such word"},
    };
    for (const auto& c : refused) {
        EXPECT_EQ(messageOf([&] { LabelFile().map->load(streamOver(c.bytes).get()); }), c.message);
    }
}

TEST(LabelIterator, isStoredWithItsMap) {
    const LabelFile file;
    for (const char* name : {"u1", "u2"}) Label::newInstance(name, 5, file.map.get());
    const Ref<LabelIterator> cursor = file.map->find("u2");
    // The class must be registered so that the inventory can be read.
    ImmutableInstMap::registerClassForDeserialization();
    const std::string bytes = written([&](ObjectOutputStream* out) { cursor->write(out); });
    const Ref<LabelIterator> read = LabelIterator::readAndConstruct(streamOver(bytes).get());
    EXPECT_EQ(read->getIndex(), 1);
    EXPECT_EQ(read->getLabel()->getName(), "u2");
    EXPECT_FALSE(read->next());
}

}  // namespace
}  // namespace QEL
