#include "modeler/MixGaussDiagMap8.h"

namespace QEL {

namespace {

constexpr int kVersion = 123457;
constexpr int kVersionWithoutSelector = 123456;
constexpr int kMaxTableSize = 256;

bool fits(const SimpleMatrix<unsigned char>& codes, const Vector<float>& table) {
    const Array<unsigned char>& all = codes.block();
    return table.size() <= kMaxTableSize &&
           std::all_of(all.begin(), all.end(), [&](int code) { return code < table.size(); });
}

}  // namespace

void MixGaussDiagMap8::decode(const SimpleMatrix<unsigned char>& codes, const Vector<float>& table,
                              int g, Vector<float>& out) const {
    out.resize(dimN_);
    for (int d = 0; d < dimN_; ++d) out[d] = table[codes[g][d]];
}

void MixGaussDiagMap8::encode(SimpleMatrix<unsigned char>& codes, const Vector<float>& table, int g,
                              const Vector<float>& v) {
    if (v.size() != dimN_) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    for (int d = 0; d < dimN_; ++d) {
        float best = 1e10f;
        int code = 0;
        for (int i = 0; i < table.size(); ++i) {
            const float square = (v[d] - table[i]) * (v[d] - table[i]);
            if (!(square < best)) continue;  // Not a number is never nearer.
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
    for (const auto* codes : {&map->meanCodes_, &map->ivarCodes_}) {
        if (codes->rows() != gaussN || codes->cols() != map->dimN_) {
            QEL_THROW(IOException, "MixGaussDiagMap8: sizes disagree");
        }
    }
    if (!fits(map->meanCodes_, map->meanCB_) || !fits(map->ivarCodes_, map->ivarCB_)) {
        QEL_THROW(IOException, "MixGaussDiagMap8: a code is not in its table");
    }
    checkParameters(map->meanCB_.array());
    checkParameters(map->ivarCB_.array());
    for (const float weight : map->weights_) checkWeight(weight);
    map->readMixtures(in, version == kVersion);
    return map;
}

}  // namespace QEL
