#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/downloader/parsing/DateDecoder.h"
#include "client/downloader/parsing/DecimalInteger.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"
#include "client/downloader/parsing/ResolveURL.h"
#include "client/downloader/parsing/StringConverter.h"
#include "client/downloader/parsing/StringMatch.h"

namespace tarvel::client {
namespace {

using testing::StartsWith;
using testing::ThrowsMessage;

StringMatch Limited(StringMatch match, std::optional<int64_t> min, std::optional<int64_t> max) {
    match.SetMinChars(min);
    match.SetMaxChars(max);
    return match;
}

TEST(StringMatch, SaysWhyATextDoesNotFit) {
    const std::tuple<StringMatch, std::string, std::string> cases[] = {
        {StringMatch(), "", ""},
        {StringMatch::Fixed("view"), "view", ""},
        {StringMatch::Fixed("view"), "View", R"("View" did not exactly match "view")"},
        {StringMatch::Flexible(NUMERIC), "0042٣", ""},
        {StringMatch::Flexible(NUMERIC), "", R"("" had non-numeric characters)"},
        {StringMatch::Flexible(NUMERIC), "12a", R"("12a" had non-numeric characters)"},
        {StringMatch::Flexible(ALPHA), "é", R"("é" had non-alpha characters)"},
        {StringMatch::Flexible(ALPHA), "a1", R"("a1" had non-alpha characters)"},
        {StringMatch::Flexible(ALPHANUMERIC), "aZ1", ""},
        {StringMatch::Flexible(ALPHANUMERIC), "a_1", R"("a_1" had non-alphanumeric characters)"},
        {StringMatch::Pattern(R"(\d{6})"), "post 123456 here", ""},
        {StringMatch::Pattern("^a"), "ba", R"("ba" did not match "^a")"},
        {StringMatch::Pattern("("), "a", "That regex did not work! "},
        {StringMatch::Pattern("^(a+)+$"), std::string(60, 'a') + "b", "That regex did not work! "},
        {Limited({}, 3, 5), "ééééé", ""},
        {Limited({}, 3, 5), "éé", R"("éé" had fewer than 3 characters)"},
        {Limited({}, 3, 5), "abcdef", R"("abcdef" had more than 5 characters)"},
    };
    for (const auto& [match, text, reason] : cases) {
        SCOPED_TRACE(text);
        EXPECT_EQ(match.Matches(text), reason.empty());
        if (reason.empty()) continue;
        EXPECT_THAT([&] { match.Test(text); }, ThrowsMessage<StringMatchException>(StartsWith(reason)));
    }
}

TEST(StringMatch, DescribesItself) {
    EXPECT_EQ(Limited(StringMatch::Fixed("view"), 1, 2).ToString(), "view");
    EXPECT_EQ(Limited({}, {}, 1000).ToString(), "at most 1,000 characters");
    EXPECT_EQ(Limited(StringMatch::Flexible(ALPHA, "ab"), 1, 2).ToString(),
              R"(between 1 and 2 alphabetical characters, such as "ab")");
    EXPECT_EQ(StringMatch::Pattern("a+", "aa").ToString(),
              R"(any number of characters, matching regex "a+", such as "aa")");
}

StringConverter LoadConverter(const std::string& steps) {
    RegisterParsingObjects();
    return FromJson<StringConverter>(ParseJson("[55, 1, [" + steps + ", \"x\"]]"));
}

TEST(StringConverter, AppliesStoredSteps) {
    const std::array<std::string, 3> cases[] = {
        {"[]", "same", "same"},
        {"[[0, 2]]", "éàü", "ü"},
        {"[[0, 9], [3, \"!\"]]", "abc", "!"},
        {"[[1, 0]]", "abc", "abc"},
        {"[[1, 1]]", "éàü", "éà"},
        {"[[6, 9]]", "abc", "abc"},
        {"[[7, 0]]", "abc", ""},
        {"[[7, 2]]", "éàü", "àü"},
        {"[[0, -1]]", "abcd", "d"},
        {"[[1, -1]]", "abcd", "a"},
        {"[[8, null], [2, \">\"]]", "aé😀", ">😀éa"},
        {R"([[4, "hex"]])", "é", "c3a9"},
        {R"([[5, "hex"], [4, "base64"]])", "FBFF", "+/8="},
        {R"([[5, "base64"], [8, null], [6, 1]])", "+/8=", R"(b'\xff')"},
        {R"([[5, "hex"], [11, 1]])", "3939", "100"},
        {R"j([[9, ["(?P<a>\\w)-(\\d)", "\\2\\g<a>"]]])j", "é-1 b-2", "1é 2b"},
        {R"([[10, ["%Y-%m-%d %H:%M:%S", 2, 3600]]])", "2020-09-13 12:26:40", "1599996400"},
        {"[[11, -1]]", " 10 ", "9"},
    };
    for (const auto& [steps, input, output] : cases) {
        const StringConverter converter = LoadConverter(steps);
        EXPECT_EQ(MakeParsedTextPretty(converter.Convert(input)), output) << steps;
        EXPECT_EQ(converter.DumpToString(), "[55, 1, [" + steps + ", \"x\"]]");
    }
    EXPECT_EQ(LoadConverter(R"([[3, "b"], [3, "c"]])").Convert("a", 1), ParsedValue("ab"));
}

TEST(StringConverter, NamesTheStepThatFails) {
    const std::array<std::string, 3> cases[] = {
        {R"([[5, "hex"], [2, "a"]])", "00", R"(ERROR: Could not apply "prepend with "a"" to string b'\x00':)"},
        {R"([[5, "base64"]])", "a*", R"(ERROR: Could not apply "decode from base64" to string 'a*':)"},
        {R"([[9, ["(", ""]]])", "a", R"x(ERROR: Could not apply "regex substitution: ('(', '')")x"},
        {"[[11, 1]]", "1.5", R"(ERROR: Could not apply "integer addition: add 1")"},
        {"[[99, [1]]]", "a", R"(ERROR: Could not apply "unknown transformation")"},
    };
    for (const auto& [steps, input, error] : cases) {
        EXPECT_THAT([&] { LoadConverter(steps).Convert(input); },
                    ThrowsMessage<StringConvertException>(StartsWith(error)));
    }
}

TEST(StringConverter, KeepsTheStepsBeforeADamagedOne) {
    EXPECT_THAT(LoadConverter(R"([[0, 1000], [1, "x"], [8, null]])").GetTransformationStrings(),
                testing::ElementsAre("remove the first 1,000 characters"));
}

TEST(DecimalInteger, AddsWithoutOverflow) {
    const std::tuple<std::string, int64_t, std::optional<std::string>> cases[] = {
        {std::string(30, '9'), 1, "1" + std::string(30, '0')},
        {"1" + std::string(30, '0'), -1, std::string(30, '9')},
        {"+007", -10, "-3"},
        {"-5", 5, "0"},
        {"-5", -7, "-12"},
        {"٤٢", 0, "42"},
        {"-", 0, std::nullopt},
        {"1 2", 0, std::nullopt},
    };
    for (const auto& [text, delta, sum] : cases) EXPECT_EQ(AddToDecimalInteger(text, delta), sum) << text;
    EXPECT_EQ(ReadDecimalInteger("9223372036854775808"), std::nullopt);
}

TEST(DateDecoder, ReadsTheWholeText) {
    constexpr int64_t TIME = 1'600'000'000;
    const std::tuple<std::string, std::string, std::optional<int64_t>> cases[] = {
        {"Sun, 13 SEP 2020  12:26:40 GMT", "%a, %d %b %Y %H:%M:%S %Z", TIME},
        {"2020-09-13T14:26:40.123456+02:00", "%FT%T.%f%z", TIME},
        {"September 13, 20 12:26 am", "%B %d, %y %I:%M %p", TIME - 40 - 12 * 3600},
        {"2020913", "%Y%m%d", TIME - 44800},
        {"2020 257", "%Y %j", TIME - 44800},
        {"2020-09-13 more", "%F", std::nullopt},
        {"2021-02-29", "%F", std::nullopt},
        {"2020", "%Q", std::nullopt},
    };
    for (const auto& [text, phrase, time] : cases) {
        if (time) {
            EXPECT_EQ(DecodeDate(text, phrase, TIMEZONE_GMT, 99), time) << text;
        } else {
            EXPECT_THROW(DecodeDate(text, phrase, TIMEZONE_GMT, 0), ParseException) << text;
        }
    }
}

TEST(DateDecoder, LocalTimeHasDaylightSaving) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    auto offset = [](const char* day) {
        return DecodeDate(day, "%F", TIMEZONE_GMT, 0) - DecodeDate(day, "%F", TIMEZONE_LOCAL, 0);
    };
    EXPECT_EQ(offset("2020-01-01"), 3600);
    EXPECT_EQ(offset("2020-07-01"), 7200);
    unsetenv("TZ");
    tzset();
}

TEST(ResolveURL, FollowsTheStandard) {
    const std::pair<std::string, std::string> cases[] = {
        {"g", "http://a/b/c/g"},      {"./g/", "http://a/b/c/g/"},
        {" /g ", "http://a/g"},       {"//g", "http://g"},
        {"?y", "http://a/b/c/d;p?y"}, {"#s", "http://a/b/c/d;p?q#s"},
        {"", "http://a/b/c/d;p?q"},   {"..", "http://a/b/"},
        {"../../../g", "http://a/g"}, {"g?y/../x", "http://a/b/c/g?y/../x"},
        {"mailto:x", "mailto:x"},     {"/File:a//b", "http://a/File:a//b"},
    };
    for (const auto& [link, url] : cases) EXPECT_EQ(ResolveURL("http://a/b/c/d;p?q#f", link), url);
    EXPECT_EQ(ResolveURL("http://a", "g"), "http://a/g");
}

}  // namespace
}  // namespace tarvel::client
