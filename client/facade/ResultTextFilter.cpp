#include "client/facade/ResultTextFilter.h"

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

/// Names and values by turns, from `name=value other=value` or `name value|other value`.
Array<String> splitFilterProperties(const String& text) {
    const int equals = text.indexOf('=');
    const int blank = text.indexOf(' ');
    if (equals >= 0 && (blank < 0 || equals < blank)) return splitProperties(text);
    Array<String> items;
    for (const String& item : splitText(text, '|')) {
        const int end = item.indexOf(' ');
        if (end < 0) continue;
        items.pushBack(item.substring(0, end).trim());
        items.pushBack(item.substring(end + 1).trim());
    }
    return items;
}

}  // namespace

void ResultTextFilter::update(const String& properties, const MessageLog* log) {
    if (filter_ && properties_ == properties) return;
    filter_.reset(createFilter(L"pre"));
    properties_ = properties;
    if (!filter_) return;
    filter_->setProperty(L"DependentTokenList", L"\u6408 \u65E5");
    const Array<String> items = splitFilterProperties(properties);
    for (int i = 0; i + 1 < items.size(); i += 2) {
        if (filter_->setProperty(toWide(items[i]).data(), toWide(items[i + 1]).data())) continue;
        if (log) log->report("WARNING: can't set filter property: ", describeRefused(items, i, ""));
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
