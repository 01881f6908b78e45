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
    out.resize(dimN);
    for (int d = 0; d < dimN; ++d) out[d] = table[codes[g][d]];
}

void MixGaussDiagMap8::encode(SimpleMatrix<unsigned char>& codes, const Vector<float>& table, int g,
                              const Vector<float>& v) {
    if (v.size() != dimN) QEL_THROW(IllegalArgumentException, "Mismatch in dimensionality");
    for (int d = 0; d < dimN; ++d) {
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
    out->write(dimN);
    out->write(topAll.load());
    QEL::write(out, weights);
    QEL::write(out, meanCodes);
    QEL::write(out, ivarCodes);
    QEL::write(out, meanCB);
    QEL::write(out, ivarCB);
    writeMixtures(out);
}

Ref<MixGaussDiagMap8> MixGaussDiagMap8::readAndConstruct(ObjectInputStream* in) {
    const int version = in->readInt();
    if (version != kVersion && version != kVersionWithoutSelector) {
        throwUnexpectedSerializedVersion(classInfo()->name, version);
    }
    in->readByte();
    const Ref<MixGaussDiagMap8> map(new MixGaussDiagMap8);
    map->dimN = in->readInt();
    map->topAll = in->readBoolean();
    read(in, map->weights);
    read(in, map->meanCodes);
    read(in, map->ivarCodes);
    read(in, map->meanCB);
    read(in, map->ivarCB);
    const int gaussN = map->weights.size();
    for (const auto* codes : {&map->meanCodes, &map->ivarCodes}) {
        if (codes->rows() != gaussN || codes->cols() != map->dimN) {
            QEL_THROW(IOException, "MixGaussDiagMap8: sizes disagree");
        }
    }
    if (!fits(map->meanCodes, map->meanCB) || !fits(map->ivarCodes, map->ivarCB)) {
        QEL_THROW(IOException, "MixGaussDiagMap8: a code is not in its table");
    }
    checkParameters(map->meanCB.array());
    checkParameters(map->ivarCB.array());
    for (const float weight : map->weights) checkWeight(weight);
    map->readMixtures(in, version == kVersion);
    return map;
}

}  // namespace QEL
