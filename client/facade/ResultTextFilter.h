#pragma once

#include <memory>
#include <optional>

#include "base/String.h"
#include "base/StringBuffer.h"
#include "client/facade/MessageLog.h"
#include "filter/IResultFilter.h"

namespace ORV {

/// A filter that gives texts the form in which people want to read them, and the settings that it
/// was made with.
class ResultTextFilter {
public:
    /// Makes the filter anew when the properties have changed: "name=value name=value" or "name
    /// value|name value". The log, if there is one, names the properties that the filter refuses.
    void update(const QEL::String& properties, const MessageLog* log = nullptr);
    /// Null before the first update.
    IResultFilter* get() const { return filter_.get(); }
    /// Translates a text. Null when there is no translation.
    QEL::String translate(const QEL::String& text) const;

private:
    struct Release {
        void operator()(IResultFilter* filter) const { filter->decrRefCount(); }
    };

    std::unique_ptr<IResultFilter, Release> filter_;
    std::optional<QEL::String> properties_;
};

/// The same with another filter.
QEL::String translate(IResultFilter& filter, const QEL::String& text);
/// Translates a result text that begins with its kind and has one field. Without a translation the
/// text stays.
void filterFirstField(IResultFilter& filter, bool alternatives, bool cutAttributes,
                      QEL::StringBuffer& out);

}  // namespace ORV
