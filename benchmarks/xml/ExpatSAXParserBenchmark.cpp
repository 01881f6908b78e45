#include <benchmark/benchmark.h>
#include <expat.h>

#include <string>

#include "base/MemoryInputStream.h"
#include "xml/ExpatSAXParser.h"

namespace QEL {
namespace {

/// A grammar of 5 MB. Each item is a name, as from an address book.
const std::string& grammar() {
    static const std::string text = [] {
        std::string grammar = "<grammar xmlns='http://www.w3.org/2001/06/grammar'><one-of>\n";
        for (int i = 0; grammar.size() < 5000000; ++i) {
            grammar += "  <item weight='0." + std::to_string(i) + "'>name number " +
                       std::to_string(i) + " <tag>" + std::to_string(i * 7) + "</tag></item>\n";
        }
        return grammar + "</one-of></grammar>";
    }();
    return text;
}

void parseWithExpat(benchmark::State& state) {
    for (auto _ : state) {
        XML_Parser parser = XML_ParserCreateNS(nullptr, ' ');
        XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
        XML_Parse(parser, grammar().data(), static_cast<int>(grammar().size()), XML_TRUE);
        XML_ParserFree(parser);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<long long>(grammar().size()));
}
BENCHMARK(parseWithExpat)->Unit(benchmark::kMillisecond);

class EmptyHandler : public IContentHandler {
public:
    void characters(const String&) override {}
    void endDocument() override {}
    void endElement(const String&, const String&) override {}
    void startDocument() override {}
    void startElement(const String&, const String&, const IndexMap<int, String, String>&) override {
    }
    void startCDATASection() override {}
    void endCDATASection() override {}
    void comment(const String&) override {}
};

void parseWithExpatSAXParser(benchmark::State& state) {
    const Ref<EmptyHandler> handler(new EmptyHandler);
    for (auto _ : state) {
        const Ref<MemoryInputStream> in =
            MemoryInputStream::construct(grammar().data(), grammar().data() + grammar().size());
        ExpatSAXParser::construct()->parse(in.get(), String(), handler.get(), nullptr);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<long long>(grammar().size()));
}
BENCHMARK(parseWithExpatSAXParser)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace QEL
