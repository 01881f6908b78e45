/*
 * Defines a version text, a String and a List of the host program's own, with global names that a
 * library could use as well. sumUp() passes through all of them, so its result is only right if
 * the program gets these definitions.
 */
#include <vector>

#include "base/String.h"

// A const at namespace scope is local to its file by default; declaring it extern first makes the
// name visible to the linker.
extern const char kVersion[];
const char kVersion[] = "host";

class String {
public:
    explicit String(const char* text);
    String(const String& other);
    ~String();
    int length() const;

private:
    std::vector<char> text_;
};

// Needs a text that ends in a zero character. The zero isn't stored, so "host" has length 4.
String::String(const char* text) {
    while (*text) text_.push_back(*text++);
}
String::String(const String& other) = default;
String::~String() = default;
int String::length() const { return static_cast<int>(text_.size()); }

template <class T>
class List {
public:
    void add(const T& item) { items_.push_back(item); }
    int size() const { return static_cast<int>(items_.size()); }
    const T& get(int i) const { return items_[static_cast<std::size_t>(i)]; }

private:
    // Has no use in the methods, but makes each List at least 100 bytes larger than its vector.
    char tag_[100] = {};
    std::vector<T> items_;
};
// Explicit instantiation emits all members of both lists here, whether sumUp() needs them or not.
template class List<int>;
template class List<String>;

const char* getHostVersion() { return kVersion; }

// For 3, three copies of "host" are stored, their lengths 4, 4 and 4 collected and added up to 12.
// Zero or less gives 0.
int sumUp(int itemN) {
    List<String> texts;
    List<int> lengths;
    for (int i = 0; i < itemN; ++i) texts.add(String(kVersion));
    for (int i = 0; i < texts.size(); ++i) lengths.add(texts.get(i).length());
    int sum = 0;
    for (int i = 0; i < lengths.size(); ++i) sum += lengths.get(i);
    return sum;
}
