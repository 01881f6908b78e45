#pragma once

#include <cstddef>
#include <string>

#include "base/Class.h"

namespace QEL {

class IWriter;
class String;

/// Root of all that the engine throws. Texts are private copies and may be null.
class Exception {
public:
    explicit Exception(const char* message);
    Exception(int line, const char* file, const char* message);
    Exception(const Exception& other);
    Exception& operator=(const Exception& other);
    virtual ~Exception();
    virtual const char* getName() const;
    virtual const char* message() const;

    const char* getFile() const { return file_; }
    int getLine() const { return line_; }

private:
    char* message_ = nullptr;
    unsigned messageLength_ = 0;
    char* file_ = nullptr;
    int line_ = 0;
};

#define QEL_EXCEPTION(Name, Base)             \
    class Name : public Base {                \
    public:                                   \
        using Base::Base;                     \
        const char* getName() const override; \
    };

QEL_EXCEPTION(IOException, Exception)
QEL_EXCEPTION(EOFException, IOException)
QEL_EXCEPTION(UTFDataFormatException, IOException)
QEL_EXCEPTION(IllegalArgumentException, Exception)
QEL_EXCEPTION(IllegalStateException, Exception)
QEL_EXCEPTION(IllegalFormatException, Exception)
QEL_EXCEPTION(IndexOutOfBoundsException, Exception)
QEL_EXCEPTION(StringIndexOutOfBoundsException, IndexOutOfBoundsException)
QEL_EXCEPTION(NoSuchElementException, Exception)
QEL_EXCEPTION(NotImplementedException, Exception)
QEL_EXCEPTION(NullPointerException, Exception)
QEL_EXCEPTION(ParseException, Exception)
QEL_EXCEPTION(SAXException, Exception)
QEL_EXCEPTION(OutOfMemoryError, Exception)

class ClassCastException : public Exception {
public:
    using Exception::Exception;
    ClassCastException(const Class* from, const Class* to);
    const char* getName() const override;
};

// Throws a copy of the exception as its own class. Classes for which there is no overload arrive as
// a plain `Exception` with the same texts.
[[noreturn]] void throwException(const Exception& e);
[[noreturn]] void throwException(const OutOfMemoryError& e);
[[noreturn]] void throwException(const IndexOutOfBoundsException& e);
[[noreturn]] void throwException(const IOException& e);
[[noreturn]] void throwException(const IllegalArgumentException& e);
[[noreturn]] void throwException(const EOFException& e);
[[noreturn]] void throwException(const NoSuchElementException& e);
[[noreturn]] void throwException(const char* message);
[[noreturn]] void throwException(const String& message);

/// Writes "file(line) message", leaving out what is null.
IWriter& operator<<(IWriter& w, const Exception& e);

}  // namespace QEL

namespace QEL::detail {

/// The path of a source file without its extension.
template <std::size_t N>
struct SourcePath {
    char text[N] = {};

    consteval SourcePath(const char (&path)[N]) {
        std::size_t end = N - 1;
        for (std::size_t i = 0; i < N; ++i) {
            if (path[i] == '.') end = i;
            if (path[i] == '/') end = N - 1;
        }
        for (std::size_t i = 0; i < end; ++i) text[i] = path[i];
    }
};

inline const char* messageText(const char* text) { return text; }
inline const char* messageText(const std::string& text) { return text.c_str(); }
const char* messageText(const String& text);

/// Logs where an assertion failed.
void logAssertion(const char* file, int line);
[[noreturn]] void assertionFailed(const char* expression);

}  // namespace QEL::detail

/// Throws an exception of the kind with this place and a message (`const char*`, `std::string` or
/// `String`).
#define QEL_THROW(Kind, message)                                                          \
    ::QEL::throwException(::QEL::Kind(__LINE__, ::QEL::detail::SourcePath(__FILE__).text, \
                                      ::QEL::detail::messageText(message)))

/// Checks something that only our own mistakes could make false. Never use it for what a file, a
/// peer or a caller sends.
#define QEL_ASSERT(expression) QEL_ASSERT_AS((expression), #expression)

/// The same. `quoted` is the text of the condition for the log.
#define QEL_ASSERT_AS(condition, quoted)                                                     \
    ((condition)                                                                             \
         ? static_cast<void>(0)                                                              \
         : (::QEL::detail::logAssertion(::QEL::detail::SourcePath(__FILE__).text, __LINE__), \
            ::QEL::detail::assertionFailed(quoted)))
