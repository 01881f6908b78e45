/*
 * Puts plain C functions in front of the filter object, so that a host needs only an opaque
 * pointer. `createFilter` takes the one reference that `disposeFilter` gives back, and with the
 * last reference the filter is deleted. The calls that take a filter return 0 when it is null and
 * otherwise pass the work on to it.
 */
#include "filter/Filter.h"

#include <new>

#include "filter/ResultFilter.h"

namespace {

using namespace filter;

// The longest property name has 48 characters, so with this room `copyText` can't cut one short in
// `getPropertyName`, which doesn't look at its result.
constexpr int kMinNameBuffer = 64;

}  // namespace

IResultFilter* createFilter(const wchar_t* mode) {
    ResultFilter* filter = nullptr;
    try {
        filter = new ResultFilter;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    filter->incrRefCount();
    if (isText(mode, L"pre")) {
        filter->setProperty(L"DelimiterInsertionEnabled", L"1");
        filter->setProperty(L"Delimiter2InsertionEnabled", L"1");
        filter->setProperty(L"FillerDeletionEnabled", L"0");
        filter->setProperty(L"SpaceInsertionEnabled", L"0");
    } else if (isText(mode, L"post")) {
        filter->setProperty(L"NumberTranslationEnabled", L"0");
    }
    return filter;
}

int disposeFilter(IResultFilter* filter) {
    if (!filter) return 0;
    filter->decrRefCount();
    return 1;
}

int translate(IResultFilter* filter, const wchar_t* text, wchar_t* out, int len) {
    return filter ? filter->translate(text, out, len) : 0;
}

int setProperty(IResultFilter* filter, const wchar_t* name, const wchar_t* value) {
    return filter && name ? filter->setProperty(name, value ? value : L"") : 0;
}

int getProperty(IResultFilter* filter, const wchar_t* name, wchar_t* buf, int len) {
    if (!filter || !name || !buf || len < 1) return 0;
    return copyText(viewOf(filter->getProperty(name)), buf, len) ? 1 : 0;
}

int getNumOfProperty() { return FilterProperties::getCount(); }

int getPropertyName(int index, wchar_t* buf, int len) {
    if (!buf) return -1;
    if (len < kMinNameBuffer) return -3;
    if (index < 1 || index > FilterProperties::getCount()) return -2;
    copyText(FilterProperties::getName(index), buf, len);
    return 1;
}
