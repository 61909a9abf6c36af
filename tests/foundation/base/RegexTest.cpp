#include <gmock/gmock.h>

#include "foundation/base/text/Regex.h"

namespace tarvel {
namespace {

using testing::ElementsAre;

TEST(Regex, Search) {
    struct Case {
        const char* pattern;
        const char* text;
        bool found;
    } cases[] = {
        {R"(\d{6})", "id 123456 here", true},
        {R"(^\w+$)", "größe", true},
        {R"((?i)STRASSE)", "strasse", true},
        {R"((?<=page=)\d+)", "?page=12", true},
        {"^b", "ab", false},
        {"b", "a\xff b", true},
        {R"((?P<host>\w+)\.(?P=host))", "a.a", true},
        {"", "", true},
    };
    for (const auto& c : cases) EXPECT_EQ(Regex(c.pattern).IsIn(c.text), c.found) << c.pattern;
}

TEST(Regex, FindAll) {
    EXPECT_THAT(Regex("(a)|(b)").FindAll("xaxb"), ElementsAre(ElementsAre("a", "a", ""), ElementsAre("b", "", "b")));
    EXPECT_EQ(Regex("x*").FindAll("äx").size(), 3u);
}

TEST(Regex, Replace) {
    EXPECT_EQ(Regex("x*").ReplaceAll("abxd", "-"), "-a-b--d-");
    EXPECT_EQ(Regex(R"((\w+) (?P<last>\w+))").ReplaceAll("a b, c d", R"(\g<last>_\1\\\g<0>)"), R"(b_a\a b, d_c\c d)");
    EXPECT_EQ(Regex("a(b)?").ReplaceAll("a", R"([\1])"), "[]");
    EXPECT_THROW(Regex("a").ReplaceAll("a", R"(\2)"), RegexException);
    EXPECT_THROW(Regex("a").ReplaceAll("a", R"(\g<name>)"), RegexException);
}

TEST(Regex, BadAndEndlessPatterns) {
    EXPECT_THROW(Regex("a(b"), RegexException);
    EXPECT_THROW(Regex(std::string(5000, '(') + std::string(5000, ')')), RegexException);
    EXPECT_THROW(Regex("^(a+)+$").IsIn(std::string(60, 'a') + "b"), RegexException);
    EXPECT_TRUE(Regex("^(a|b)*$").IsIn(std::string(200000, 'a')));
}

}  // namespace
}  // namespace tarvel
