/*
 * Compresses the means and inverse variances of a trained map into one-byte codes, and reads,
 * writes and edits them in that form. Two tables are found by clustering single numbers, pooled
 * over all Gaussians and dimensions: one table for means and one for inverse variances. Each
 * parameter is then replaced by the index of its nearest entry. The tables must have their sizes
 * before clustering, and the codes can only be made once the entries are final.
 */
#include "modeler/MixGaussDiagMap8.h"

#include "base/Log.h"
#include "base/Random.h"
#include "modeler/MixtureMapContents.h"
#include "modeler/NearestEntry.h"

namespace QEL {

namespace {

// The most entries that a code of one byte, 0 to 255, can tell apart.
constexpr int kMaxTableSize = 256;

// Lookups don't check their index, so a single code at or beyond the table's end rules the tables
// out.
bool fits(const SimpleMatrix<unsigned char>& codes, const Vector<float>& table) {
    const Array<unsigned char>& all = codes.block();
    return table.size() <= kMaxTableSize &&
           std::all_of(all.begin(), all.end(), [&](int code) { return code < table.size(); });
}

/// The values that a table's entries stand for in one pass of its clustering.
class TableClustering {
public:
    // Keeps a reference, so the table must outlive this object, and `improve` changes it directly.
    // `assign` has to run before each `improve`, since it gathers the sums and counts that are
    // averaged there.
    TableClustering(Vector<float>& table, const char* name) : table_(table), name_(name) {}

