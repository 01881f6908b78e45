#include "base/FileOutputStream.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/Exception.h"
#include "base/FileSystem.h"

namespace QEL {

FileOutputStream::FileOutputStream(const String& path, FileCreationMode mode) : path_(path) {
    FileSystem::mkdir(path, true);
    file_.open(path, mode == TRUNCATE ? "wb" : "ab");
}

Ref<FileOutputStream> FileOutputStream::construct(const String& path, FileCreationMode mode) {
    return new FileOutputStream(path, mode);
}

void FileOutputStream::write(const char* bytes, unsigned int n) {
    while (n > 0) {
        const int piece = static_cast<int>(std::min(n, 1u << 30));
        if (file_.write(bytes, piece) != piece) throwWriteError();
        bytes += piece;
        n -= static_cast<unsigned int>(piece);
    }
}

void FileOutputStream::flush() {
    if (file_.flush() != 0) throwWriteError();
}

void FileOutputStream::close() {
    if (file_.close() != 0) throwWriteError();
}

int FileOutputStream::seekp(unsigned int position) {
    return file_.seek(static_cast<long>(position), SEEK_SET);
}

String FileOutputStream::toString() const {
    return String("<FileOutputStream>\n") + file_.toString() + "</FileOutputStream>";
}

void FileOutputStream::throwWriteError() const {
    const int error = errno;
    const String message = String("cannot write file '") + path_ + "'";
    QEL_THROW(IOException, error == 0 ? message : message + ": " + std::strerror(error));
}

}  // namespace QEL
