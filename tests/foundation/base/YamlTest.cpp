#include <cmath>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "foundation/base/serialisation/Yaml.h"

namespace tarvel {
namespace {

Bytes ManyBytes() {
    std::string data;
    for (int i = 0; i < 256; ++i) data += static_cast<char>(i);
    return Bytes(data);
}

TEST(Yaml, ReadsBackWhatItWrote) {
    YamlValue record;
    record.Set("thumbnail_dimensions", std::vector{150, 125});
    record.Set("password", ManyBytes());
    record.Set("sort_by", std::pair("namespaces", std::vector<std::string>{"series", "creator"}));
    record.Set(5, std::map<std::string, double>{{"a", 1.0}, {"b", -1e300}, {"c", 0.1}});
    record.Set(nullptr, std::optional<int>());
    record.Set(std::pair(1, "tuple as key"), true);
    record.Set(std::string(3000, 'k'), std::numeric_limits<int64_t>::min());
    record.Set(-7, YamlValue::Map{.tag = "Imageboard"});
    // Each of these would be something else without care.
    for (const char* text : {"",
                             "5",
                             "1.5",
                             "no",
                             "null",
                             "~",
                             "- a",
                             "a: b",
                             "{}",
                             "#",
                             "\"\\'",
                             " a ",
                             "\n\t\x01\x7f",
                             "!tuple",
                             "%",
                             "⊂ 🔊",
                             "\xc2\x85\xe2\x80\xa8",
                             "\xef\xbb\xbf",
                             "2001-12-14",
                             "*a",
                             "&a"}) {
        record.Set(text, text);
    }
    YamlValue read = ParseYaml(DumpYaml(record));
    EXPECT_EQ(read, record) << DumpYaml(record) << "\n" << DumpYaml(read);

    EXPECT_EQ((read.Get<std::pair<int, int>>("thumbnail_dimensions")), std::pair(150, 125));
    EXPECT_EQ(read.Get<std::optional<Bytes>>("password"), ManyBytes());
    EXPECT_EQ(read.Get<std::optional<Bytes>>(nullptr), std::nullopt);
    EXPECT_EQ(read.Get<bool>(std::tuple(1, "tuple as key")), true);
    EXPECT_EQ((read.Get<std::map<std::string, double>>(5).at("b")), -1e300);
    EXPECT_THROW(read.Get<int>("thumbnail_dimensions"), SerialisationException);
    EXPECT_THROW(read.Get<int>("missing"), SerialisationException);
    EXPECT_THROW(read.Get<int>(std::string(3000, 'k')), SerialisationException);
    EXPECT_THROW(read.Get<Bytes>("5"), SerialisationException);
    EXPECT_EQ(ParseYaml(DumpYaml("a\xff")), YamlValue("a\xef\xbf\xbd"));
}

struct Imageboard : TarvelYAMLBase {
    std::string name;
    int flood_time = 0;

    YamlValue ToYaml() const override {
        YamlValue::Map map{.tag = "Imageboard"};
        map.entries.Set("name", name);
        map.entries.Set("flood_time", flood_time);
        return map;
    }
    static Imageboard FromYaml(const YamlValue& value) {
        Imageboard board;
        board.name = value.Get<std::string>("name");
        board.flood_time = value.Get<int>("flood_time");
        return board;
    }
};

TEST(Yaml, HoldsTaggedRecords) {
    Imageboard board;
    board.name = "boards";
    board.flood_time = 75;
    std::string text = DumpYaml(std::vector{board, board});
    auto read = ParseYaml(text).As<std::vector<Imageboard>>();
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[1].flood_time, 75);
    EXPECT_EQ(ParseYaml(text).GetItems()[0].GetMap().tag, "Imageboard");
}

TEST(Yaml, ReadsWhatOthersWrite) {
    YamlValue value = ParseYaml(R"(
numbers: [1, -2, +3, 0x1F, 010, 0b11, 1_000, 18446744073709551616, 1.5, 6.0e+2, -.inf]
words: [yes, Off, ~, , 'yes', "5", plain text, -, 1.2.3, 2001-12-14, 5a, 08, 1e5, !!str 5, !!float 5]
data: !!binary |
  AAEC
  Aw==
same: &a {x: 1}
again: *a
? !tuple [1, 2]
: tuple
)");
    EXPECT_EQ(value.Get<std::vector<double>>("numbers"),
              (std::vector<double>{1, -2, 3, 31, 8, 3, 1000, 18446744073709551616.0, 1.5, 600, -HUGE_VAL}));
    EXPECT_EQ(value.Get<YamlValue>("words"),
              (YamlValue::List{true, false, nullptr, nullptr, "yes", "5", "plain text", "-", "1.2.3", "2001-12-14",
                               "5a", "08", "1e5", "5", 5.0}));
    EXPECT_EQ(value.Get<Bytes>("data"), Bytes("\0\1\2\3", 4));
    EXPECT_EQ((value.Get<std::map<std::string, int>>("again")), (std::map<std::string, int>{{"x", 1}}));
    EXPECT_EQ(value.Get<std::string>(std::pair(1, 2)), "tuple");
    EXPECT_TRUE(ParseYaml("").IsNone());
}

TEST(Yaml, RefusesWhatIsUnsafe) {
    std::string laughs = "a0: &a0 [lol, lol, lol, lol, lol, lol, lol, lol, lol, lol]\n";
    for (int i = 1; i < 10; ++i) {
        std::string before = "*a" + std::to_string(i - 1), name = "a" + std::to_string(i);
        laughs += fmt::format("{0}: &{0} [{1}", name, before);
        for (int k = 1; k < 10; ++k) laughs += ", " + before;
        laughs += "]\n";
    }
    for (const std::string& text :
         std::vector<std::string>{laughs, "&a [*a]", "*a", "!!object/apply:system [ls]", "!!unknown {}", "!other [1]",
                                  "!other 5", "!!int text", "!!binary \"a$\"", "a\n---\nb", "[1", "a: b: c", "\"\xff\"",
                                  std::string(200, '['), std::string(100000, '['), std::string(100000, '{')}) {
        EXPECT_THROW(ParseYaml(text), SerialisationException) << text.substr(0, 100);
    }
}

}  // namespace
}  // namespace tarvel
