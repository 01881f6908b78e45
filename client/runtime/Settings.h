#pragma once

#include <climits>
#include <string>
#include <string_view>

namespace ORV {

/// Which numbers a setting takes.
struct SettingRule {
    enum class Accept {
        Positive,  ///< Above 0, or the text "0".
        NonZero,   ///< Any but 0, or the text "0".
        Range,
    };

    Accept accept = Accept::Positive;
    int min = INT_MIN;  ///< The smallest value of a `Range`.
    int max = INT_MAX;
    bool isInteger = false;  ///< Read as digits only, not as a decimal number.
    bool isShort = false;    ///< Cut to 16 bits before it is looked at.

    constexpr SettingRule integer() const {
        SettingRule rule = *this;
        rule.isInteger = true;
        return rule;
    }
    constexpr SettingRule shortened() const {
        SettingRule rule = *this;
        rule.isShort = true;
        return rule;
    }
};

constexpr SettingRule kPositive{};
constexpr SettingRule kNonZero{SettingRule::Accept::NonZero};
constexpr SettingRule within(int min, int max = INT_MAX) {
    return {SettingRule::Accept::Range, min, max};
}

/// A name=value item of a settings text. Numbers are read the same way in every locale.
struct SettingItem {
    std::string_view name;
    std::string_view value;

    /// The decimal number at the beginning of the value, 0 without one.
    double toDouble() const;
    int toInteger() const;
    /// False when the rule refuses the value.
    bool read(const SettingRule& rule, int& number) const;

    /// Takes the next item of a text in which blanks, tabs, carriage returns and line feeds stand
    /// between items. Passes over words without "=" or without a value. False at the end.
    static bool next(std::string_view& text, SettingItem& item);
    /// The same for a text in which quotes may enclose a value. A name reaches to the next "=".
    static bool nextQuoted(std::string_view& text, SettingItem& item);
};

/// A numeric setting of a T.
template <class T>
struct Setting {
    const char* name;
    SettingRule rule;
    void (*apply)(T& target, int value);
    /// Turns the value into a text. Null for settings that aren't told.
    std::string (*tell)(const T& target);
};

/// Finds the entry of a table with this name. Null when there is none.
template <class T, std::size_t N>
const Setting<T>* findSetting(const Setting<T> (&table)[N], std::string_view name) {
    for (const Setting<T>& setting : table) {
        if (name == setting.name) return &setting;
    }
    return nullptr;
}

/// Writes all settings that are told as name=value items, in the order of the table.
template <class T, std::size_t N>
void tellSettings(const Setting<T> (&table)[N], const T& target, std::string& text) {
    text.clear();
    for (const Setting<T>& setting : table) {
        if (!setting.tell) continue;
        if (!text.empty()) text += ' ';
        text.append(setting.name).append("=").append(setting.tell(target));
    }
}

}  // namespace ORV
