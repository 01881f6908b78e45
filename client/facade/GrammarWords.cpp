#include "client/facade/GrammarWords.h"

#include "base/Tokenizer.h"

namespace ORV {

using namespace QEL;

namespace {

Ref<SyntaxTable> wordLineSyntax() {
    static const Ref<SyntaxTable> table = [] {
        const Ref<SyntaxTable> t(new SyntaxTable);
        t->plainSyntax();
        t->setClassOf('"', SyntaxTable::Quote);
        return t;
    }();
    return table;
}

}  // namespace

void addGrammarWords(IReader* text, IDictionary* dictionary, const MessageLog& log) {
    static const String kAddWord = "//addWord";
    int addedN = 0;
    try {
        for (String line = text->getLine(); !line.isNull(); line = text->getLine()) {
            if (!line.startsWith(kAddWord)) {
                if (line.trim().startsWith(kAddWord)) {
                    log.report("WARNING: ignored indented word: ", line.trim());
                }
                continue;
            }
            const String entry = line.substring(kAddWord.length()).trim();
            StringTokenizer tokenizer(entry, wordLineSyntax().get());
            Array<String> tokens;
            while (tokenizer.nextToken() == Tokenizer::kWord)
                tokens.pushBack(tokenizer.getLexeme());
            if (tokens.size() < 2) {
                log.report("WARNING: detected illegal word (missing spoken form): ", line.trim());
                continue;
            }
            Ref<IWord> word;
            if (tokens.size() == 2) {
                word = WordFactory::construct(tokens[0], tokens[1]);
            } else {
                Array<String> prons;
                prons.pushBack(tokens[2]);
                double cost = 0;
                if (tokens.size() == 3) {
                    word = WordFactory::construct(tokens[0], tokens[1], prons);
                } else {
                    if (!tokens[3].getDouble(cost)) {
                        log.report("WARNING: only the first sound counts without quotes: ",
                                   line.trim());
                    }
                    Array<float> costs;
                    costs.pushBack(static_cast<float>(cost));
                    word = WordFactory::construct(tokens[0], tokens[1], prons, costs);
                }
            }
            if (!dictionary->checkWord(word.get())) {
                log.report("WARNING: detected illegal word (illegal spoken form): ", line.trim());
                continue;
            }
            dictionary->addWord(word.get());
            ++addedN;
        }
        log.report("INFO: added ", addedN, " words");
    } catch (...) {
        log.report("ERROR: can't add words [", MessageLog::currentMessage(), "]");
    }
}

}  // namespace ORV
