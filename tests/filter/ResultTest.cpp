/*
 * Lets the filter work on a result object owned by the caller instead of a text. HostResult stores
 * tokens as lists of alternatives and implements just the calls that change tokens and texts; the
 * others report failure or an unknown value. The filter reads and rewrites it in place through
 * IResult, and toText then turns the content into one line for comparison. One test checks exact
 * results, the other runs random tokens so that a memory checker can find stale pointers.
 */
#include <random>

#include "filter/IResult.h"
#include "filter/IResultFilter.h"
#include "filter/Translation.h"

namespace {

/// A result class of a host. Each change moves all texts in memory, so that pointers which are kept
/// too long are noticed.
class HostResult : public IResult {
public:
    explicit HostResult(std::vector<std::vector<std::wstring>> tokens) {
        for (const auto& token : tokens) {
            tokens_.emplace_back();
            for (const std::wstring& text : token) {
                tokens_.back().emplace_back();
                tokens_.back().back().written = text;
            }
        }
    }

    // Uses the same delimiters as the filter's defaults, "|" between tokens and a space between
    // alternatives. The first element is recognised by its address, since equal texts may occur
    // more than once.
    std::wstring toText() const {
        std::wstring text;
        for (const Token& token : tokens_) {
            if (&token != &tokens_.front()) text += L'|';
            for (const Entry& entry : token) {
                if (&entry != &token.front()) text += L' ';
                text += entry.written;
            }
        }
        return text;
    }

    // The object lives on the stack of the test, so references aren't counted, and 0 is never
    // returned as if it had been released.
    int incrRefCount() override { return 1; }
    int decrRefCount() override { return 1; }
    int insertToken(int t) override {
        // The copy puts every text at a new address, and the assignment below frees the old ones.
        // Pointers from getWrittenForm or getSpokenForm are invalid after this.
        auto moved = tokens_;
        moved.insert(moved.begin() + t, Token());
        tokens_ = std::move(moved);
        return 1;
    }
    int deleteToken(int t) override {
        auto moved = tokens_;
        moved.erase(moved.begin() + t);
        tokens_ = std::move(moved);
        return 1;
    }
    int clearTokens() override { return 0; }
    // Appends the first alternative of each following token and drops the others. The next token
    // is always at first + 1, because deleteToken closes the gap: tokens 2 to 4 take two rounds.
    // Each appended token must have an alternative. If first equals last, nothing changes.
    int combineTokens(int first, int last) override {
        for (; last > first; --last) {
            tokens_[first].resize(1);
            tokens_[first][0].written += tokens_[first + 1][0].written;
            deleteToken(first + 1);
        }
        return 1;
    }
    int insertAlternative(int t, int a, const wchar_t* written, float, int, int,
                          const wchar_t* spoken, const wchar_t*) override {
        auto moved = tokens_;
        moved[t].insert(moved[t].begin() + a, Entry());
        tokens_ = std::move(moved);
        // The old texts are already gone at this point, so written and spoken must not point into
        // this result. The caller has to pass a copy of its own. A null spoken form is stored as
        // empty.
        tokens_[t][a] = {written, spoken ? spoken : L""};
        return 1;
    }
    int deleteAlternative(int, int) override { return 0; }
    int clearAlternatives(int) override { return 0; }
    // Null marks a token or alternative that doesn't exist, so callers can probe beyond the end.
    const wchar_t* getWrittenForm(int t, int a) override {
        return has(t, a) ? tokens_[t][a].written.c_str() : nullptr;
    }
    int setWrittenForm(int t, int a, const wchar_t* text) override {
        // Changes no content, but moves the texts before the new one is read. A text taken from
        // this same result would be invalid by then.
        auto moved = tokens_;
        tokens_ = std::move(moved);
        tokens_[t][a].written = text;
        return 1;
    }
    // This host knows no confidence, times, data or attributes. The getters answer -1 or null and
    // the setters 0, and the filter must still succeed.
    float getConfidence(int, int) override { return -1; }
    int setConfidence(int, int, float) override { return 0; }
    int getStartTime(int, int) override { return -1; }
    int setStartTime(int, int, int) override { return 0; }
    int getEndTime(int, int) override { return -1; }
    int setEndTime(int, int, int) override { return 0; }
    const wchar_t* getSpokenForm(int t, int a) override {
        return has(t, a) ? tokens_[t][a].spoken.c_str() : nullptr;
    }
    int setSpokenForm(int, int, const wchar_t*) override { return 0; }
    const wchar_t* getData(int, int, int) override { return nullptr; }
    int setData(int, int, int, const wchar_t*) override { return 0; }
    const wchar_t* getAttribute(int, int) override { return nullptr; }
    int setAttribute(int, int, const wchar_t*) override { return 0; }
    int getTokensCount() override { return static_cast<int>(tokens_.size()); }
    // Unlike the getters for texts, this does not check t, so it may only be called for an
    // existing token.
    int getAlternativesCount(int t) override { return static_cast<int>(tokens_[t].size()); }

private:
    struct Entry {
        std::wstring written;
        std::wstring spoken;
    };
    using Token = std::vector<Entry>;

