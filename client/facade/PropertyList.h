#pragma once

#include <string>
#include <vector>

namespace ORV {

/// Properties such as `name=value other="a b"`, each once: a later value takes the place of an
/// earlier one, behind all others. The words of a text that aren't properties stay out.
class PropertyList {
public:
    PropertyList() = default;
    explicit PropertyList(const std::string& text) { add(text); }

    void add(const std::string& text);
    void add(const PropertyList& other);
    void remove(const std::string& name);
    bool isEmpty() const { return items_.empty(); }
    bool has(const std::string& name) const { return !get(name).empty(); }
    /// The property as it was written, "name=value". Empty when there is none.
    std::string get(const std::string& name) const;
    /// The texts that were added, without the properties that were replaced since: whoever takes
    /// them may treat the properties of one text as a whole.
    std::vector<std::string> getTexts() const;
    std::string toText() const;

private:
    struct Item {
        std::string name;
        std::string text;
        int textN;  ///< The number of the text that the property comes from.
    };

    std::vector<Item> items_;
    int textN_ = 0;
};

}  // namespace ORV
