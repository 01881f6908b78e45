/*
 * Collects feature vectors with their classes, thins them out and exchanges them with files. Each
 * offered pattern has its target checked and is counted; if it is kept, addRow provides the next
 * spare row for it. `patterns` and `classes` are resized together, and only their first currentN
 * rows hold data, so shuffling, normalising and saving stop there.
 */
#include "connect/Sampler.h"

#include <climits>

#include "base/FileInputStream.h"
#include "base/FileOutputStream.h"
#include "base/FileSystem.h"
#include "base/Log.h"
#include "base/Random.h"

namespace QEL {

Sampler::Sampler(int classN, int dimN, int bufferN, int moduloN)
    : classN(classN), moduloN(moduloN), bufferN(bufferN) {
    // The buffer grows by bufferN rows, so with 0 addRow would get no room, and countPattern
    // divides by moduloN.
    if (bufferN < 1) QEL_THROW(IllegalArgumentException, "Sampler: bufferN must be >= 1");
    if (moduloN < 1) QEL_THROW(IllegalArgumentException, "Sampler: moduloN must be >= 1");
    if (dimN < 0) QEL_THROW(IllegalArgumentException, "Sampler: dimN must be >= 0");
    patterns = Matrix<float>(bufferN, dimN);
    classes = Vector<short>(static_cast<unsigned>(bufferN));
}

void Sampler::checkTarget(int target) const {
    if (target < 0 || target >= classN) {
        QEL_THROW(IllegalArgumentException, "Illegal target index");
    }
}

// Counts up to INT_MAX and no further, since signed overflow is undefined. With moduloN 3 and a
// fresh count, the patterns 3, 6 and 9 are kept and those between are dropped.
bool Sampler::countPattern() {
    constexpr int kWarningLimit = 2147480000;
    if (count > kWarningLimit) {
        Log::getInfo()->write("WARNING: Approaching maximum of 32-bit count variable!\n");
    }
    if (count < INT_MAX) ++count;
    return count % moduloN == 0;
}

// Takes a long long so that callers can add sizes without overflow; the check must come before the
// cast.
void Sampler::resizeBuffer(long long n) {
    if (n > INT_MAX) throwException(OutOfMemoryError("out of memory"));
    patterns.adjust(static_cast<int>(n), patterns.cols());
    classes.adjust(static_cast<int>(n));
}

// The returned pointer holds only until the next resize.
float* Sampler::addRow(int target) {
    if (currentN == classes.size()) resizeBuffer(0LL + currentN + bufferN);
    classes[currentN] = static_cast<short>(target);
    return patterns[currentN++];
}

void Sampler::accu(FeatureFrame* frame, int target, const String* fileName) {
    if (frame->getValueN() != static_cast<unsigned>(patterns.cols())) {
        QEL_THROW(IllegalArgumentException, "Illegal pattern vector dimension");
    }
    checkTarget(target);
    if (!countPattern()) return;
    // Saves only when another pattern needs the room, so the last ones stay in memory until the
    // caller saves them.
    if (fileName && currentN == classes.size()) {
        save(*fileName);
        currentN = 0;
    }
    float* row = addRow(target);
    for (int k = 0; k < patterns.cols(); ++k) {
        row[k] = Fixed16::fromRaw(frame->values()[k]).toFloat();
    }
}

void Sampler::accu(const Matrix<float>& in, const Vector<short>& targetX) {
    if (in.cols() != patterns.cols()) {
        QEL_THROW(IllegalArgumentException, "Illegal pattern vector dimension");
    }
    if (in.rows() < targetX.size()) {
        QEL_THROW(IllegalArgumentException, "Fewer patterns than targets");
    }
    // An illegal target ends the loop with an exception, but the patterns before it stay counted
    // and stored.
    for (int r = 0; r < targetX.size(); ++r) {
        checkTarget(targetX[r]);
        if (countPattern()) std::copy_n(in[r], in.cols(), addRow(targetX[r]));
    }
}

void Sampler::shuffle() {
    Random random;
    for (int i = 0; i < currentN; ++i) {
        const int a = static_cast<int>(random.uniform(0.0, currentN - 1));
        const int b = static_cast<int>(random.uniform(0.0, currentN - 1));
        if (a == b) continue;
        std::swap_ranges(patterns[a], patterns[a] + patterns.cols(), patterns[b]);
        std::swap(classes[a], classes[b]);
    }
}

// Changes the stored rows in place, so a second call acts on the changed values, and patterns
// added later stay as they are. With shift 3 and scale 0.5, 5 becomes 1.
void Sampler::normalize(const Vector<float>& shift, const Vector<float>& scale) {
    if (shift.size() != patterns.cols() || scale.size() != patterns.cols()) {
        QEL_THROW(IllegalArgumentException, "Illegal pattern vector dimension");
    }
    for (int r = 0; r < currentN; ++r) {
        float* row = patterns[r];
        for (int k = 0; k < patterns.cols(); ++k) row[k] = (row[k] - shift[k]) * scale[k];
    }
}

void Sampler::clear() {
    count = 0;
    currentN = 0;
    resizeBuffer(bufferN);
}

// for each pattern: the number of its values, the values, its class
void Sampler::save(const String& fileName) const {
    const Ref<FileOutputStream> file =
        FileOutputStream::construct(fileName, FileOutputStream::APPEND);
    const Ref<ObjectOutputStream> out = ObjectOutputStream::construct(file.get());
    for (int r = 0; r < currentN; ++r) {
        out->write(patterns.cols());
        for (int k = 0; k < patterns.cols(); ++k) out->write(patterns.at(r, k));
        out->write(classes[r]);
    }
    out->close();
}

void Sampler::load(const String& fileName) {
    const Ref<FileInputStream> file = FileInputStream::construct(fileName);
    const Ref<ObjectInputStream> in = ObjectInputStream::construct(file.get());
    const long long byteN = FileSystem::getFileLength(fileName);
    // A record has 4 bytes for the number of values, 4 for each value and 2 for the class: with 3
    // values, 18 bytes.
    const long long recordBytes = 4LL * patterns.cols() + 6;
    if (byteN % recordBytes != 0) {
        QEL_THROW(IllegalArgumentException, "Invalid file size, can not read samples");
    }
    const long long end = currentN + byteN / recordBytes;
    while (currentN < end) {
        if (in->readInt() != patterns.cols()) {
            QEL_THROW(IllegalArgumentException, "Illegal dimN of feature vector");
        }
        // Doubles the buffer, since a step for every few patterns would copy large files for ages.
        if (currentN == classes.size()) {
            // With bufferN 100, 100 full rows become 300, then 700, but no more than the file
            // needs.
            resizeBuffer(std::min(end, 2LL * currentN + bufferN));
        }
        // Fills a spare row before it counts as stored, so after an illegal target currentN still
        // leaves it out. addRow then finds room and doesn't move the row.
        float* row = patterns[currentN];
        for (int k = 0; k < patterns.cols(); ++k) row[k] = in->readFloat();
        const short target = in->readShort();
        checkTarget(target);
        // The result is ignored: patterns from a file are kept whatever moduloN is.
        countPattern();
        addRow(target);
    }
    resizeBuffer(currentN);
    in->close();
}

String Sampler::toString() const {
    StringBuffer text(128);
    text->append_(
        "<Sampler classN=\"%d\" dimN=\"%d\" bufferN=\"%d\" moduloN=\"%d\" currentN=\"%d\" "
        "count=\"%d\"/>",
        classN, patterns.cols(), bufferN, moduloN, currentN, count);
    return text;
}

}  // namespace QEL