    bool has(int t, int a) const {
        return t >= 0 && a >= 0 && t < static_cast<int>(tokens_.size()) &&
               a < static_cast<int>(tokens_[t].size());
    }

    std::vector<Token> tokens_;
};

}  // namespace

TEST(HostResult, isRewrittenInPlace) {
    // The inner lists are the alternatives of one token. In the first row 三千 and 五百円 are combined,
    // which drops the alternative x. Inserted spaces become tokens of their own, and here they are
    // already encoded as %20.
    const struct {
        const wchar_t* settings;
        std::vector<std::vector<std::wstring>> tokens;
        const wchar_t* expected;
    } cases[] = {
        {L"",
         {{L"三千", L"x"}, {L"五百円"}, {L"."}},
         L"3500円 3,500円 ３５００円 ３，５００円 三五〇〇円 三，五〇〇円 三千五百円|． ."},
        {L"", {{L"五百円"}, {L"a"}, {L"b"}}, L"五百円 500円 ５００円 五〇〇円|%20|a|%20|b"},
        // Here, encoding is on if any of the bits is set.
        {L"pre", {{L"a_b%", L"_", L"", L"_"}, {L""}, {L"_"}}, L"a%20b%25 %20  _||_"},
        // The host shows fillers, so these are encoded, too.
        {L"", {{L"%えー%"}}, L"%25えー%25"},
        {L";UrlEncodingEnabled=0;SpaceInsertionEnabled=0",
         {{L"a_b"}, {L""}, {L"c_d"}},
         L"a b||c_d"},
        // The steps for numerals end at a token without alternatives.
        {L"pre", {{L"三"}, {L"四"}, {}, {L"五"}}, L"3 ３ 三|4 ４ 四||五"},
        {L"pre;Language=en", {{L"six"}}, L"six"},
        {L"pre", {}, L""},
    };
    for (const auto& c : cases) {
        HostResult result(c.tokens);
        // The return value is 1 even if there is nothing to change, as for the result without
        // tokens.
        EXPECT_EQ(makeFilter(c.settings)->translate(&result), 1);
        EXPECT_EQ(utf8(result.toText()), utf8(c.expected));
    }
}

TEST(HostResult, mayMoveItsTextsWithEveryChange) {
    // If a step keeps the pointer to a text for too long, the memory checker finds it.
    const wchar_t* const words[] = {L"三",   L"三千", L"百",      L"五百円", L"二、三人", L"．",
                                    L"一",   L"円",   L"分の",    L"年",     L"月",       L"日",
                                    L"平成", L"時",   L"分",      L"%えー%", L"三_人",    L"a_b",
                                    L"",     L".",    L"二、三十"};
    // One filter serves all rounds, with settings that switch on as many steps that join, insert
    // and delete tokens as possible.
    const FilterHolder filter = makeFilter(
        L";DateTranslationEnabled=1;TimeTranslationEnabled=1;NumeralPreferenceMode=2;"
        L"SpecialTranslationPatterns=1:円;PatternList=a:分の:b|a0:x:b1|a:円|a1 a5");
    std::mt19937 random(6);
    for (int round = 0; round < 5000; ++round) {
        // Between 0 and 11 tokens, so empty results are covered as well.
        std::vector<std::vector<std::wstring>> tokens(random() % 12);
        for (auto& token : tokens)
            for (std::size_t i = random() % 8 ? 1 : 2; i > 0; --i)
                token.push_back(words[random() % std::size(words)]);
        HostResult result(tokens);
        EXPECT_EQ(filter->translate(&result), 1);
    }
}
