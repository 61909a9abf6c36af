#include <gmock/gmock.h>

#include "foundation/base/text/Text.h"

using namespace tarvel;
using testing::ElementsAre;

TEST(Text, HumanOrder) {
    // Each comes before the next.
    const std::vector<std::string> ordered = {
        "",
        "1",
        "2 a",
        "010",
        "11",
        "99999999999999999999999",
        "100000000000000000000000",
        std::string(300, '9'),
        "1" + std::string(300, '0'),
        std::string("\0", 1),
        "a",
        "a1",
        "a1b",
        "a02",
        "a2b",
        "A10",
        std::string("a\0", 2),
        "a ",
        "ab",
        "b",
        "é1",
        "É9",
        "é10",
        "日",
        "🎉",
    };
    for (size_t i = 0; i + 1 < ordered.size(); ++i) {
        EXPECT_LT(HumanTextSortKey(ordered[i]), HumanTextSortKey(ordered[i + 1])) << ordered[i];
    }
    std::vector<std::string> texts = {"Page 2", "page 10", "page 02", "PAGE 2", "page 1"};
    HumanTextSort(texts);
    EXPECT_THAT(texts, ElementsAre("page 1", "Page 2", "page 02", "PAGE 2", "page 10"));
}

TEST(Text, PastedLines) {
    EXPECT_THAT(DeserialiseNewlinedTexts("\uFEFF one \r\n\r\n\t\n\uFEFFtwo\rthree"),
                ElementsAre("one", "two", "three"));
    EXPECT_THAT(DeserialiseNewlinedTexts("\n"), ElementsAre());
    EXPECT_EQ(Trim("\u3000 a b\u2029"), "a b");
    EXPECT_EQ(Trim(" \u00A0 "), "");
    EXPECT_EQ(HexFilter("SHA: 0xAbG9\n"), "a0ab9");
}

TEST(Text, Guesses) {
    EXPECT_TRUE(LooksLikeHTML("<!DOCTYPE html><html lang=en>"));
    EXPECT_FALSE(LooksLikeHTML("{}"));
    EXPECT_TRUE(LooksLikeJSON(R"({"a": [1, "é"]})"));
    for (const char* data : {"", "<html>", "{\"a\": ", "\"\xFF\""}) EXPECT_FALSE(LooksLikeJSON(data)) << data;
}

TEST(Text, DecodingNeverFails) {
    const std::string russian_1251 =  // a sentence long enough to be recognised
        "\xC2\xF1\xE5 \xF1\xF7\xE0\xF1\xF2\xEB\xE8\xE2\xFB\xE5 \xF1\xE5\xEC\xFC\xE8 \xEF\xEE\xF5\xEE\xE6\xE8 "
        "\xE4\xF0\xF3\xE3 \xED\xE0 \xE4\xF0\xF3\xE3\xE0, \xEA\xE0\xE6\xE4\xE0\xFF "
        "\xED\xE5\xF1\xF7\xE0\xF1\xF2\xEB\xE8\xE2\xE0\xFF \xF1\xE5\xEC\xFC\xFF \xED\xE5\xF1\xF7\xE0\xF1\xF2\xEB"
        "\xE8\xE2\xE0 \xEF\xEE-\xF1\xE2\xEE\xE5\xEC\xF3.";
    const std::string japanese_utf8 = "これは日本語の文章です。文字コードを正しく推測できるはずです。";

    struct {
        std::string bytes, encoding, text, used;
    } cases[] = {
        {"caf\xC3\xA9", "utf-8", "café", "utf-8"},
        {"caf\xE9", "ISO-8859-1", "café", "ISO-8859-1"},
        {"caf\xE9", "latin-1", "café", "latin-1"},
        {"\x93it\x92s\x94 \x81", "iso-8859-1", "“it’s” \u0081", "iso-8859-1"},
        {"\xE9\x46", "gb2312", "镕", "gb2312"},
        {"\x8C\x63", "euc-kr", "똠", "euc-kr"},
        {"\x82\xA0", "shift_jis", "あ", "shift_jis"},
        {"plain", "no such thing", "plain", "utf-8"},
        {"a\xFF", "utf-8", "a\uFFFD", "utf-8"},  // too little to recognise anything
        {"", "utf-8", "", "utf-8"},
        {japanese_utf8, "shift_jis", japanese_utf8, "UTF-8"},
        {std::string(5000, 'a') + "é", "utf-8", std::string(5000, 'a') + "é", "utf-8"},
    };
    for (const auto& [bytes, encoding, text, used] : cases) {
        DecodedText decoded = NonFailingUnicodeDecode(bytes, encoding);
        EXPECT_EQ(decoded.text, text) << encoding;
        EXPECT_EQ(decoded.encoding, used) << encoding;
    }
    // Not sure enough of the encoding, or sure: either way it is valid text that keeps the ASCII part.
    DecodedText russian = NonFailingUnicodeDecode(russian_1251, "utf-8");
    EXPECT_TRUE(IsValidUTF8(russian.text));
    EXPECT_THAT(russian.text, testing::HasSubstr(", "));
}
