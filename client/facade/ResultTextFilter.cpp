#include "client/facade/ResultTextFilter.h"

#include <algorithm>
#include <vector>

#include "base/Array.h"
#include "client/facade/PropertyText.h"
#include "filter/Filter.h"

using namespace QEL;

namespace ORV {

namespace {

std::vector<wchar_t> toWide(const String& text) {
    const Array<wchar_t> units = text.toUtf16();
    std::vector<wchar_t> wide(units.begin(), units.end());
    wide.push_back(0);
    return wide;
}

void set(IResultFilter& filter, const String& name, const String& value, const MessageLog* log) {
    if (filter.setProperty(toWide(name).data(), toWide(value).data()) || !log) return;
    log->report("WARNING: can't set filter property: ", name, "=", value);
}

}  // namespace

void ResultTextFilter::update(const String& properties, const MessageLog* log) {
    if (filter_ && properties_ == properties) return;
    filter_.reset(createFilter(L"pre"));
    properties_ = properties;
    if (!filter_) return;
    filter_->setProperty(L"DependentTokenList", L"\u6408 \u65E5");
    const int equals = properties.indexOf('=');
    const int blank = properties.indexOf(' ');
    if (equals >= 0 && (blank < 0 || equals < blank)) {
        const Array<String> items = splitProperties(properties);
        for (int i = 0; i + 1 < items.size(); i += 2) set(*filter_, items[i], items[i + 1], log);
        return;
    }
    for (const String& item : splitText(properties, '|')) {
        const int end = item.indexOf(' ');
        if (end < 0) continue;
        set(*filter_, item.substring(0, end).trim(), item.substring(end + 1).trim(), log);
    }
}

String ResultTextFilter::translate(const String& text) const {
    return filter_ ? ORV::translate(*filter_, text) : String();
}

String translate(IResultFilter& filter, const String& text) {
    const int length = filter.translate(toWide(text).data(), nullptr, 0);
    if (length <= 0) return {};
    std::vector<wchar_t> translation(static_cast<std::size_t>(length));
    if (filter.translate(nullptr, translation.data(), length) <= 0) return {};
    return String(translation.data());
}

void filterFirstField(IResultFilter& filter, bool alternatives, bool cutAttributes,
                      StringBuffer& out) {
    filter.setProperty(L"Delimiter2InsertionEnabled", alternatives ? L"1" : L"0");
    filter.setProperty(L"KeepAttribute", cutAttributes ? L"0" : L"1");
    const String translated = translate(filter, String(out).substring(2));
    if (translated.isNull()) return;
    out->setLength(2);
    out->append(translated);
}

}  // namespace ORV
