#include "training/TrainedNetwork.h"

#include <cstdint>
#include <fstream>
#include <stdexcept>

#include "connect/FeatNet.h"
#include "tools/RejectionModelPhones.h"
#include "training/Corpus.h"
#include "training/MakeRecognizer.h"

namespace training {

namespace {

class Reader {
public:
    explicit Reader(const std::string& path) : in_(path, std::ios::binary), path_(path) {}

    template <class T>
    std::vector<T> read(std::size_t n) {
        std::vector<T> values(n);
        in_.read(reinterpret_cast<char*>(values.data()),
                 static_cast<std::streamsize>(n * sizeof(T)));
        if (!in_) throw std::runtime_error("can't read " + path_);
        return values;
    }

    QEL::ShortLayer readLayer(int inputBits) {
        const std::vector<std::int32_t> size = read<std::int32_t>(2);
        QEL::Matrix<float> rows(size[0], size[1] + 1);
        const std::vector<float> values = read<float>(std::size_t(rows.rows() * rows.cols()));
        std::copy(values.begin(), values.end(), rows[0]);
        return QEL::ShortLayer(rows, inputBits);
    }

    /// The last model, silence, has two mixtures in the file.
    std::vector<TrainedNetwork::Mixture> readMixtures(int modelN, int gaussN, int dimN) {
        const auto n = std::size_t((modelN + 1) * gaussN);
        const std::vector<float> constants = read<float>(n);
        const std::vector<float> means = read<float>(n * std::size_t(dimN));
        const std::vector<float> variances = read<float>(n * std::size_t(dimN));
        std::vector<TrainedNetwork::Mixture> mixtures(static_cast<std::size_t>(modelN));
        for (std::size_t g = 0; g < n; ++g) {
            const std::size_t model = std::min(g / std::size_t(gaussN), mixtures.size() - 1);
            QEL::build::Gauss& gauss = mixtures[model].emplace_back();
            gauss.weight = kLikelihoodScale * constants[g];
            for (std::size_t i = g * std::size_t(dimN); i < (g + 1) * std::size_t(dimN); ++i) {
                gauss.mean.push_back(means[i]);
                gauss.precision.push_back(kLikelihoodScale * 0.5f / variances[i]);
            }
        }
        return mixtures;
    }

private:
    std::ifstream in_;
    std::string path_;
};

}  // namespace

TrainedNetwork::TrainedNetwork(const std::string& path) {
    Reader in(path);
    const std::vector<std::int32_t> sizes = in.read<std::int32_t>(7);
    const int cepstrumN = sizes[0];
    dimN = sizes[4];
    cepstralMean = in.read<float>(std::size_t(cepstrumN));
    QEL::FeatNet::Layers layers;
    for (int d = 0; d < cepstrumN; ++d) {
        layers.filters.pushBack(in.readLayer(QEL::FeatNet::kSourceBits));
    }
    for (int i = 0; i < sizes[2]; ++i) {
        layers.hidden.pushBack(in.readLayer(QEL::FeatNet::kInputBits));
    }
    layers.last = in.readLayer(QEL::FeatNet::kInputBits);
    states = in.readLayer(QEL::RejectionModelPhones::kInputBits);
    const QEL::Ref<QEL::Feature> cepstra =
        QEL::build::makeFollowing(makeCepstra(cepstrumN), cepstralMean);
    frontEnd = new QEL::FeatNet(cepstra.get(), sizes[1], sizes[3], std::move(layers));
    mixtures = in.readMixtures(sizes[5], sizes[6], dimN);
    for (int n = in.read<std::int32_t>(1)[0]; n > 0; --n) {
        const auto frameN = std::size_t(in.read<std::int32_t>(1)[0]);
        SpokenFrames& example = examples.emplace_back();
        example.values = in.read<float>(frameN * std::size_t(dimN));
        example.models = in.read<std::int32_t>(frameN);
    }
}

}  // namespace training
