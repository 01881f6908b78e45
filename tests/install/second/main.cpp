// Uses the installed library and its own one side by side: before RECOGNIZERS

#include <cstdio>
#include <cstring>
#include <cwchar>

#include "base/String.h"
#include "client/vevezuroz.h"
#include "filter/Filter.h"
#include "recognition/RecognizerSync.h"
#include "recognition/ResourceManager.h"
#include "recognition/TessaronInit.h"

namespace {

// Counts the expectations that didn't hold. main() returns it, so the exit code is 0 only if all
// of them held.
int failures = 0;

// Reports and goes on, so one run shows every broken expectation.
void expect(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    ++failures;
}

void expectFilter() {
    // The filter is created, given its language, used and disposed of in this order. Words are
    // separated by bars: "i" gets its capital, "twelve" becomes "12 twelve", and a full stop is
    // added as a word of its own. The 100 passed to translate() is the size of the buffer.
    IResultFilter* const filter = createFilter(L"pre");
    setProperty(filter, L"Language", L"en");
    wchar_t text[100] = L"";
    translate(filter, L"i|have|twelve", text, 100);
    expect(std::wcscmp(text, L"I|have|12 twelve|.") == 0, "The filter writes another text.");
    disposeFilter(filter);
}

void expectClasses(const char* recognizers) {
    QEL::TessaronInit();
    QEL::RecognizerSync::registerClassForDeserialization();
    const auto resources = QEL::ResourceManager::construct(recognizers);
    const auto recognizer = QEL::RecognizerSync::construct("en", resources.get());
    const QEL::Ref<QEL::IRecognizerContext> context = recognizer->getContexts()[0];
    // The cast needs the class information of an object made by the library to match the one this
    // program sees.
    expect(QEL::dynamicCast<QEL::IRecognizerContextGrammar>(context),
           "A context has lost its class.");
    const QEL::Ref<QEL::RefObject> properties(new QEL::Properties);
    // The result isn't needed; the call is made for its check of an object created on this side.
    QEL::checkedCast<QEL::Properties>(properties.get());
}

}  // namespace

int main(int, char** argv) try {
    expect(std::strcmp(getHostVersion(), "host") == 0, "The host answers with another version.");
    expect(std::strcmp(orvGetVersion(), "host") != 0,
           "The library answers with the host's version.");
    // Ten times the four letters of "host". The sum runs through the String and List of names.cpp,
    // so it depends on the program using its own classes.
    expect(sumUp(10) == 40, "The host can't count.");
    expectFilter();
    expectClasses(argv[1]);
    return failures;
} catch (const QEL::Exception& e) {
    std::fprintf(stderr, "%s: %s\n", e.getName(), e.message());
    return 1;
}
