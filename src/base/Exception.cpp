#include "base/Exception.h"

#include <cstring>
#include <utility>

#include "base/HeapManager.h"

namespace QEL {

namespace {

/// Copies a text. When there is no memory, the exception goes without it: making one mustn't throw
/// another.
char* copyOf(const char* text, std::size_t length) {
    auto* copy = static_cast<char*>(getUpoHeapManager().malloc(length + 1));
    if (!copy) return nullptr;
    std::memcpy(copy, text, length);
    copy[length] = 0;
    return copy;
}

}  // namespace

Exception::Exception(const char* message) : Exception(0, nullptr, message) {}

Exception::Exception(int line, const char* file, const char* message) : line_(line) {
    if (file) this->file_ = copyOf(file, std::strlen(file));
    if (!message) return;
    messageLength_ = static_cast<unsigned>(std::strlen(message));
    message_ = copyOf(message, messageLength_);
}

Exception::Exception(const Exception& other)
    : messageLength_(other.messageLength_), line_(other.line_) {
    if (other.message_) message_ = copyOf(other.message_, messageLength_);
    if (other.file_) file_ = copyOf(other.file_, std::strlen(other.file_));
}

Exception& Exception::operator=(const Exception& other) {
    Exception copy(other);
    std::swap(message_, copy.message_);
    std::swap(messageLength_, copy.messageLength_);
    std::swap(file_, copy.file_);
    std::swap(line_, copy.line_);
    return *this;
}

Exception::~Exception() {
    getUpoHeapManager().free(message_);
    getUpoHeapManager().free(file_);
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
