#pragma once

#include <climits>
#include <string>
#include <vector>

#include "client/facade/TokenText.h"
#include "fsm/IGraphIterator.h"

namespace ORV {

/// Writes the words of the best path with their alternatives. Walks the slots of a confusion
/// network and the tokens of the path side by side.
class AlternativesWriter {
public:
    /// All arguments must outlive the writer, also the options.
    AlternativesWriter(const QEL::IRecognizerContext* context,
                       const QEL::Array<unsigned long long>& path,
                       QEL::IConfidenceGraphIterator* graph, const TokenText& shown,
                       QEL::StringBuffer& out)
        : context_(context),
          path_(path),
          graph_(graph),
          shown_(shown),
          options_(shown.options),
          out_(out),
          lengthAtEntry_(out->getByteLength()) {}

    /// Returns false when no word was sure enough to make a result.
    bool write();

private:
    static constexpr std::size_t kMaxEntries = 10;
    static constexpr std::size_t kNone = ~std::size_t{0};
    static constexpr long long kTolerance = 20;  ///< In milliseconds.
    enum Outcome { Done, Again };

    struct Entry {
        std::string word;
        float confidence = 0.0f;
        std::string suffix;
    };

    /// The next token of the best path that is no filler. Has no word at the end of the path.
    struct Token : Entry {
        long long end = INT_MAX;
    };

    void advance();
    Outcome writeSlot();
    std::size_t addHead(std::vector<Entry>& entries) const;
    void writeTokenAlone();
    void separate();
    void writeEntries(const std::vector<Entry>& entries, std::size_t first, float cap);
    void writeOthers(const std::vector<Entry>& entries, std::size_t first, float cap);
    void writeEntry(const Entry& entry, float cap);

    const QEL::IRecognizerContext* context_;
    const QEL::Array<unsigned long long>& path_;
    QEL::IConfidenceGraphIterator* graph_;
    const TokenText shown_;
    const ResultOptions& options_;
    QEL::StringBuffer& out_;
    const int lengthAtEntry_;
    unsigned int next_ = 0;
    Token token_;
    bool reached_ = false;
};

}  // namespace ORV
