/*
 * Checks how strings are edited and how numbers are turned into text and back. The edits run on
 * one string in a row, so an expected value depends on the calls before it. The numbers are
 * compared by exact value or by their printed text.
 */
#include <bit>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <random>

#include "filter/String.h"
#include "filter/Translation.h"

using namespace filter;

TEST(String, replacesAndCuts) {
    String text = L"a_b_c%";
    text.replace(L"%", L"%25");
    text.replace(L"_", L"__");
    EXPECT_EQ(utf8(text), "a__b__c%25");
    // Position -1 lies before the text, so of the two characters only the first a goes. From 8,
    // one of five exists; from 20, none.
    text.remove(-1, 2);
    text.remove(8, 5);
    text.remove(20, 1);
    EXPECT_EQ(utf8(text), "__b__c%2");
    EXPECT_EQ(utf8(text.substring(-3, 3)), "__b");
    EXPECT_EQ(utf8(text.substring(5, 100)), "c%2");
    EXPECT_EQ(utf8(text.substring(3, 2)), "");
    EXPECT_EQ(text.indexOf(L'_', 3), 3);
    EXPECT_EQ(text.indexOf(L'_', 100), -1);
}

TEST(String, readsAndWritesNumbersAlikeEverywhere) {
    // As a double, this number lies exactly between two floats. The even one is taken, though the
    // other one would be nearer to the text.
    EXPECT_EQ(std::bit_cast<std::uint32_t>(_wtof(L"1.00000017881393432617187499")), 0x3F800002U);
    EXPECT_EQ(_wtof(L"-1e999"), -std::numeric_limits<float>::max());
    EXPECT_EQ(_wtof(L"0." + std::wstring(400, L'0') + L"1"), 0.0F);

    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        // Bit patterns below 0x4C000000 are the floats from 0 up to, but not including, 2^25.
        const float value = std::bit_cast<float>(static_cast<std::uint32_t>(random() % 0x4C000000));
        char expected[64];
        std::snprintf(expected, sizeof expected, "%.2f", static_cast<double>(value));
        NumberBuffer buffer;
        ASSERT_EQ(utf8(float2string(value, buffer)), expected);
    }
}
