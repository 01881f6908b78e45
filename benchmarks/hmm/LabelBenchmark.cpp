/*
 * Times the filling of a label with 2,000 changes and the walks over it by frame and by inst.
 */
#include <benchmark/benchmark.h>

#include "hmm/LabelItemIterator.h"

namespace QEL {
namespace {

/// A minute of speech with a change in every third frame.
constexpr int kFrameN = 6000;

void fill(Label& label) {
    for (int t = 0; t < kFrameN; t += 3) {
        LabelItem& item = label[label.addFrame(t)];
        // The state runs through 0, 1, 2, so an inst begins at every ninth frame and a word at
        // every 45th: frame 45 has state 0, inst 5 and word 45.
        item.state = static_cast<std::int8_t>(t / 3 % 3);
        if (item.state != 0) continue;
        item.inst = static_cast<unsigned short>(t % 40);
        if (t % 45 == 0) item.word = static_cast<unsigned int>(t);
    }
}

void fillLabel(benchmark::State& state) {
    for (auto _ : state) {
        const Ref<Label> label(new Label("", kFrameN));
        fill(*label);
        benchmark::DoNotOptimize(label.get());
    }
    state.SetItemsProcessed(state.iterations() * kFrameN / 3);
}
BENCHMARK(fillLabel);

void walkLabel(benchmark::State& state) {
    const Ref<Label> label(new Label("", kFrameN));
    fill(*label);
    const Ref<LabelItemIterator> cursor = label->begin();
    for (auto _ : state) {
        // The walk before left the cursor at the end, so it has to go back first.
        cursor->setFrame(0);
        while (cursor->nextFrame()) {
        }
        cursor->setFrame(0);
        while (cursor->nextInst()) {
        }
    }
    state.SetItemsProcessed(state.iterations() * kFrameN);
}
BENCHMARK(walkLabel);

}  // namespace
}  // namespace QEL
