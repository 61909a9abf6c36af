#include <fmt/format.h>
#include <gmock/gmock.h>

#include "client/media/search/LogicExpressionQueryParser.h"

namespace tarvel::client {
namespace {

using Clauses = std::vector<std::set<std::string>>;

TEST(LogicExpressionQueryParser, Clauses) {
    const std::pair<const char*, Clauses> cases[] = {
        {"a and b", {{"a"}, {"b"}}},
        {"a OR b", {{"a", "b"}}},
        {"a implies b", {{"-a", "b"}}},
        {"a xor b", {{"a", "b"}, {"-a", "-b"}}},
        {"a <=> b", {{"a", "-b"}, {"-a", "b"}}},
        {"a nor b", {{"-a"}, {"-b"}}},
        {"a nand b", {{"-a", "-b"}}},
        {"not (a && !b)", {{"-a", "b"}}},
        {"not not a", {{"a"}}},
        {"a or b and c", {{"a", "b"}, {"a", "c"}}},
        {"(a and b) or (c and d)", {{"a", "c"}, {"a", "d"}, {"b", "c"}, {"b", "d"}}},
        {"(a or b) and (b or a)", {{"a", "b"}}},
        {"a or -a", {{"a", "-a"}}},
        {"b and (a or -a)", {{"b"}}},
        {"blood orange or android", {{"blood orange", "android"}}},
        {"this not that", {{"this not that"}}},
        {"test! and semi-gloss", {{"test!"}, {"semi-gloss"}}},
        {R"(\(a\) and \or)", {{"(a)"}, {"or"}}},
        {"猫\u3000or\u3000voilà\u00a0and b", {{"猫", "voilà"}, {"猫", "b"}}},
        {"voilàor b", {{"voilàor b"}}},
        {"creator:a or(b)", {{"creator:a", "b"}}},
    };
    for (const auto& [text, clauses] : cases) EXPECT_EQ(parse_logic_expression_query(text), clauses) << text;
}

TEST(LogicExpressionQueryParser, Errors) {
    auto error = [](const std::string& text) -> std::string {
        try {
            parse_logic_expression_query(text);
            return "none";
        } catch (const LogicExpressionException& e) {
            return e.what();
        }
    };
    EXPECT_EQ(error(""), "Empty input!");
    EXPECT_EQ(error("a and"), "Syntax error: wrong number of arguments");
    EXPECT_EQ(error("(a"), "Syntax error: mismatched parentheses");
    EXPECT_EQ(error("a)"), "Syntax error: mismatched parentheses");
    EXPECT_EQ(error("(a) not b"), "Syntax error: invalid negation");
    EXPECT_EQ(error("(a) b"), "Parser error: unused values left in stack");

    std::string crossed = "(a1 and b1)", nested(100'000, '!'), chain = "a0";
    for (int i = 2; i < 40; ++i) crossed += " or (a" + std::to_string(i) + " and b" + std::to_string(i) + ")";
    for (int i = 1; i < 20'000; ++i) chain += " or a" + std::to_string(i);
    EXPECT_EQ(error(crossed), "The expression has too many combinations!");
    std::string doubled = "a0";
    for (int i = 1; i < 100; ++i) doubled = fmt::format("a{} xor ({})", i, doubled);
    EXPECT_EQ(error(doubled), "The expression has too many combinations!");
    std::string wide = "(b0";
    for (int i = 1; i < 1000; ++i) wide += " and b" + std::to_string(i);
    EXPECT_EQ(error(wide + ") or " + chain), "The expression has too many combinations!");
    EXPECT_EQ(error(nested + "a"), "The expression is nested too deeply!");
    EXPECT_EQ(parse_logic_expression_query(chain).front().size(), 20'000u);
}

TEST(LogicExpressionQueryParser, Predicates) {
    EXPECT_EQ(GetPredicatesFromLogicExpression("-a and (creator:* or b*)"),
              (Predicates{Predicate(PREDICATE_TYPE_TAG, "a", false),
                          Predicate::Or({Predicate(PREDICATE_TYPE_WILDCARD, "b*"),
                                         Predicate(PREDICATE_TYPE_NAMESPACE, "creator")})}));
}

}  // namespace
}  // namespace tarvel::client