    /// Finds the nearest entry of each value. Returns the average squared distance.
    double assign(const Matrix<float>& values) {
        // Built anew in each pass because `improve` has moved the entries since the last one.
        const NearestEntry nearest(table_);
        std::fill(std::begin(sums_), std::end(sums_), 0.0);
        std::fill(std::begin(counts_), std::end(counts_), 0);
        double error = 0.0;
        for (const float value : values.block()) {
            const NearestEntry::Found found = nearest.find(value);
            sums_[found.index] += static_cast<double>(value);
            ++counts_[found.index];
            error += static_cast<double>(found.square);
        }
        return error / values.block().size();
    }
    /// Moves each entry to the average of its values.
    void improve() {
        for (int i = 0; i < table_.size(); ++i) {
            // An entry that was nearest to 1, 2 and 6 moves to 3. One that was nearest to no value
            // stays where it is, which also avoids a division by 0.
            if (counts_[i] > 0) {
                table_[i] = static_cast<float>(sums_[i] / counts_[i]);
            } else {
                *Log::getErr() << "WARNING: zero count for " << name_ << " entry " << i;
            }
        }
    }

private:
    Vector<float>& table_;
    const char* name_;
    // The fixed size relies on the table having no more than `kMaxTableSize` entries.
    double sums_[kMaxTableSize];
    int counts_[kMaxTableSize];
};

}  // namespace

// Runs a k-means clustering in one dimension for each table. It changes only the tables: codes
// made earlier would then stand for moved entries, so they have to be made again afterwards.
void MixGaussDiagMap8::clusterCodebooks(GaussPool* pool) {
    const int gaussN = pool->getSize();
    const int dimN = static_cast<int>(pool->getDimN());
    // Without values there would be nothing to draw the first entries from, and the average error
    // would divide by 0.
    if (gaussN < 1 || dimN < 1) {
        QEL_THROW(IllegalArgumentException, "clusterCodebooks: the GaussPool is empty");
    }
    Matrix<float> means(gaussN, dimN);
    Matrix<float> ivars(gaussN, dimN);
    for (int g = 0; g < gaussN; ++g) {
        for (int d = 0; d < dimN; ++d) {
            means[g][d] = pool->getMeanScalar(g, static_cast<unsigned>(d));
            ivars[g][d] = pool->getIvarScalar(g, static_cast<unsigned>(d));
        }
    }
    Random random(0.0);
    const auto start = [&](Vector<float>& table, const Matrix<float>& values) {
        for (float& entry : table) {
            const int g = static_cast<int>(random.uniform(0.0, gaussN - 1));
            const int d = static_cast<int>(random.uniform(0.0, dimN - 1));
            // Starts at a value that really occurs. The tiny shift keeps entries drawn from the
            // same value apart, since of two equal entries one could end up without any values.
            entry = values[g][d] + static_cast<float>(random.uniform(-1e-05, 1e-05));
        }
    };
    start(meanCB_, means);
    start(ivarCB_, ivars);
    TableClustering meanClustering(meanCB_, "meanCB");
    TableClustering ivarClustering(ivarCB_, "ivarCB");
    const Ref<IWriter> log = Log::getInfo();
    for (int pass = 1; pass <= iterN_; ++pass) {
        *log << "    Iteration " << pass << " ";
        *log << "meanMSE=" << String::valueOf(meanClustering.assign(means));
        *log << " ivarMSE=" << String::valueOf(ivarClustering.assign(ivars)) << "\n";
        log->flush();
        // Both categories may go to one file.
        meanClustering.improve();
        // The errors logged in a pass are those before this step, so the effect of the last
        // improvement is not in the log.
        ivarClustering.improve();
    }
}

MixGaussDiagMap8::MixGaussDiagMap8(MixtureMap* map, int ivarCodebookSize, bool allGaussians)
    : MixGaussDiagFloat(map, allGaussians) {
    const MixtureMapContents contents(map, MixtureMapContents::Transforms::Refused);
    // Checked before clustering, whose arrays have room for `kMaxTableSize` entries only.
    if (ivarCodebookSize > kMaxTableSize) {
        QEL_THROW(IllegalArgumentException, "Size of variance codebook must not exceed 256");
    }
    if (ivarCodebookSize < 1) {
        QEL_THROW(IllegalArgumentException, "Size of variance codebook must be at least 1");
    }
    dimN_ = contents.means.cols();
    // The table of means has its full size in any case. Only that of the inverse variances can be
    // chosen, from 1 to 256.
    meanCB_ = Vector<float>(kMaxTableSize);
    ivarCB_ = Vector<float>(static_cast<unsigned>(ivarCodebookSize));
    clusterCodebooks(contents.pool.get());
    weights_ = contents.costs;
    const auto codesOf = [](const Matrix<float>& values, const Vector<float>& table) {
        const NearestEntry nearest(table);
        SimpleMatrix<unsigned char> codes(values.rows(), values.cols());
        // Both matrices have the same shape, so one flat index means the same Gaussian and
        // dimension in each.
        for (int i = 0; i < values.block().size(); ++i) {
            codes.block()[i] = static_cast<unsigned char>(nearest.find(values.block()[i]).index);
        }
        return codes;
    };
    meanCodes_ = codesOf(contents.means, meanCB_);
    ivarCodes_ = codesOf(contents.ivars, ivarCB_);
    for (const MixGauss& mixture : contents.mixtures) put(mixture.name, mixture);
}

void MixGaussDiagMap8::decode(const SimpleMatrix<unsigned char>& codes, const Vector<float>& table,
                              int g, Vector<float>& out) const {
    out.resize(dimN_);
    for (int d = 0; d < dimN_; ++d) out[d] = table[codes[g][d]];
}

// Stores only the nearest entry, so reading a value back gives that entry and not the value that
// was set. The table itself isn't changed.
void MixGaussDiagMap8::encode(SimpleMatrix<unsigned char>& codes, const Vector<float>& table, int g,
                              const Vector<float>& v) {
    if (v.size() != dimN_) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    for (int d = 0; d < dimN_; ++d) {
        float best = 1e10f;
        int code = 0;
        for (int i = 0; i < table.size(); ++i) {
            const float square = (v[d] - table[i]) * (v[d] - table[i]);
            // Of two equally near entries the first one wins: with a table of 0, 1 and 3 the value
            // 2 gets code 1. A value that is not a number keeps code 0.
            if (!(square < best)) continue;  // Written so that not-a-number is never nearer.
            best = square;
            code = i;
        }
        codes[g][d] = static_cast<unsigned char>(code);
    }
}

// version, reserved, dimension, top-all, weights, codes, tables, mixtures
void MixGaussDiagMap8::write(ObjectOutputStream* out) const {
    out->write(kVersion);
    out->write(false);
    out->write(dimN_);
    out->write(topAll_.load());
    QEL::write(out, weights_);
    QEL::write(out, meanCodes_);
    QEL::write(out, ivarCodes_);
    QEL::write(out, meanCB_);
    QEL::write(out, ivarCB_);
    writeMixtures(out);
}

Ref<MixGaussDiagMap8> MixGaussDiagMap8::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion && version != kVersionWithoutSelector) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    in->readByte();
    const Ref<MixGaussDiagMap8> map(new MixGaussDiagMap8);
    map->dimN_ = in->readInt();
    map->topAll_ = in->readBoolean();
    read(in, map->weights_);
    read(in, map->meanCodes_);
    read(in, map->ivarCodes_);
    read(in, map->meanCB_);
    read(in, map->ivarCB_);
    const int gaussN = map->weights_.size();
    // The number of weights is the reference that the rows of both code tables must match.
    for (const auto* codes : {&map->meanCodes_, &map->ivarCodes_}) {
        if (codes->rows() != gaussN || codes->cols() != map->dimN_) {
            QEL_THROW(IOException, "MixGaussDiagMap8: sizes disagree");
        }
    }
    // Has to come before the map is used, since scoring takes the codes as indices without looking
    // at the table size.
    if (!fits(map->meanCodes_, map->meanCB_) || !fits(map->ivarCodes_, map->ivarCB_)) {
        QEL_THROW(IOException, "MixGaussDiagMap8: a code is not in its table");
    }
    // Checking the tables is enough to cover all parameters, as a code can only yield one of their
    // entries.
    checkParameters(map->meanCB_.array());
    checkParameters(map->ivarCB_.array());
    for (const float weight : map->weights_) checkWeight(weight);
    map->readMixtures(in, version == kVersion);
    return map;
}

}  // namespace QEL
