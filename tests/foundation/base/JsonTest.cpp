#include <gtest/gtest.h>

#include "foundation/base/serialisation/Json.h"

namespace tarvel {
namespace {

TEST(Json, KeepsTheExactForm) {
    // Each text must come back to the letter.
    for (const char* text : {
             R"({"b": 1, "a": [true, false, null], "": {}})",
             R"([1.0, -0.0, 0.1, 1e-05, 0.0001, 1e+16, 1000000000000000.0, 5e-324, 1.7976931348623157e+308])",
             R"([-9223372036854775808, 18446744073709551615, 0])",
             R"(["\"\\\n\r\t\b\f\u0001 /", "\u00e9\u20ac\ud83d\ude00"])",
             R"("")",
         }) {
        EXPECT_EQ(DumpJson(ParseJson(text)), text);
    }
    EXPECT_EQ(DumpJson(ParseJson("\"\x7f\"")), "\"\x7f\"");
}

TEST(Json, ReadsWhatOthersWrite) {
    struct Case {
        std::string text, result;
    };
    for (const auto& [text, result] : std::vector<Case>{
             {" [1,2 , 3]\n", "[1, 2, 3]"},
             {R"({"a": 1, "b": 2, "a": 3})", R"({"a": 3, "b": 2})"},
             {"18446744073709551616", "1.8446744073709552e+19"},
             {"1e-400", "0.0"},
             {"3.14159265358979323846264338327950288", "3.141592653589793"},
             {"\"\xc3\xa9\"", R"("\u00e9")"},
             {R"(["\ud83d", "\ude00x", "\ud83d\ud83d\ude00", "\\ud83d"])",
              R"(["\ufffd", "\ufffdx", "\ufffd\ud83d\ude00", "\\ud83d"])"},
         }) {
        EXPECT_EQ(DumpJson(ParseJson(text)), result) << text;
    }
}

TEST(Json, RefusesWhatIsNotJson) {
    for (const std::string& text : std::vector<std::string>{
             "", "[", "[1,]", "{1: 2}", "nan", "1e400", "[1] 2", "'a'", "\"\xff\"", "\"\xed\xa0\x80\"", "\"a\nb\"",
             "\"\\ud83d", "// a", std::string(1000000, '['), std::string(600, '[') + std::string(600, ']')}) {
        EXPECT_THROW(ParseJson(text), SerialisationException) << text.substr(0, 20);
    }
    EXPECT_THROW(ParseJson("[1, 2]", {.max_size = 5}), SerialisationException);
    EXPECT_NO_THROW(ParseJson("[1, {}]", {.max_values = 3}));
    EXPECT_THROW(ParseJson("[1, {}]", {.max_values = 2}), SerialisationException);
}

TEST(Json, WritesNothingThatCannotBeRead) {
    // Broken UTF-8: stray and missing continuation bytes, too long forms, surrogates, beyond Unicode.
    for (const char* text : {"\x80", "\xc3", "\xc0\xaf", "\xe0\x80\xaf", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xff"}) {
        std::string dumped = DumpJson(ToJson(std::string("a") + text + "b"));
        std::string read = FromJson<std::string>(ParseJson(dumped));
        EXPECT_EQ(read.front(), 'a') << dumped;
        EXPECT_EQ(read.back(), 'b') << dumped;
        EXPECT_NE(dumped.find("\\ufffd"), std::string::npos) << dumped;
    }
    EXPECT_THROW(DumpJson(ToJson(std::numeric_limits<double>::infinity())), SerialisationException);
    EXPECT_THROW(DumpJson(ToJson(std::numeric_limits<double>::quiet_NaN())), SerialisationException);

    JsonValue deep = 1;
    for (size_t i = 0; i < MAX_JSON_DEPTH; ++i) deep = JsonList{std::move(deep)};
    EXPECT_NO_THROW(ParseJson(DumpJson(deep)));
    EXPECT_THROW(DumpJson(JsonList{deep}), SerialisationException);
}

TEST(Json, ChecksKindsAndRanges) {
    EXPECT_EQ(FromJson<int>(ParseJson("5")), 5);
    EXPECT_EQ(FromJson<double>(ParseJson("5")), 5.0);
    EXPECT_EQ(FromJson<bool>(ParseJson("1")), true);
    EXPECT_EQ(FromJson<std::optional<int>>(ParseJson("null")), std::nullopt);
    EXPECT_EQ(FromJson<Bytes>(ParseJson("\"00FF\"")), Bytes(std::string("\0\xff", 2)));
    using Rows = std::map<int, std::pair<std::string, std::set<int>>>;
    Rows rows{{1, {"a", {1, 2}}}, {2, {"b", {}}}};
    EXPECT_EQ(DumpJson(ToJson(rows)), R"([[1, ["a", [1, 2]]], [2, ["b", []]]])");
    EXPECT_EQ(FromJson<Rows>(ToJson(rows)), rows);

    EXPECT_THROW(FromJson<int>(ParseJson("2147483648")), SerialisationException);
    EXPECT_THROW(FromJson<uint8_t>(ParseJson("-1")), SerialisationException);
    EXPECT_THROW(FromJson<int>(ParseJson("1.0")), SerialisationException);
    EXPECT_THROW(FromJson<bool>(ParseJson("2")), SerialisationException);
    EXPECT_THROW(FromJson<std::string>(ParseJson("null")), SerialisationException);
    EXPECT_THROW(FromJson<Bytes>(ParseJson("\"abc\"")), SerialisationException);
    EXPECT_THROW(FromJson<Rows>(ParseJson("[[1]]")), SerialisationException);
    EXPECT_THROW((FromJson<std::tuple<int, int>>(ParseJson("[1, 2, 3]"))), SerialisationException);
}

}  // namespace
}  // namespace tarvel
