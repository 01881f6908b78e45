#include "base/Exception.h"

#include <cstring>
#include <utility>

#include "base/HeapManager.h"

namespace QEL {

namespace {

/// Raising an exception never raises another one: without memory the text stays away.
char* copyOf(const char* text, std::size_t length) {
    auto* copy = static_cast<char*>(getUpoHeapManager().malloc(length + 1));
    if (!copy) return nullptr;
    std::memcpy(copy, text, length);
    copy[length] = 0;
    return copy;
}

}  // namespace

Exception::Exception(const char* message) : Exception(0, nullptr, message) {}

Exception::Exception(int line, const char* file, const char* message) : line(line) {
    if (file) this->file = copyOf(file, std::strlen(file));
    if (!message) return;
    messageLength = static_cast<unsigned>(std::strlen(message));
    message_ = copyOf(message, messageLength);
}

Exception::Exception(const Exception& other)
    : messageLength(other.messageLength), line(other.line) {
    if (other.message_) message_ = copyOf(other.message_, messageLength);
    if (other.file) file = copyOf(other.file, std::strlen(other.file));
}

Exception& Exception::operator=(const Exception& other) {
    Exception copy(other);
    std::swap(message_, copy.message_);
    std::swap(messageLength, copy.messageLength);
    std::swap(file, copy.file);
    std::swap(line, copy.line);
    return *this;
}

Exception::~Exception() {
    getUpoHeapManager().free(message_);
    getUpoHeapManager().free(file);
}

const char* Exception::getName() const { return "Exception"; }
const char* Exception::message() const { return message_; }

const char* IOException::getName() const { return "IOException"; }
const char* EOFException::getName() const { return "EOFException"; }
const char* UTFDataFormatException::getName() const { return "UTFDataFormatException"; }
const char* IllegalArgumentException::getName() const { return "IllegalArgumentException"; }
const char* IllegalStateException::getName() const { return "IllegalStateException"; }
const char* IllegalFormatException::getName() const { return "IllegalFormatException"; }
const char* IndexOutOfBoundsException::getName() const { return "IndexOutOfBoundsException"; }
const char* StringIndexOutOfBoundsException::getName() const {
    return "StringIndexOutOfBoundsException";
}
const char* NoSuchElementException::getName() const { return "NoSuchElementException"; }
const char* NotImplementedException::getName() const { return "NotImplementedException"; }
const char* NullPointerException::getName() const { return "NullPointerException"; }
const char* ParseException::getName() const { return "ParseException"; }
const char* SAXException::getName() const { return "SAXException"; }
const char* OutOfMemoryError::getName() const { return "OutOfMemoryError"; }

ClassCastException::ClassCastException(const Class* from, const Class* to)
    : Exception((std::string("Cannot cast '") + from->name + "' to '" + to->name + "'.").c_str()) {}
const char* ClassCastException::getName() const { return "ClassCastException"; }

void throwException(const Exception& e) { throw Exception(e); }
void throwException(const OutOfMemoryError& e) { throw OutOfMemoryError(e); }
void throwException(const IndexOutOfBoundsException& e) { throw IndexOutOfBoundsException(e); }
void throwException(const IOException& e) { throw IOException(e); }
void throwException(const IllegalArgumentException& e) { throw IllegalArgumentException(e); }
void throwException(const EOFException& e) { throw EOFException(e); }
void throwException(const NoSuchElementException& e) { throw NoSuchElementException(e); }
void throwException(const char* message) { throw Exception(message); }

}  // namespace QEL
