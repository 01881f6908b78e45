#pragma once

#include "base/Matrix.h"
#include "feature/FeatureFrame.h"

namespace QEL {

/// Training patterns of a classifier: feature vectors, each with the class that it belongs to.
class Sampler : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/connect/Sampler", RefObject)

public:
    /// Makes a sampler that keeps every `moduloN`-th pattern. Whenever it grows, it gets room for
    /// `bufferN` more.
    Sampler(int classN, int dimN, int bufferN, int moduloN);

    void accu(FeatureFrame* frame, int target) { accu(frame, target, nullptr); }
    /// Adds a pattern without ever growing: when the buffer is full, it is appended to the file and
    /// emptied.
    void accu(FeatureFrame* frame, int target, const String& fileName) {
        accu(frame, target, &fileName);
    }
    /// Adds a pattern for each target.
    void accu(const Matrix<float>& in, const Vector<short>& targetX);

    void shuffle();
    /// Every value x in column k becomes (x - shift[k]) * scale[k].
    void normalize(const Vector<float>& shift, const Vector<float>& scale);
    /// Forgets all patterns, and their count.
    void clear();

    /// Appends the patterns to the file.
    void save(const String& fileName) const;
    /// Adds all patterns of a file.
    void load(const String& fileName);

    String toString() const override;

    int getDimN() const { return patterns.cols(); }

    int classN;
    int moduloN;
    int count = 0;  ///< How many patterns were offered or loaded.
    int bufferN;
    int currentN = 0;       ///< How many patterns are stored. Further rows of `patterns` are spare.
    Vector<short> classes;  ///< Has an element for each row of `patterns`, spare ones too.
    Matrix<float> patterns;

private:
    void accu(FeatureFrame* frame, int target, const String* fileName);
    void checkTarget(int target) const;
    /// Counts a pattern. Returns whether to keep it.
    bool countPattern();
    void resizeBuffer(long long n);
    /// Makes room for a pattern, at least for one.
    float* addRow(int target);
};

}  // namespace QEL
